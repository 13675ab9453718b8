#pragma once

#include <functional>

#include "account/store/secure_rows.h"
#include "record/record.h"

/// The accounts that can be opened on this device without their server, their stored sessions, and what the
/// pages remember for them.
namespace vostel::account {

struct LocalAccountSummary {
  std::string userId;
  bool hasOfflineSession;
  record::Nullable<int64_t> offlineExpiresAt;
  bool remembered;
  std::string status;

  bool is_active() const { return status == "active"; }  ///< only active accounts may be opened
  bool opens_locally() const { return is_active() && hasOfflineSession && remembered; }
};
BOOST_DESCRIBE_STRUCT(LocalAccountSummary, (),
                      (userId, hasOfflineSession, offlineExpiresAt, remembered, status))

/// The last used account comes first. Rows that this device didn't write are left out.
cache::CacheResult<std::vector<LocalAccountSummary>> load_local_accounts(cache::Database& db,
                                                                         const crypto::DeviceKeys& keys);

/// Returns the user id for an e-mail address.
cache::CacheResult<std::optional<std::string>> lookup_local_account(cache::Database& db,
                                                                    const crypto::DeviceKeys& keys,
                                                                    std::string_view email);

/// Stores the account that an offline session belongs to. Without a new display name the old one stays.
cache::CacheResult<void> upsert_local_account(cache::Database& db, const crypto::DeviceKeys& keys,
                                              std::string_view user_id, std::string_view email_lookup_hash,
                                              const std::optional<std::string>& display_name,
                                              int64_t expires_at);

/// Changes the account's row, if there is one. A row that was modified from outside is never signed: it stays
/// as it is, and stays out of every list.
cache::CacheResult<void> edit_local_account(cache::Database& db, const crypto::DeviceKeys& keys,
                                            std::string_view user_id,
                                            const std::function<void(LocalAccountRow&)>& edit);

/// Opens an account without its password, together with the session key in the credential store.
struct RememberedSession {
  std::string userId, encryptedDekLocal, sekNonce;
  int32_t dekVersion;
  int64_t createdAt;
};
BOOST_DESCRIBE_STRUCT(RememberedSession, (), (userId, encryptedDekLocal, sekNonce, dekVersion, createdAt))

cache::CacheResult<void> store_remembered_session(cache::Database& db, const crypto::DeviceKeys& keys,
                                                  const RememberedSession& session);
cache::CacheResult<std::optional<RememberedSession>> load_remembered_session(cache::Database& db,
                                                                             const crypto::DeviceKeys& keys,
                                                                             std::string_view user_id);
cache::CacheResult<void> forget_remembered_session(cache::Database& db, const crypto::DeviceKeys& keys,
                                                   std::string_view user_id);

/// What a page last had selected for the account. Changes from outside do no harm, so it has no MAC.
struct LocalUserState {
  std::string userId;
  record::Nullable<std::string> selectedTeamIdsJson, lastTeamId;
  int64_t updatedAt;
};
BOOST_DESCRIBE_STRUCT(LocalUserState, (), (userId, selectedTeamIdsJson, lastTeamId, updatedAt))

cache::CacheResult<std::optional<LocalUserState>> load_local_user_state(cache::Database& db,
                                                                        std::string_view user_id);
cache::CacheResult<void> store_local_user_state(cache::Database& db, std::string_view user_id,
                                                const std::optional<std::string>& selected_team_ids_json,
                                                const std::optional<std::string>& last_team_id);

}  // namespace vostel::account
