#pragma once

#include "cache/sql.h"

/// The rows that go when an account goes.
namespace vostel::cache {

/// Deletes all that the database holds for one account, or nothing.
CacheResult<void> delete_account_rows(Database& db, std::string_view user_id);

/// What a wipe may take without touching another account.
enum class WipeScope { WholeCache, NothingNamed, NamedAccountOnly };
CacheResult<WipeScope> decide_wipe_scope(Database& db, const std::optional<std::string>& user_id,
                                         bool copies_hold_rows);

}  // namespace vostel::cache
