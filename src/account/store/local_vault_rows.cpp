/*
 * Translates between the text and integer columns of `local_vault` and LocalVaultRecord, whose
 * lock holds the data key under either a password or the device. Reading goes through `decode`,
 * which refuses a malformed row as a whole; writing goes through `build_local_vault_row`, its
 * inverse, so a new column has to be added to both. The functions that alter one part of a vault
 * share `change`, which loads the record, lets a callback edit it in memory and writes the whole
 * row back. Lists skip a damaged vault with a warning, whereas reading a single one reports the
 * error.
 */
#include "account/store/local_vault_rows.h"

#include "account/store/registry.h"
#include "base/clock.h"
#include "base/encoding.h"
#include "base/log.h"
#include "crypto/account_keys.h"

namespace vostel::account {
namespace {

constexpr Log log{"vostel_lib::cache::local_vault"};

constexpr std::string_view changed_meanwhile =
    "The password of this account changed meanwhile. Try again with the current one.";

// Sealing and opening a display name must pass the same string. With another label or user id, a
// name that is already stored would no longer open.
std::string name_bound_to(std::string_view user_id) {
  return fmt::format("{}{}", crypto::label::local_vault_name, user_id);
}

std::unexpected<cache::CacheError> invalid(std::string_view what) {
  return refuse(cache::Kind::CorruptionDetected, fmt::format("Local vault record has an invalid {}", what));
}

/// Decodes a sealed value of the row. The log calls its two columns `what` and `nonce`.
cache::CacheResult<crypto::Sealed> decode(const std::string& ciphertext, const std::string& nonce_text,
                                          std::string_view what, std::string_view nonce_name) {
  // The ciphertext is checked first, so if both columns are bad, the error names the ciphertext. A
  // nonce can fail twice, as base64 and in `nonce_from`, with the same error for both.
  auto bytes = from_base64(ciphertext);
  if (!bytes) return invalid(what);
  auto decoded = from_base64(nonce_text);
  auto nonce = decoded ? crypto::nonce_from(*decoded) : std::nullopt;
  if (!nonce) return invalid(nonce_name);
  return crypto::Sealed{std::move(*bytes), *nonce};
}

// No column names the kind of lock: the salt and the costs tell it. An empty salt with costs 0, 0,
// 0 is a device lock; a salt with costs such as 65536, 3, 1 is a password lock.
cache::CacheResult<crypto::VaultLock> decode_lock(const LocalVaultRow& row) {
  auto wrapped = TRY(decode(row.encryptedDek, row.dekNonce, "wrapped key", "key nonce"));
  bool has_cost = row.kdfMemoryKib || row.kdfIterations || row.kdfParallelism;
  // True for the two contradictory cases: an empty salt with a cost, and a salt with no cost at
  // all. Both are refused, so that a damaged password lock isn't taken for a device lock.
  if (row.kdfSalt.empty() == has_cost) return invalid("key derivation");
  if (!has_cost) return crypto::DeviceLock{std::move(wrapped)};

  crypto::PasswordLock lock{.wrapped = std::move(wrapped)};
  auto salt = from_base64(row.kdfSalt);
  // The salt has a fixed size in the lock. Without the size check, a longer one would be copied
  // past its end, and a shorter one would leave the rest unset.
  if (!salt || salt->size() != lock.salt.size()) return invalid("salt");
  std::ranges::copy(*salt, lock.salt.begin());
  // The middle element refers to a member of `lock.cost`, so the assignment in the loop fills the
  // lock itself.
  const std::tuple<int64_t, uint32_t&, std::string_view> costs[] = {
      {row.kdfMemoryKib, lock.cost.memory_kib, "memory cost"},
      {row.kdfIterations, lock.cost.passes, "iteration count"},
      {row.kdfParallelism, lock.cost.lanes, "parallelism"},
  };
  for (auto& [stored, cost, what] : costs) {
    // Without this check the cast would wrap silently: a stored -1 would become a cost of
    // 4294967295.
    if (!std::in_range<uint32_t>(stored)) return invalid(what);
    cost = static_cast<uint32_t>(stored);
  }
  return lock;
}

// Takes the row by value because its strings are moved into the record at the end. The checks and
// the opening of the name come before that, while `row.userId` is still intact.
cache::CacheResult<LocalVaultRecord> decode(LocalVaultRow row, const crypto::DeviceKeys& keys) {
  std::optional<std::string> name;
  // The two name columns are set together or not at all. If both are missing, the vault simply has
  // no name.
  if (row.displayNameCiphertext.has_value() != row.displayNameNonce.has_value())
    return invalid("display name");
  if (row.displayNameCiphertext) {
    auto opened = crypto::open_column({*row.displayNameCiphertext, *row.displayNameNonce}, keys.column_seal,
                                      name_bound_to(row.userId));
    if (!opened) return refuse(std::move(opened.error()));
    name = std::string(opened->view());
  }
  auto lock = TRY(decode_lock(row));
  if (!std::in_range<int32_t>(row.dekVersion)) return invalid("key version");
  auto recovery = TRY(decode(row.recoveryBlob, row.recoveryNonce, "recovery blob", "recovery nonce"));
  // The signing key pair is passed on as stored text. A malformed value therefore doesn't fail
  // here, but only when something opens the key.
  return LocalVaultRecord{
      .userId = std::move(row.userId),
      .displayName = std::move(name),
      .protection = std::move(lock),
      .dekVersion = static_cast<int32_t>(row.dekVersion),
      .recovery = std::move(recovery),
      .recoveryConfirmed = row.recoveryConfirmed,
      .signingPublicKey = std::move(row.signingPublicKey),
      .signingKey = {std::move(row.encryptedSigningKey), std::move(row.signingKeyNonce)},
      .createdAt = row.createdAt,
      .updatedAt = row.updatedAt,
  };
}

// The reference points into `lock` and is valid only as long as that lives. The lambda needs its
// explicit return type: with a deduced one it would return a copy, and the reference would dangle.
const crypto::Sealed& wrapped_key(const crypto::VaultLock& lock) {
  return std::visit([](auto& each) -> const crypto::Sealed& { return each.wrapped; }, lock);
}

// The zero costs and the salt left empty are what `decode_lock` reads as a device lock; only a
// password lock overwrites them below.
LocalVaultRow build_local_vault_row(const LocalVaultRecord& vault, const crypto::DeviceKeys& keys) {
  auto wrapped = crypto::to_text(wrapped_key(vault.protection));
  auto recovery = crypto::to_text(vault.recovery);
  LocalVaultRow row{
      .userId = vault.userId,
      .encryptedDek = std::move(wrapped.ciphertext),
      .dekNonce = std::move(wrapped.nonce),
      .kdfMemoryKib = 0,
      .kdfIterations = 0,
      .kdfParallelism = 0,
      .dekVersion = vault.dekVersion,
      .recoveryBlob = std::move(recovery.ciphertext),
      .recoveryNonce = std::move(recovery.nonce),
      .recoveryConfirmed = vault.recoveryConfirmed,
      .signingPublicKey = vault.signingPublicKey,
      .encryptedSigningKey = vault.signingKey.ciphertext,
      .signingKeyNonce = vault.signingKey.nonce,
      .createdAt = vault.createdAt,
      .updatedAt = vault.updatedAt,
  };
  if (auto* lock = std::get_if<crypto::PasswordLock>(&vault.protection)) {
    row.kdfSalt = to_base64(lock->salt);
    row.kdfMemoryKib = lock->cost.memory_kib;
    row.kdfIterations = lock->cost.passes;
    row.kdfParallelism = lock->cost.lanes;
  }
  if (vault.displayName) {
    auto sealed = crypto::seal_column(*vault.displayName, keys.column_seal, name_bound_to(vault.userId));
    row.displayNameCiphertext = std::move(sealed.ciphertext);
    row.displayNameNonce = std::move(sealed.nonce);
  }
  return row;
}

/// Reads the vault, calls `edit` to change it, and writes it back unless `edit` fails.
LocalVaultChange change(cache::Database& db, const crypto::DeviceKeys& keys, std::string_view user_id,
                        auto edit) {
  auto vault = TRY(read_local_vault(db, keys, user_id));
  // A missing vault is an empty result here, not the InvalidState that `update_local_vault` would
  // report.
  if (!vault) return std::nullopt;
  TRY(edit(*vault));
  // Set after the edit, so the callback can't override it, and the returned record has the same
  // time as the row.
  vault->updatedAt = now_ms();
  TRY(update_local_vault(db, keys, *vault));
  return std::move(*vault);
}

}  // namespace

// Nothing means that there is no row. A row that can't be decoded is an error, so callers can tell
// a damaged vault from a missing one.
cache::CacheResult<std::optional<LocalVaultRecord>> read_local_vault(cache::Database& db,
                                                                     const crypto::DeviceKeys& keys,
                                                                     std::string_view user_id) {
  auto row = TRY(read_row<LocalVaultRow>(db, keys, "Failed to read the local vault", user_id));
  if (!row) return std::nullopt;
  return TRY(decode(std::move(*row), keys));
}

cache::CacheResult<std::vector<LocalVaultSummary>> list_local_vaults(cache::Database& db,
                                                                     const crypto::DeviceKeys& keys) {
  auto rows =
      TRY(unverified_rows<LocalVaultRow>(db, "Failed to list local vaults", "ORDER BY createdAt, userId"));
  std::vector<LocalVaultSummary> vaults;
  for (auto& row : rows) {
    // The lambda catches what TRY returns, so a failure ends only this row and not the list. The
    // MAC is checked before any column is decoded, and `decode` gets a copy because the warning
    // still needs `row.userId`.
    auto vault = [&]() -> cache::CacheResult<LocalVaultRecord> {
      TRY(verify_row(row, keys));
      return decode(row, keys);
    }();
    if (!vault) {
      log.warn("[LocalVault] Skipping the local vault of {}: {}", row.userId, vault.error().description());
      continue;
    }
    vaults.push_back({vault->userId, record::Nullable(std::move(vault->displayName)), vault->has_password(),
                      vault->recoveryConfirmed, vault->createdAt, vault->updatedAt});
  }
  return vaults;
}

cache::CacheResult<std::vector<LocalVaultSummary>> list_unregistered_local_vaults(
    cache::Database& db, const crypto::DeviceKeys& keys) {
  auto vaults = TRY(list_local_vaults(db, keys));
  if (vaults.empty()) return vaults;
  auto registry = TRY(read_account_registry(db, keys));
  // The registry contains only rows whose MAC is valid. A vault whose registry row was tampered
  // with therefore stays in this list.
  std::erase_if(vaults, [&](auto& vault) { return registry.contains(vault.userId); });
  return vaults;
}

cache::CacheResult<void> store_local_vault(cache::Database& db, const crypto::DeviceKeys& keys,
                                           const LocalVaultRecord& vault) {
  // Replacing an existing row would discard the wrapped key of the vault that is already there, so
  // this write has to refuse.
  return write_row(db, keys, "Failed to store the local vault", build_local_vault_row(vault, keys),
                   IfThere::refuse);
}

cache::CacheResult<void> update_local_vault(cache::Database& db, const crypto::DeviceKeys& keys,
                                            const LocalVaultRecord& vault) {
  constexpr std::string_view failure = "Failed to update the local vault";
  // The query yields a row or nothing, so `there` is tested for presence. Without this step, an
  // update for an unknown account wouldn't be reported as InvalidState.
  auto there = TRY(db.first<bool>(failure, "SELECT 1 FROM local_vault WHERE userId = ?1", vault.userId));
  if (!there) return refuse(cache::Kind::InvalidState, "No local vault for " + vault.userId);
  return write_row(db, keys, failure, build_local_vault_row(vault, keys));
}

// Passing no name removes the stored one: both name columns are then written empty.
LocalVaultChange rename_local_vault(cache::Database& db, const crypto::DeviceKeys& keys,
                                    std::string_view user_id, std::optional<std::string> display_name) {
  return change(db, keys, user_id, [&](LocalVaultRecord& vault) -> cache::CacheResult<void> {
    vault.displayName = std::move(display_name);
    return {};
  });
}

// Only the lock is replaced. The key version and the recovery blob stay, so `fresh` must wrap the
// same data key as `opened`.
LocalVaultChange swap_local_vault_key(cache::Database& db, const crypto::DeviceKeys& keys,
                                      std::string_view user_id, const crypto::VaultLock& opened,
                                      crypto::VaultLock fresh) {
  return change(db, keys, user_id, [&](LocalVaultRecord& vault) -> cache::CacheResult<void> {
    const crypto::Sealed &now = wrapped_key(vault.protection), &then = wrapped_key(opened);
    // The kind of lock, the nonce and the ciphertext must all match. If two callers opened the
    // same lock, the first swap changes these, and the second gets the conflict instead of
    // overwriting the newer password.
    bool same =
        vault.protection.index() == opened.index() && now.nonce == then.nonce && now.bytes == then.bytes;
    if (!same) return refuse(cache::Kind::ConflictDetected, std::string(changed_meanwhile));
    vault.protection = std::move(fresh);
    return {};
  });
}

LocalVaultChange confirm_local_vault_recovery(cache::Database& db, const crypto::DeviceKeys& keys,
                                              std::string_view user_id) {
  return change(db, keys, user_id, [](LocalVaultRecord& vault) -> cache::CacheResult<void> {
    vault.recoveryConfirmed = true;
    return {};
  });
}

LocalVaultChange replace_local_vault_recovery(cache::Database& db, const crypto::DeviceKeys& keys,
                                              std::string_view user_id, crypto::Sealed recovery) {
  return change(db, keys, user_id, [&](LocalVaultRecord& vault) -> cache::CacheResult<void> {
    vault.recovery = std::move(recovery);
    // The confirmation belonged to the previous recovery blob, so it can't be carried over to the
    // new one.
    vault.recoveryConfirmed = false;
    return {};
  });
}

cache::CacheResult<bool> drop_superseded_local_vault(cache::Database& db, const crypto::DeviceKeys& keys,
                                                     std::string_view user_id,
                                                     const crypto::Key32& data_key) {
  // Without a registry entry, no server is recorded for the account and the vault may hold its
  // only key, so it stays.
  if (!TRY(read_registry_entry(db, keys, user_id))) return false;
  auto vault = TRY(read_local_vault(db, keys, user_id));
  if (!vault) return false;
  // Opening the vault's signing key proves that `data_key` is the key of this vault. If it fails,
  // deleting the row would lose a key that the server doesn't have.
  if (!crypto::open_signing_key(vault->signingKey, data_key)) {
    log.warn("[LocalVault] Keeping the local vault of {}: its server holds another key", user_id);
    return false;
  }
  auto deleted =
      TRY(db.run("Failed to delete the local vault", "DELETE FROM local_vault WHERE userId = ?1", user_id));
  return deleted > 0;
}

}  // namespace vostel::account
