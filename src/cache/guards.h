#pragma once

#include "cache/sql.h"

/// Two rules that no statement of a page can break, kept by triggers of the connection itself.
namespace vostel::cache {

/// A row that belongs to an account never goes to another one, nor is it replaced by another one's.
CacheResult<void> install_owner_guards(Database& db);

/// Rows of `cache_metadata` with these keys are written by the back end only: what was seen once must not be
/// forgotten because a page says so.
inline constexpr std::string_view native_only_keys[] = {
    "kt_*", "share_*", "dek_floor:*", "team_chain_pin:*", "team_directory_fill_approved:*",
};
CacheResult<void> install_native_only_guards(Database& db);

/// This table tells the triggers who writes: vostel reads 1 in it. The page rule lets pages read NULL.
inline constexpr std::string_view native_writer = "native_writer";

}  // namespace vostel::cache
