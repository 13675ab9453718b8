/*
 * Keeps the registry of accounts that belong to a server, and combines it with the local accounts
 * and local vaults of this device. Each read verifies the rows and opens their profiles; a row
 * that fails verification is left out, so the lookups treat its account as not registered.
 * list_accounts merges the three sources, and account_slot_available counts the result. The last
 * two functions delete one account's rows and decide how much of the cache a wipe covers.
 */
#include "cache/accounts.h"

#include <algorithm>

#include "base/log.h"
#include "cache/carried_rows.h"
#include "cache/local_accounts.h"
#include "cache/local_vaults.h"
#include "cache/schema.h"

namespace vostel::cache {
namespace {

constexpr Log log{"vostel_lib::cache::account_registry"};

// The text that a sealed profile is bound to. Sealing and opening must use the same one. As it
// contains the user id, a profile moved to another user's row doesn't open.
std::string profile_bound_to(std::string_view user_id) {
  return fmt::format("{}{}", crypto::label::account_profile, user_id);
}

/// A profile that can't be opened costs only itself.
std::optional<AccountProfile> open_profile(const AccountRegistryStoredRow& row,
                                           const crypto::DeviceKeys& keys) {
  // No ciphertext means that there is no profile, which needs no warning. Ciphertext without a
  // nonce goes on to the warning below, like a failed step.
  if (!row.profileCiphertext) return std::nullopt;
  if (row.profileNonce) {
    auto text = crypto::open_column({*row.profileCiphertext, *row.profileNonce}, keys.column_seal,
                                    profile_bound_to(row.userId));
    auto value = text ? record::parse(*text) : fail("");
    auto profile = value ? record::from_json<AccountProfile>(*value) : fail("");
    if (profile) return std::move(*profile);
  }
  log.warn("[AccountRegistry] Could not open profile for user_id={}", row.userId);
  return std::nullopt;
}

bool is_among(const auto& accounts, std::string_view user_id) {
  return std::ranges::any_of(accounts, [&](auto& account) { return account.userId == user_id; });
}

CacheResult<std::optional<std::string>> read_personal_sync_mode(Database& db, std::string_view user_id) {
  auto mode = TRY(db.first<std::optional<std::string>>(
      "Failed to read the personal sync mode",
      "SELECT value FROM cache_metadata WHERE key = 'personal_sync_mode:' || ?1", user_id));
  // A missing row, a null and any other text all count as no mode.
  if (!mode || (*mode != "synced" && *mode != "device")) return std::nullopt;
  return *mode;
}

/// What the list tells of every account, wherever it is known from.
CacheResult<AccountListEntry> new_entry(Database& db, std::string_view user_id,
                                        const std::optional<std::string>& active_user) {
  // rows is a table with its condition and becomes part of the SQL; the user id is bound as ?1.
  auto count = [&](std::string_view rows) -> CacheResult<int64_t> {
    auto sql = fmt::format("SELECT COUNT(*) FROM {}", rows);
    return TRY(db.first<int64_t>("Failed to count pending changes", sql, user_id)).value_or(0);
  };
  // Without an active user no entry is active, as an empty optional equals no id.
  AccountListEntry entry{.userId = std::string(user_id), .isActive = active_user == user_id};
  entry.pendingChanges = TRY(count("sync_queue WHERE cacheOwnerUserId = ?1"));
  entry.refusedChanges = TRY(count("dead_letter_queue WHERE cacheOwnerUserId = ?1"));
  entry.parkedCopies = TRY(
      count("sync_quarantine WHERE cacheOwnerUserId = ?1 AND status <> 'restored' AND payload IS NOT NULL "
            "AND payload <> ''"));
  entry.deviceOnlyEntries = TRY(count_device_rows(db, user_id));
  return entry;
}

void fill_in(AccountListEntry& entry, AccountRegistryRow account) {
  entry.profile = record::Nullable(std::move(account.profile));
  entry.serverMode = std::move(account.serverMode);
  entry.authOrigin = std::move(account.authOrigin);
  entry.selfHostedUrl = record::Nullable(std::move(account.selfHostedUrl));
  entry.updatedAt = account.updatedAt;
}

}  // namespace

CacheResult<AccountRegistry> read_account_registry(Database& db, const crypto::DeviceKeys& keys) {
  AccountRegistry registry;
  for (auto& row :
       TRY(unverified_rows<AccountRegistryStoredRow>(db, "Failed to read account registry", ""))) {
    // One bad row must not hide the other accounts, so it is skipped instead of failing the read.
    if (!verify_row(row, keys)) {
      log.warn("[AccountRegistry] MAC verification failed for user_id={} — skipping", row.userId);
      continue;
    }
    auto profile = open_profile(row, keys);
    registry.emplace(row.userId, AccountRegistryRow{row.userId, row.authOrigin, row.serverMode,
                                                    row.selfHostedUrl, std::move(profile), row.updatedAt});
  }
  return registry;
}

// Reads and verifies the whole registry to find one row. For several users, a single
// read_account_registry does less work.
CacheResult<std::optional<AccountRegistryRow>> read_registry_entry(Database& db,
                                                                   const crypto::DeviceKeys& keys,
                                                                   std::string_view user_id) {
  auto registry = TRY(read_account_registry(db, keys));
  auto found = registry.find(user_id);
  if (found == registry.end()) return std::nullopt;
  return std::move(found->second);
}

CacheResult<void> write_account_registry(Database& db, const crypto::DeviceKeys& keys,
                                         const AccountRegistryRow& account) {
  AccountRegistryStoredRow row{.userId = account.userId,
                               .authOrigin = account.authOrigin,
                               .serverMode = account.serverMode,
                               .selfHostedUrl = account.selfHostedUrl,
                               .updatedAt = account.updatedAt};
  // Both columns are set together or not at all: ciphertext without its nonce would read back as a
  // profile that can't be opened.
  if (account.profile) {
    auto sealed = crypto::seal_column(record::to_text(*account.profile), keys.column_seal,
                                      profile_bound_to(account.userId));
    row.profileCiphertext = std::move(sealed.ciphertext);
    row.profileNonce = std::move(sealed.nonce);
  }
  return write_row(db, keys, "Failed to write account registry", std::move(row));
}

// The registry is asked first, so a registered account that also has a local vault counts as a
// server's. "standalone" with a URL gives SelfHosted; "standalone" without one gives Cloud, as
// does any other mode.
CacheResult<AccountServer> lookup_account_server(Database& db, const crypto::DeviceKeys& keys,
                                                 std::string_view user_id) {
  using enum AccountServer::Kind;
  if (auto account = TRY(read_registry_entry(db, keys, user_id))) {
    if (account->serverMode == "standalone" && account->selfHostedUrl)
      return AccountServer{SelfHosted, std::move(*account->selfHostedUrl)};
    return AccountServer{Cloud, {}};
  }
  bool is_local = is_among(TRY(list_local_vaults(db, keys)), user_id);
  return AccountServer{is_local ? LocalVaultOnly : Unknown, {}};
}

// Here too the registry comes before the local vaults, but the answer is the account's authOrigin,
// whatever its server mode.
CacheResult<AccountSlotOwner> lookup_account_slot_owner(Database& db, const crypto::DeviceKeys& keys,
                                                        std::string_view user_id) {
  using enum AccountSlotOwner::Kind;
  if (auto account = TRY(read_registry_entry(db, keys, user_id)))
    return AccountSlotOwner{Server, std::move(account->authOrigin)};
  return AccountSlotOwner{TRY(read_local_vault(db, keys, user_id)) ? Local : Unknown, {}};
}

// Stops at the first source that knows the account, so the later ones are not read then.
CacheResult<bool> account_known_on_device(Database& db, const crypto::DeviceKeys& keys,
                                          std::string_view user_id) {
  if (is_among(TRY(load_local_accounts(db, keys)), user_id)) return true;
  if (is_among(TRY(list_local_vaults(db, keys)), user_id)) return true;
  return TRY(read_registry_entry(db, keys, user_id)).has_value();
}

// Lists local accounts first, then those found only in the registry, newest first, then the
// remaining local vaults. With A as a local account, A (updated at 5), B (3) and C (9) in the
// registry, and vaults A and D, the result is A, C, B, D. A query that fails in any step fails the
// whole list.
CacheResult<std::vector<AccountListEntry>> list_accounts(Database& db, const crypto::DeviceKeys& keys,
                                                         const std::optional<std::string>& active_user) {
  std::vector<AccountListEntry> entries;
  auto registry = TRY(read_account_registry(db, keys));

  for (auto& account : TRY(load_local_accounts(db, keys))) {
    auto entry = TRY(new_entry(db, account.userId, active_user));
    entry.remembered = account.remembered;
    entry.hasOfflineSession = account.hasOfflineSession;
    entry.offlineExpiresAt = account.offlineExpiresAt;
    entry.personalSyncMode = record::Nullable(TRY(read_personal_sync_mode(db, account.userId)));
    // extract takes the account out of the registry, so the loop below meets only accounts that
    // aren't listed yet.
    if (auto recorded = registry.extract(account.userId)) fill_in(entry, std::move(recorded.mapped()));
    entries.push_back(std::move(entry));
  }

  // The registry is ordered by user id, so its rows move to a vector to be sorted by time.
  std::vector<AccountRegistryRow> recorded;
  for (auto& [user_id, account] : registry) recorded.push_back(std::move(account));
  std::ranges::sort(recorded, std::greater(), &AccountRegistryRow::updatedAt);
  for (auto& account : recorded) {
    auto entry = TRY(new_entry(db, account.userId, active_user));
    entry.personalSyncMode = record::Nullable(TRY(read_personal_sync_mode(db, account.userId)));
    fill_in(entry, std::move(account));
    entries.push_back(std::move(entry));
  }

  for (auto& vault : TRY(list_local_vaults(db, keys))) {
    // The entry that is already listed stays as it is, so its server mode isn't replaced by
    // "local".
    if (is_among(entries, vault.userId)) continue;
    auto entry = TRY(new_entry(db, vault.userId, active_user));
    // Without a password the vault always opens by itself.
    entry.remembered =
        !vault.hasPassword ||
        TRY(db.first<bool>("Failed to look up a remembered session",
                           "SELECT EXISTS(SELECT 1 FROM remembered_sessions WHERE userId = ?1)",
                           vault.userId))
            .value_or(false);
    entry.serverMode = "local";
    entry.profile = AccountProfile{.name = vault.displayName};
    entry.updatedAt = vault.updatedAt;
    entries.push_back(std::move(entry));
  }
  return entries;
}

// An account that is already listed needs no new slot. With A and B listed, A gets true and C
// false; with only A listed, C gets true.
CacheResult<bool> account_slot_available(Database& db, const crypto::DeviceKeys& keys,
                                         std::string_view user_id) {
  constexpr size_t most_accounts = 2;
  auto accounts = TRY(list_accounts(db, keys));
  return accounts.size() < most_accounts || is_among(accounts, user_id);
}

// Deletes the user's rows table by table in one transaction. In cache_metadata the id follows the
// first colon: for "u1", the key "personal_sync_mode:u1" matches and "personal_sync_mode:u10"
// doesn't, since the id must be followed by the end or a colon. The LIKE test excludes keys
// without a colon, for which instr gives 0 and substr the whole key.
CacheResult<void> delete_account_rows(Database& db, std::string_view user_id) {
  auto transaction = TRY(Transaction::begin(db, "Failed to begin purge"));
  auto purge = [&](std::string_view table, std::string_view column,
                   std::string_view condition) -> CacheResult<void> {
    // A database of an older schema is purged before it is rebuilt, and may lack some of them.
    auto columns = TRY(read_table_columns(db, table));
    if (std::ranges::find(columns, column) == columns.end()) return {};
    auto sql = fmt::format("DELETE FROM {} WHERE {} {}", table, column, condition);
    TRY(db.run(fmt::format("Purge failed ({})", sql), sql, user_id));
    return {};
  };
  for (auto table : tables_by_owner) TRY(purge(table, "cacheOwnerUserId", "= ?1"));
  for (auto table : tables_by_user) TRY(purge(table, "userId", "= ?1"));
  // Their keys read "family:account" or "family:account:more".
  TRY(purge("cache_metadata", "key",
            "LIKE '%:%' AND (substr(key, instr(key, ':') + 1) = ?1 "
            "OR substr(key, instr(key, ':') + 1, length(?1) + 1) = ?1 || ':')"));
  // Reached only when each purge succeeded, as TRY returns earlier on an error.
  return transaction.commit("Failed to commit purge");
}

// With rows of A and B, naming A gives NamedAccountOnly. With rows of A alone it gives WholeCache,
// unless copies_hold_rows is set. Naming nobody while an account has rows gives NothingNamed.
CacheResult<WipeScope> decide_wipe_scope(Database& db, const std::optional<std::string>& user_id,
                                         bool copies_hold_rows) {
  // Grows into one SELECT for each table, joined by UNION ALL; the DISTINCT around them removes
  // the repeats.
  std::string owners;
  auto add = [&](std::string_view column, std::string_view table) {
    owners +=
        fmt::format("{}SELECT {} AS account FROM {}", owners.empty() ? "" : " UNION ALL ", column, table);
  };
  for (auto table : tables_by_owner) add("cacheOwnerUserId", table);
  for (auto table : tables_by_user) add("userId", table);
  // Rows with a null or empty owner belong to no account, so they don't stand in the way of
  // WholeCache.
  auto accounts = TRY(db.rows<std::string>(
      "Failed to list accounts with rows",
      fmt::format("SELECT DISTINCT account FROM ({}) WHERE account IS NOT NULL AND account <> '' ORDER BY "
                  "account",
                  owners)));
  std::erase_if(accounts, [&](auto& account) { return account == user_id; });
  if (accounts.empty() && !copies_hold_rows) return WipeScope::WholeCache;
  return user_id ? WipeScope::NamedAccountOnly : WipeScope::NothingNamed;
}

}  // namespace vostel::cache
