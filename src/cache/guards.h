#pragma once

#include "cache/sql.h"

/// Two rules that statements of pages can't break. Triggers of the connection enforce them.
namespace vostel::cache {

/// A row of one account can't be moved to another account or be replaced by another account's row.
CacheResult<void> install_owner_guards(Database& db);

/// Only the back end may write rows of `cache_metadata` with these keys: a page must not be able to erase
/// what this device has seen.
inline constexpr std::string_view native_only_keys[] = {
    "kt_*", "share_*", "dek_floor:*", "team_chain_pin:*", "team_directory_fill_approved:*",
};
CacheResult<void> install_native_only_guards(Database& db);

/// This table tells the triggers who is writing: they read 1 for vostel itself. For pages, the page rule
/// turns the value into NULL.
inline constexpr std::string_view native_writer = "native_writer";

}  // namespace vostel::cache
