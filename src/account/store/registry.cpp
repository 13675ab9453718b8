/*
 * Combines three sources into one view of the accounts on this device: the registry of accounts
 * with a server, the local accounts and the local vaults. Registry rows are read through
 * `read_account_registry`, which drops those with an invalid MAC, so even the lookup of one
 * account reads the whole table. Where an account is in both the registry and the vaults, the
 * registry decides. `list_accounts` merges the sources without duplicates, and
 * `account_slot_available` counts its result.
 */
#include "account/store/registry.h"

#include <algorithm>

#include "account/store/local_accounts.h"
#include "account/store/local_vault_rows.h"
#include "base/log.h"
#include "cache/carried_rows.h"
#include "cache/schema.h"

namespace vostel::account {
namespace {

constexpr Log log{"vostel_lib::cache::account_registry"};

// `open_profile` and `write_account_registry` must both use this string. If it changes, stored
// profiles no longer open.
std::string profile_bound_to(std::string_view user_id) {
  return fmt::format("{}{}", crypto::label::account_profile, user_id);
}

/// Returns nothing if the profile can't be opened; the rest of the row stays usable.
std::optional<AccountProfile> open_profile(const AccountRegistryStoredRow& row,
                                           const crypto::DeviceKeys& keys) {
  if (!row.profileCiphertext) return std::nullopt;
  // A ciphertext without a nonce skips this block and ends at the warning, unlike a row without
  // any ciphertext, which just has no profile.
  if (row.profileNonce) {
    auto text = crypto::open_column({*row.profileCiphertext, *row.profileNonce}, keys.column_seal,
                                    profile_bound_to(row.userId));
    // Each step runs only if the one before succeeded; otherwise `fail` carries the failure on.
    // The reasons are dropped, since one warning covers them all.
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

cache::CacheResult<std::optional<std::string>> read_personal_sync_mode(cache::Database& db,
                                                                       std::string_view user_id) {
  // For user "u1" the key is "personal_sync_mode:u1". A missing row, a NULL and any value other
  // than the two known modes all count as no mode.
  auto mode = TRY(db.first<std::optional<std::string>>(
      "Failed to read the personal sync mode",
      "SELECT value FROM cache_metadata WHERE key = 'personal_sync_mode:' || ?1", user_id));
  if (!mode || (*mode != "synced" && *mode != "device")) return std::nullopt;
  return *mode;
}

/// The members that every account in the list has, from whichever table it comes.
cache::CacheResult<AccountListEntry> new_entry(cache::Database& db, std::string_view user_id,
                                               const std::optional<std::string>& active_user) {
  // `rows` becomes part of the SQL text, so it may only be a literal from this function. The user
  // id is bound as ?1, which each fragment has to use.
  auto count = [&](std::string_view rows) -> cache::CacheResult<int64_t> {
    auto sql = fmt::format("SELECT COUNT(*) FROM {}", rows);
    return TRY(db.first<int64_t>("Failed to count pending changes", sql, user_id)).value_or(0);
  };
  // Without an active user the comparison is false for every account, even for an empty id.
  AccountListEntry entry{.userId = std::string(user_id), .isActive = active_user == user_id};
  entry.pendingChanges = TRY(count("sync_queue WHERE cacheOwnerUserId = ?1"));
  entry.refusedChanges = TRY(count("dead_letter_queue WHERE cacheOwnerUserId = ?1"));
  // Copies that were restored, or whose payload is gone, have nothing left to bring back and
  // aren't counted.
  entry.parkedCopies = TRY(
      count("sync_quarantine WHERE cacheOwnerUserId = ?1 AND status <> 'restored' AND payload IS NOT NULL "
            "AND payload <> ''"));
  entry.deviceOnlyEntries = TRY(count_device_rows(db, user_id));
  return entry;
}

// Sets only what the registry knows. The counts, the sync mode and the offline members that the
// caller has filled in stay as they are.
void fill_in(AccountListEntry& entry, AccountRegistryRow account) {
  entry.profile = record::Nullable(std::move(account.profile));
  entry.serverMode = std::move(account.serverMode);
  entry.authOrigin = std::move(account.authOrigin);
  entry.selfHostedUrl = record::Nullable(std::move(account.selfHostedUrl));
  entry.updatedAt = account.updatedAt;
}

}  // namespace

cache::CacheResult<AccountRegistry> read_account_registry(cache::Database& db,
                                                          const crypto::DeviceKeys& keys) {
  AccountRegistry registry;
  for (auto& row :
       TRY(unverified_rows<AccountRegistryStoredRow>(db, "Failed to read account registry", ""))) {
    // One bad row costs only its own account, not the whole registry. The check comes before the
    // profile is opened, so nothing from an unverified row gets into the result.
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

// An entry with an invalid MAC looks the same as a missing one here; only the log tells them
// apart.
cache::CacheResult<std::optional<AccountRegistryRow>> read_registry_entry(cache::Database& db,
                                                                          const crypto::DeviceKeys& keys,
                                                                          std::string_view user_id) {
  auto registry = TRY(read_account_registry(db, keys));
  auto found = registry.find(user_id);
  if (found == registry.end()) return std::nullopt;
  return std::move(found->second);
}

cache::CacheResult<void> write_account_registry(cache::Database& db, const crypto::DeviceKeys& keys,
                                                const AccountRegistryRow& account) {
  AccountRegistryStoredRow row{.userId = account.userId,
                               .authOrigin = account.authOrigin,
                               .serverMode = account.serverMode,
                               .selfHostedUrl = account.selfHostedUrl,
                               .updatedAt = account.updatedAt};
  // A stored profile isn't looked up or carried over. A profile that couldn't be opened reads as
  // none, so writing such an entry back writes it without a profile.
  if (account.profile) {
    auto sealed = crypto::seal_column(record::to_text(*account.profile), keys.column_seal,
                                      profile_bound_to(account.userId));
    row.profileCiphertext = std::move(sealed.ciphertext);
    row.profileNonce = std::move(sealed.nonce);
  }
  return write_row(db, keys, "Failed to write account registry", std::move(row));
}

cache::CacheResult<AccountServer> lookup_account_server(cache::Database& db, const crypto::DeviceKeys& keys,
                                                        std::string_view user_id) {
  using enum AccountServer::Kind;
  if (auto account = TRY(read_registry_entry(db, keys, user_id))) {
    // Self-hosted takes both the mode and an address. Any other registry entry counts as cloud,
    // including a standalone one without an address.
    if (account->serverMode == "standalone" && account->selfHostedUrl)
      return AccountServer{SelfHosted, std::move(*account->selfHostedUrl)};
    return AccountServer{Cloud, {}};
  }
  // Reached only without a registry entry, so an account that has moved to a server is not called
  // local while its old vault still exists. The list leaves out damaged vaults, so such an account
  // is Unknown here.
  bool is_local = is_among(TRY(list_local_vaults(db, keys)), user_id);
  return AccountServer{is_local ? LocalVaultOnly : Unknown, {}};
}

cache::CacheResult<AccountSlotOwner> lookup_account_slot_owner(cache::Database& db,
                                                               const crypto::DeviceKeys& keys,
                                                               std::string_view user_id) {
  using enum AccountSlotOwner::Kind;
  if (auto account = TRY(read_registry_entry(db, keys, user_id)))
    return AccountSlotOwner{Server, std::move(account->authOrigin)};
  // Unlike `lookup_account_server`, this reads the single vault, so a damaged one gives an error
  // and not Unknown.
  return AccountSlotOwner{TRY(read_local_vault(db, keys, user_id)) ? Local : Unknown, {}};
}

// Stops at the first source that knows the account, so an error in a later one matters only if the
// earlier ones don't have it.
cache::CacheResult<bool> account_known_on_device(cache::Database& db, const crypto::DeviceKeys& keys,
                                                 std::string_view user_id) {
  if (is_among(TRY(load_local_accounts(db, keys)), user_id)) return true;
  if (is_among(TRY(list_local_vaults(db, keys)), user_id)) return true;
  return TRY(read_registry_entry(db, keys, user_id)).has_value();
}

// The order is local accounts, then the remaining registry entries, then the remaining vaults.
// With local accounts A and B, registry entries B and C, and vaults C and D, the result is A, B,
// C, D, each once.
cache::CacheResult<std::vector<AccountListEntry>> list_accounts(
    cache::Database& db, const crypto::DeviceKeys& keys, const std::optional<std::string>& active_user) {
  std::vector<AccountListEntry> entries;
  auto registry = TRY(read_account_registry(db, keys));

  for (auto& account : TRY(load_local_accounts(db, keys))) {
    auto entry = TRY(new_entry(db, account.userId, active_user));
    entry.remembered = account.remembered;
    entry.hasOfflineSession = account.hasOfflineSession;
    entry.offlineExpiresAt = account.offlineExpiresAt;
    entry.personalSyncMode = record::Nullable(TRY(read_personal_sync_mode(db, account.userId)));
    // Taking the entry out of the map is what prevents duplicates: after this loop, the registry
    // holds only accounts that have no local row.
    if (auto recorded = registry.extract(account.userId)) fill_in(entry, std::move(recorded.mapped()));
    entries.push_back(std::move(entry));
  }

  std::vector<AccountRegistryRow> recorded;
  for (auto& [user_id, account] : registry) recorded.push_back(std::move(account));
  // The map isn't ordered by time, so the rest is moved to a vector and sorted with the latest
  // change first.
  std::ranges::sort(recorded, std::greater(), &AccountRegistryRow::updatedAt);
  for (auto& account : recorded) {
    auto entry = TRY(new_entry(db, account.userId, active_user));
    entry.personalSyncMode = record::Nullable(TRY(read_personal_sync_mode(db, account.userId)));
    fill_in(entry, std::move(account));
    entries.push_back(std::move(entry));
  }

  for (auto& vault : TRY(list_local_vaults(db, keys))) {
    // The entries added above are searched too, so a vault left over from before the account got
    // its server doesn't list it again.
    if (is_among(entries, vault.userId)) continue;
    // For a vault with a password, a row in `remembered_sessions` decides whether it counts as
    // remembered. Without a password, that query is skipped.
    auto entry = TRY(new_entry(db, vault.userId, active_user));
    // A vault without a password always opens automatically.
    entry.remembered =
        !vault.hasPassword ||
        TRY(db.first<bool>("Failed to look up a remembered session",
                           "SELECT EXISTS(SELECT 1 FROM remembered_sessions WHERE userId = ?1)",
                           vault.userId))
            .value_or(false);
    // This mode doesn't come from a table: it is set here for vaults that neither of the other
    // sources lists.
    entry.serverMode = "local";
    entry.profile = AccountProfile{.name = vault.displayName};
    entry.updatedAt = vault.updatedAt;
    entries.push_back(std::move(entry));
  }
  return entries;
}

// The limit holds back only new accounts. With two accounts listed, a third is refused, but either
// of the two still gets true; with one listed, any id does.
cache::CacheResult<bool> account_slot_available(cache::Database& db, const crypto::DeviceKeys& keys,
                                                std::string_view user_id) {
  constexpr size_t most_accounts = 2;  // a product rule: nothing here depends on it
  auto accounts = TRY(list_accounts(db, keys));
  return accounts.size() < most_accounts || is_among(accounts, user_id);
}

}  // namespace vostel::account
