#pragma once

#include "cache/sql.h"

/// The tables of `cache.db`. Their texts are in schema_text.cpp.
namespace vostel::cache {

inline constexpr int64_t schema_version = 3;

/// All statements that create a new database, separated by `--> statement-breakpoint`.
std::string_view bootstrap_sql();

/// Creates what is missing and writes the version. A database from a newer version is used as it is.
CacheResult<void> initialize_schema(Database& db);

/// Whether the database has an older schema and must be rebuilt.
CacheResult<bool> cache_predates_schema(Database& db);

/// Writes the row of `cache_metadata` that marks every prepared database.
CacheResult<void> write_entry_wraps_bound_marker(Database& db);

/// Returns the names of a table's columns; none when the table doesn't exist.
CacheResult<std::vector<std::string>> read_table_columns(Database& db, std::string_view table);

/// The columns of its primary key, in the key's order.
CacheResult<std::vector<std::string>> read_key_columns(
    Database& db, std::string_view table, std::string_view failure = "Failed to read table info");

/// The tables in which a row belongs to an account, by the column that names it.
inline constexpr std::string_view tables_by_owner[] = {
    "cache_personal_workspace",
    "cache_encrypted_folder",
    "cache_user_folder_favorites",
    "cache_user_host_auth_overrides",
    "cache_encrypted_keys",
    "cache_encrypted_identity",
    "cache_encrypted_host",
    "cache_encrypted_fingerprint",
    "cache_team_keys",
    "cache_shared_entry",
    "sync_queue",
    "dead_letter_queue",
    "sync_state",
    "sync_quarantine",
};
inline constexpr std::string_view tables_by_user[] = {
    "local_vault",         "local_accounts",   "offline_sessions",
    "remembered_sessions", "account_registry", "local_user_state",
};

/// An index of all columns of `local_vault`. It keeps a second copy of each row on another page, since a
/// local vault can't be opened without its row.
inline constexpr std::string_view local_vault_copy = "local_vault_copy";

/// The tables that may have rows which exist on this device only. Their `source` is "device".
inline constexpr std::string_view tables_with_device_rows[] = {
    "cache_personal_workspace", "cache_encrypted_keys",   "cache_encrypted_identity",
    "cache_encrypted_host",     "cache_encrypted_folder", "cache_encrypted_fingerprint",
};

}  // namespace vostel::cache
