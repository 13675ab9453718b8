/*
 * Keeps the offline session of an account as a sealed JSON text, next to plain columns that repeat
 * its user and times. A new document first goes through `parse_offline_snapshot`, which blanks the
 * token, then through `parse_offline_session_snapshot` and `check_offline_permit`;
 * `store_offline_session` relies on its caller for these steps. Loading opens the text and runs
 * all of them again, so a stored session is returned only while its permit holds. Storing and
 * deleting also update the account's row in the same transaction.
 */
#include "account/store/offline_sessions.h"

#include "account/store/local_accounts.h"
#include "base/clock.h"
#include "base/log.h"

namespace vostel::account {
namespace {

constexpr Log log{"vostel_lib::cache::secure_state"};

// Storing builds this from the snapshot's user id and loading from the requested one. The two must
// give the same string, or the snapshot doesn't open.
std::string bound_to(std::string_view user_id) {
  return fmt::format("{}{}", crypto::label::offline_snapshot, user_id);
}

/// Checks that the snapshot agrees with the row that contains it.
cache::CacheResult<void> compare(const OfflineSessionSnapshot& snapshot, const OfflineSessionRow& row) {
  // The permit check on loading uses the expiry from the row, so the row must not differ from the
  // sealed text. A row with expiry 2000 around a snapshot that says 1000 is refused with "expiry
  // mismatch". The first difference decides the message.
  const std::pair<bool, std::string_view> comparisons[] = {
      {snapshot.userId == row.userId, "user"},
      {snapshot.expiresAt == row.expiresAt, "expiry"},
      {snapshot.lastRefreshedAt == row.lastRefreshedAt, "refresh timestamp"},
      {snapshot.createdAt == row.createdAt, "creation timestamp"},
  };
  for (auto [same, what] : comparisons)
    if (!same)
      return refuse(cache::Kind::CorruptionDetected, fmt::format("Offline snapshot {} mismatch", what));
  return {};
}

}  // namespace

cache::CacheResult<std::string> parse_offline_snapshot(std::string_view json_text) {
  auto document = record::parse(json_text, record::wiped_storage());
  if (!document)
    return refuse(cache::Kind::CorruptionDetected,
                  "Offline snapshot is not valid JSON: " + document.error().text);
  // Passes null on, so the nested calls below need no checks: a missing member or one that isn't
  // an object ends the chain with null.
  auto member = [](json::value* in, std::string_view key) -> json::value* {
    auto* object = in ? in->if_object() : nullptr;
    return object ? object->if_contains(key) : nullptr;
  };
  // The member stays, with an empty value. For example,
  // {"userId":"u","betterAuthSession":{"session":{"token":"abc"}}} becomes
  // {"betterAuthSession":{"session":{"token":""}},"userId":"u"}. A second pass changes nothing, so
  // loading can repeat it on the stored text.
  if (auto* token = member(member(member(&*document, "betterAuthSession"), "session"), "token")) *token = "";
  return json::serialize(record::sorted(*document));
}

// Doesn't blank the token itself: `betterAuthSession` is kept as it comes, so the text must have
// gone through `parse_offline_snapshot` first.
cache::CacheResult<OfflineSessionSnapshot> parse_offline_session_snapshot(std::string_view redacted) {
  auto snapshot = [&]() -> Result<OfflineSessionSnapshot> {
    return record::from_json<OfflineSessionSnapshot>(TRY(record::parse(redacted)));
  }();
  if (snapshot) return std::move(*snapshot);
  return refuse(cache::Kind::CorruptionDetected, "Invalid offline snapshot JSON: " + snapshot.error().text);
}

cache::CacheResult<std::optional<std::string>> read_offline_permit_key(Keychain& keychain,
                                                                       const std::string& user_id,
                                                                       const AccountSlotOwner& slot) {
  auto vault = keychain.read_unified_vault();
  // An unreadable keychain is an error, so it isn't mistaken for an account without a recorded
  // key, which gives an empty result.
  if (!vault) return refuse(cache::Kind::InvalidState, vault.error().text);
  auto* entry = lookup_account_entry(**vault, user_id, slot);
  if (!entry || !entry->permit_key) return std::nullopt;
  // Copied because the view points into the vault, which the returned string has to outlive.
  return std::string(entry->permit_key->view());
}

cache::CacheResult<void> check_offline_permit(const OfflineSessionSnapshot& snapshot,
                                              std::string_view user_id, std::string_view device_id,
                                              int64_t expires_at,
                                              const std::optional<std::string>& server_key) {
  // The permit contains the same four bytes as an unsigned number.
  auto dek_version = static_cast<uint32_t>(snapshot.encryptionData.dekVersion);
  // The user, device, expiry and key come from the caller and not from the snapshot, so a document
  // can't vouch for itself. Only the key version is taken from the snapshot.
  auto checked = crypto::check_permit(
      snapshot.offlinePermit,
      {std::string(user_id), std::string(device_id), expires_at, dek_version, server_key}, now_ms());
  if (!checked) {
    // An expired permit gets a kind of its own, so callers can tell a session that has run out
    // from one that is damaged or forged.
    return refuse(checked.error().expired ? cache::Kind::InvalidState : cache::Kind::CorruptionDetected,
                  std::move(checked.error().detail));
  }
  log.info(
      "[SecureState] Offline permit verified successfully for user_id={}, device_id={}, dek_version={}, "
      "expires_at={}",
      user_id, device_id, dek_version, expires_at);
  return {};
}

cache::CacheResult<std::optional<OfflineSession>> load_offline_session(
    cache::Database& db, const crypto::DeviceKeys& keys, std::string_view user_id,
    const std::optional<std::string>& server_key) {
  auto row = TRY(read_row<OfflineSessionRow>(db, keys, "Failed to load offline session", user_id));
  if (!row) return std::nullopt;
  auto opened =
      crypto::open_column({row->snapshotCiphertext, row->snapshotNonce}, keys.column_seal, bound_to(user_id));
  if (!opened) return refuse(std::move(opened.error()));
  std::string text = TRY(parse_offline_snapshot(*opened));
  auto snapshot = TRY(parse_offline_session_snapshot(text));
  // Has to come before the permit check: it makes sure that the row's expiry, which that check
  // uses, is also the snapshot's.
  TRY(compare(snapshot, *row));
  TRY(check_offline_permit(snapshot, user_id, keys.device_id, row->expiresAt, server_key));
  return OfflineSession{std::move(text), std::move(snapshot)};
}

// Neither redacts nor checks anything. `snapshot_json` is sealed as given, and must be the text
// from which `snapshot` was parsed, or `compare` may refuse the session on loading.
cache::CacheResult<void> store_offline_session(cache::Database& db, const crypto::DeviceKeys& keys,
                                               const OfflineSession& session, std::string_view email,
                                               const std::optional<std::string>& display_name) {
  const OfflineSessionSnapshot& snapshot = session.snapshot;
  auto sealed = crypto::seal_column(session.snapshot_json, keys.column_seal, bound_to(snapshot.userId));
  // Both tables get the same keyed hash, so an account can be found by its address without a
  // column that shows it.
  std::string email_hash = crypto::email_lookup_hash(keys.local_accounts, email);

  auto transaction = TRY(cache::Transaction::begin(db));
  // The values are given by position. Two swapped timestamps would still compile and be noticed
  // only on loading, as a mismatch.
  TRY(write_row(db, keys, "Failed to upsert offline session",
                OfflineSessionRow{snapshot.userId,
                                  email_hash,
                                  std::move(sealed.ciphertext),
                                  std::move(sealed.nonce),
                                  snapshot.expiresAt,
                                  snapshot.lastRefreshedAt,
                                  snapshot.createdAt,
                                  {}}));
  TRY(upsert_local_account(db, keys, snapshot.userId, email_hash, display_name, snapshot.expiresAt));
  return transaction.commit();
}

cache::CacheResult<void> delete_offline_session(cache::Database& db, const crypto::DeviceKeys& keys,
                                                std::string_view user_id) {
  auto transaction = TRY(cache::Transaction::begin(db));
  TRY(db.run("Failed to delete offline session", "DELETE FROM offline_sessions WHERE userId = ?1", user_id));
  // The account's row stays and only loses its expiry. Without this step it would still announce
  // an offline session that is gone.
  TRY(edit_local_account(db, keys, user_id, [](auto& account) { account.offlineExpiresAt.reset(); }));
  return transaction.commit();
}

}  // namespace vostel::account
