#pragma once

#include "account/key_manager.h"
#include "account/server/account_server.h"

namespace vostel::account {

/// How pages prove that the user has just typed the secret of the signed-in account.
struct LocalVaultPassword {
  static constexpr std::string_view tag = "local";
  SecureString password;  ///< empty for a vault without one
};
BOOST_DESCRIBE_STRUCT(LocalVaultPassword, (), (password))
struct ServerExportKey {
  static constexpr std::string_view tag = "cloud";
  SecureString exportKey;
};
BOOST_DESCRIBE_STRUCT(ServerExportKey, (), (exportKey))
using AccountSecretProof = record::Tagged<"kind", LocalVaultPassword, ServerExportKey>;

/// What is needed to check a secret.
struct SecretCheck {
  KeyManagerState& keys;
  cache::Cache& cache;
  Keychain& keychain;
  wire::web::HttpsClient& https;
};

/// Checks that the proof is valid for `user_id`, who must be signed in. Returns the key manager's lock; while
/// it is held, the account stays open under that secret.
Task<Result<Held>> confirm_account_secret(SecretCheck check, std::string user_id, AccountSecretProof proof);

}  // namespace vostel::account
