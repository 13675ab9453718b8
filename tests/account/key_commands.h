#pragma once

#include "account/commands.h"
#include "account/device_keys.h"
#include "account/pending_export_keys.h"
#include "account/server/commands.h"
#include "account/server/encryption_data.h"
#include "account/store/registry.h"
#include "base/encoding.h"
#include "base/random.h"
#include "cache/cache.h"
#include "support/command_test.h"
#include "support/must.h"
#include "support/temp_folder.h"
#include "support/web_server.h"
#include "wire/web/https_client.h"

namespace vostel::account {

using test::must;

/// The key manager's commands with all states that they need, and a server that stores one account's data.
class KeyManager : public test::CommandTest {
 protected:
  KeyManager() {
    commands.share(state);
    commands.share(pending);
    commands.share_current([this] { return state.scope(); });
    commands.share(cache);
    commands.share(keychain);
    commands.share(https);
    add_commands(commands);
    add_server_commands(commands);
  }

  /// What the server would store after a set-up or a new password, and send later.
  static json::object as_encryption_data(const json::value& wrapped, int version) {
    auto text = [&](std::string_view key) {
      return to_base64(must(record::from_json<Bytes>(wrapped.at(key))));
    };
    return {{"encryptedDek", text("encryptedDek")},
            {"dekNonce", text("dekNonce")},
            {"argon2Salt", text("argon2Salt")},
            {"argon2Params", wrapped.at("argon2Params")},
            {"dekVersion", version}};
  }

  /// Records the server as that of account u1, with a session there.
  void record_server(std::optional<std::string> self_hosted_url = {}) {
    AccountRegistryRow account{.userId = "u1",
                               .authOrigin = server.url(),
                               .serverMode = self_hosted_url ? "standalone" : "cloud",
                               .selfHostedUrl = self_hosted_url,
                               .profile = AccountProfile{.email = "a@b.c"},
                               .updatedAt = 1};
    must(run(cache.use([&](cache::Database& db, const crypto::DeviceKeys& keys) {
      return write_account_registry(db, keys, account);
    })));
    must(keychain.change([&](UnifiedVault& vault) -> Result<void> {
      vault.servers[server.url()]["u1"].token = SecureString("token");
      return {};
    }));
  }

  /// Signs in an account with this data key.
  void sign_in(std::string user_id, const crypto::Key32& data_key, int version = 1) {
    auto export_key = random_bytes(32);
    auto wrapped = record::to_json(must(wrap_dek_with_export_key(data_key, export_key, user_id, version)));
    call("km_login_with_export_key", {{"exportKey", to_base64(export_key, Base64::url_unpadded)},
                                      {"encryptionData", as_encryption_data(wrapped, version)},
                                      {"userId", user_id}});
  }

  test::TempFolder folder;
  platform::MemorySecretStore secrets;
  Keychain keychain{secrets, "vault"};
  CachedDeviceKeys device_keys{keychain, folder.path()};
  cache::Cache cache{folder.path(), device_of(device_keys, keychain)};
  json::value server_data;  ///< null makes the server fail
  std::string asked;        ///< the last request's authorization and path
  test::WebServer server{[this](auto& request) {
    asked = std::string(request["Authorization"]) + " " + request.target;
    return test::WebServer::Answer{server_data.is_null() ? 500u : 200u, json::serialize(server_data)};
  }};
  wire::web::HttpsClient https{{.trusted_certificate = server.certificate()}};
  KeyManagerState state{context.get_executor()};
  PendingExportKeyStore& pending = state.pending_export_keys();
};

}  // namespace vostel::account
