#pragma once

#include "cache/sql.h"

/// Deleting the rows of an account.
namespace vostel::cache {

/// Deletes all rows that the database has for one account. After an error, nothing is deleted.
CacheResult<void> delete_account_rows(Database& db, std::string_view user_id);

/// How much a wipe may delete without affecting other accounts.
enum class WipeScope { WholeCache, NothingNamed, NamedAccountOnly };
CacheResult<WipeScope> decide_wipe_scope(Database& db, const std::optional<std::string>& user_id,
                                         bool copies_hold_rows);

}  // namespace vostel::cache
