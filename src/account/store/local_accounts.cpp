/*
 * Stores the accounts known on this device, their remembered sessions and a small per-user state
 * in the database. Account and session rows are tied to the device keys by a MAC, which is checked
 * before their contents are handed out or signed again. An account's remembered flag mirrors
 * whether a session row exists, so storing or forgetting a session changes both in one
 * transaction. The per-user state is read and written without keys.
 */
#include "account/store/local_accounts.h"

#include "base/clock.h"
#include "base/log.h"

namespace vostel::account {
namespace {

constexpr Log log{"vostel_lib::cache::secure_state"};

cache::CacheResult<bool> exists(cache::Database& db, std::string_view failure, std::string_view table,
                                std::string_view user_id) {
  // SQL can't bind a table name as a parameter, so it is formatted into the text and must be a
  // fixed name from the code; the user id is bound.
  auto sql = fmt::format("SELECT EXISTS(SELECT 1 FROM {} WHERE userId = ?1)", table);
  return TRY(db.first<bool>(failure, sql, user_id)).value_or(false);
}

/// Returns the row if its MAC is valid. Data from any other row must not get into one that is signed.
cache::CacheResult<std::optional<LocalAccountRow>> sound_row(cache::Database& db,
                                                             const crypto::DeviceKeys& keys,
                                                             std::string_view user_id) {
  // An empty result means that the row is absent or its MAC is wrong. Other errors, such as a
  // failed query, still reach the caller.
  auto row = read_row<LocalAccountRow>(db, keys, "Failed to read local account", user_id);
  if (row || row.error().kind != cache::Kind::CorruptionDetected) return row;
  log.warn("[SecureState] Local account MAC verification failed for user_id={} — leaving the row as it is",
           user_id);
  return std::nullopt;
}

}  // namespace

cache::CacheResult<std::vector<LocalAccountSummary>> load_local_accounts(cache::Database& db,
                                                                         const crypto::DeviceKeys& keys) {
  // The most recently used account comes first, and skipping rows keeps that order.
  auto rows =
      TRY(unverified_rows<LocalAccountRow>(db, "Failed to read local accounts", "ORDER BY lastUsedAt DESC"));
  std::vector<LocalAccountSummary> accounts;
  for (auto& row : rows) {
    // One bad row doesn't hide the other accounts. A failed query, by contrast, ends the whole
    // listing with an error.
    if (!verify_row(row, keys)) {
      log.warn("[SecureState] Local account MAC verification failed for user_id={} — skipping (tampered)",
               row.userId);
      continue;
    }
    // This comes from the presence of an offline session and not from the account row, so it takes
    // one more query for each account.
    bool offline = TRY(exists(db, "Failed to check offline session", "offline_sessions", row.userId));
    accounts.push_back(
        {row.userId, offline, record::Nullable(row.offlineExpiresAt), row.remembered, row.status});
  }
  return accounts;
}

cache::CacheResult<std::optional<std::string>> lookup_local_account(cache::Database& db,
                                                                    const crypto::DeviceKeys& keys,
                                                                    std::string_view email) {
  // The address is looked up by its keyed hash. An account is found only if upsert_local_account()
  // was given a hash made with the same key and function.
  auto rows = TRY(unverified_rows<LocalAccountRow>(db, "Failed to lookup local account",
                                                   "WHERE emailLookupHash = ?1 LIMIT 1",
                                                   crypto::email_lookup_hash(keys.local_accounts, email)));
  if (rows.empty()) return std::nullopt;
  // A wrong MAC is returned as an error here, so the caller can tell an altered account from an
  // unknown address.
  TRY(verify_row(rows.front(), keys));
  return std::move(rows.front().userId);
}

// Builds the complete row anew instead of changing single columns: the account becomes active and
// last used now, whatever the old row said. Only the display name can be carried over.
cache::CacheResult<void> upsert_local_account(cache::Database& db, const crypto::DeviceKeys& keys,
                                              std::string_view user_id, std::string_view email_lookup_hash,
                                              const std::optional<std::string>& display_name,
                                              int64_t expires_at) {
  LocalAccountRow row{.userId = std::string(user_id),
                      .emailLookupHash = std::string(email_lookup_hash),
                      .lastUsedAt = now_ms(),
                      .offlineExpiresAt = expires_at,
                      .status = "active"};
  // Derived from the session table, not taken from the old row. This also sets the flag right when
  // a session was stored before its account row existed.
  row.remembered = TRY(exists(db, "Failed to check remembered session", "remembered_sessions", user_id));
  log.debug("[SecureState] Upserting local account: user_id={}, remembered={}, status={}", user_id,
            row.remembered, row.status);
  if (display_name) {
    // The user id is joined to the label, so the context given for sealing differs from user to
    // user.
    auto sealed = crypto::seal_column(*display_name, keys.column_seal,
                                      fmt::format("{}{}", crypto::label::local_account_name, user_id));
    row.displayNameCiphertext = std::move(sealed.ciphertext);
    row.displayNameNonce = std::move(sealed.nonce);
  } else if (auto old = TRY(sound_row(db, keys, user_id))) {
    // Without a new name, the old sealed one is kept. Ciphertext and nonce must move together,
    // since one can't be opened without the other. If the old row is absent or unsound, both stay
    // as the new row has them.
    row.displayNameCiphertext = std::move(old->displayNameCiphertext);
    row.displayNameNonce = std::move(old->displayNameNonce);
  }
  return write_row(db, keys, "Failed to upsert local account", std::move(row));
}

cache::CacheResult<void> edit_local_account(cache::Database& db, const crypto::DeviceKeys& keys,
                                            std::string_view user_id,
                                            const std::function<void(LocalAccountRow&)>& edit) {
  auto row = TRY(sound_row(db, keys, user_id));
  // Succeeds without a change when the row is absent or unsound. Writing an unsound row back would
  // give its altered contents a valid MAC.
  if (!row) return {};
  // The callback gets the whole row and may change any member. This function opens no transaction,
  // so that callers can include it in theirs.
  edit(*row);
  return write_row(db, keys, "Failed to update local account", std::move(*row));
}

cache::CacheResult<void> store_remembered_session(cache::Database& db, const crypto::DeviceKeys& keys,
                                                  const RememberedSession& session) {
  // If a step fails, TRY returns before commit(), so the session and the flag aren't committed
  // separately.
  auto transaction = TRY(cache::Transaction::begin(db));
  // The members are set by position, so their order must match the declaration of
  // RememberedSessionRow.
  TRY(write_row(db, keys, "Failed to store remembered session",
                RememberedSessionRow{session.userId,
                                     session.encryptedDekLocal,
                                     session.sekNonce,
                                     session.dekVersion,
                                     session.createdAt,
                                     {}}));
  // If there is no sound account row, this changes nothing and the session is still stored.
  TRY(edit_local_account(db, keys, session.userId, [](auto& account) { account.remembered = true; }));
  return transaction.commit();
}

cache::CacheResult<std::optional<RememberedSession>> load_remembered_session(cache::Database& db,
                                                                             const crypto::DeviceKeys& keys,
                                                                             std::string_view user_id) {
  // Unlike sound_row(), this passes a wrong MAC on as an error; an empty result means only that
  // there is no session.
  auto row = TRY(read_row<RememberedSessionRow>(db, keys, "Failed to load remembered session", user_id));
  if (!row) return std::nullopt;
  return RememberedSession{std::move(row->userId), std::move(row->encryptedDekLocal),
                           std::move(row->sekNonce), row->dekVersion, row->createdAt};
}

cache::CacheResult<void> forget_remembered_session(cache::Database& db, const crypto::DeviceKeys& keys,
                                                   std::string_view user_id) {
  auto transaction = TRY(cache::Transaction::begin(db));
  // The row is deleted without checking its MAC, so an altered session can be forgotten too.
  // Deleting an absent one isn't an error, and the flag is cleared all the same.
  TRY(db.run("Failed to delete remembered session", "DELETE FROM remembered_sessions WHERE userId = ?1",
             user_id));
  TRY(edit_local_account(db, keys, user_id, [](auto& account) { account.remembered = false; }));
  return transaction.commit();
}

cache::CacheResult<std::optional<LocalUserState>> load_local_user_state(cache::Database& db,
                                                                        std::string_view user_id) {
  return db.first<LocalUserState>("Failed to load local user state",
                                  "SELECT userId, selectedTeamIdsJson, lastTeamId, updatedAt "
                                  "FROM local_user_state WHERE userId = ?1",
                                  user_id);
}

// Replaces the user's whole state. An empty argument overwrites the stored value with NULL,
// whereas an empty display name in upsert_local_account() keeps the old one.
cache::CacheResult<void> store_local_user_state(cache::Database& db, std::string_view user_id,
                                                const std::optional<std::string>& selected_team_ids_json,
                                                const std::optional<std::string>& last_team_id) {
  TRY(db.run("Failed to store local user state",
             "INSERT INTO local_user_state (userId, selectedTeamIdsJson, lastTeamId, updatedAt) "
             "VALUES (?1, ?2, ?3, ?4) ON CONFLICT(userId) DO UPDATE SET "
             "selectedTeamIdsJson = excluded.selectedTeamIdsJson, lastTeamId = excluded.lastTeamId, "
             "updatedAt = excluded.updatedAt",
             user_id, selected_team_ids_json, last_team_id, now_ms()));
  return {};
}

}  // namespace vostel::account
