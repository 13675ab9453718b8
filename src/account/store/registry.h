#pragma once

#include <map>

#include "account/store/keychain.h"
#include "account/store/secure_rows.h"
#include "record/record.h"

/// The accounts that this device knows, and all data that it has stored for each of them.
namespace vostel::account {

enum class SignInMethod { email, google, github, sso };
BOOST_DESCRIBE_ENUM(SignInMethod, email, google, github, sso)
enum class ServerMode { cloud, standalone };
BOOST_DESCRIBE_ENUM(ServerMode, cloud, standalone)
enum class AccountMode { cloud, standalone, local };
BOOST_DESCRIBE_ENUM(AccountMode, cloud, standalone, local)

struct AccountProfile {
  std::string email;
  record::Nullable<std::string> name, image;
  std::optional<record::TextOf<SignInMethod>> signInMethod;
};
BOOST_DESCRIBE_STRUCT(AccountProfile, (), (email, name, image, signInMethod))

/// An account that was recorded with its server.
struct AccountRegistryRow {
  std::string userId;
  std::string authOrigin;                    ///< scheme, host and port
  std::string serverMode;                    ///< "cloud" or "standalone"
  std::optional<std::string> selfHostedUrl;  ///< only of a standalone one, as the user entered it
  std::optional<AccountProfile> profile;
  int64_t updatedAt;
};
using AccountRegistry = std::map<std::string, AccountRegistryRow, std::less<>>;  ///< by user id

/// Treats rows that this device didn't write as missing.
cache::CacheResult<AccountRegistry> read_account_registry(cache::Database& db,
                                                          const crypto::DeviceKeys& keys);
cache::CacheResult<std::optional<AccountRegistryRow>> read_registry_entry(cache::Database& db,
                                                                          const crypto::DeviceKeys& keys,
                                                                          std::string_view user_id);
/// The row must have a profile.
cache::CacheResult<void> write_account_registry(cache::Database& db, const crypto::DeviceKeys& keys,
                                                const AccountRegistryRow& account);

/// The server that an account belongs to.
struct AccountServer {
  enum class Kind { SelfHosted, Cloud, LocalVaultOnly, Unknown };
  Kind kind;
  std::string url;  ///< only if the kind is SelfHosted
};
cache::CacheResult<AccountServer> lookup_account_server(cache::Database& db, const crypto::DeviceKeys& keys,
                                                        std::string_view user_id);

/// Returns where the account's secrets are in the credential store.
cache::CacheResult<AccountSlotOwner> lookup_account_slot_owner(cache::Database& db,
                                                               const crypto::DeviceKeys& keys,
                                                               std::string_view user_id);

/// Whether there is a local account, a local vault or a registry row for it.
cache::CacheResult<bool> account_known_on_device(cache::Database& db, const crypto::DeviceKeys& keys,
                                                 std::string_view user_id);

struct AccountListEntry {
  template <class T>
  using Nullable = record::Nullable<T>;

  std::string userId;
  Nullable<AccountProfile> profile;
  Nullable<record::TextOf<AccountMode>> serverMode;
  Nullable<std::string> authOrigin, selfHostedUrl;
  bool remembered = false, hasOfflineSession = false;
  Nullable<int64_t> offlineExpiresAt;
  bool isActive = false;
  int64_t pendingChanges = 0, refusedChanges = 0, parkedCopies = 0, deviceOnlyEntries = 0;
  Nullable<std::string> personalSyncMode;
  Nullable<int64_t> updatedAt;
};
BOOST_DESCRIBE_STRUCT(AccountListEntry, (),
                      (userId, profile, serverMode, authOrigin, selfHostedUrl, remembered, hasOfflineSession,
                       offlineExpiresAt, isActive, pendingChanges, refusedChanges, parkedCopies,
                       deviceOnlyEntries, personalSyncMode, updatedAt))

/// Lists each account once: local accounts by last use, then recorded ones, then local vaults.
cache::CacheResult<std::vector<AccountListEntry>> list_accounts(
    cache::Database& db, const crypto::DeviceKeys& keys,
    const std::optional<std::string>& active_user = std::nullopt);

/// Whether this account may be added: a device can have two accounts.
cache::CacheResult<bool> account_slot_available(cache::Database& db, const crypto::DeviceKeys& keys,
                                                std::string_view user_id);

}  // namespace vostel::account
