#pragma once

#include <gmock/gmock.h>

#include "crypto/entry_binding.h"
#include "support/command_test.h"
#include "support/must.h"
#include "vault/commands.h"
#include "vault/entry_cipher.h"
#include "vault/fingerprint_manager.h"
#include "vault/host_manager.h"
#include "vault/vault_manager.h"
#include "wire/keys/key_file.h"

namespace vostel::vault {

using test::must;

/// The vault's commands with account u1 signed in, who is the maintainer of team t1.
class Vault : public test::CommandTest {
 protected:
  Vault() {
    commands.share(keys);
    add_commands(commands);
    keys.make_states_with([this](account::Scope& scope) {
      scope.make<people::TeamKeyManagerState>();
      scope.make<VaultManagerState>(scope, kdf_budget);
      scope.make<HostManagerState>(scope);
      scope.make<FingerprintManagerState>(scope);
    });
    commands.share_current([this] { return keys.scope(); });
    sign_in("u1");
  }
  void TearDown() override {
    state().clear_all();  // no need to read any more keys
    CommandTest::TearDown();
  }

  void sign_in(std::string user_id) {
    keys.begin_session({std::move(user_id), crypto::Key32::random(), 1, {}});
    teams().load("t1", {crypto::Key32::random(), 1}, people::Role::maintainer);
  }

  EncryptedEntry seal(std::string id, const json::value& payload, std::string type,
                      record::Nullable<std::string> team = {}) {
    EncryptedEntry entry{.id = id, .teamId = team};
    if (!team) entry.personalWorkspaceId = "u1";
    entry.payloadAad =
        must(team ? crypto::team_binding(*team, id, type) : crypto::personal_binding("u1", id, type));
    return must(EntryCipher(keys, teams()).seal(std::move(entry), as_bytes(json::serialize(payload))));
  }
  EncryptedEntry identity(std::string id, std::string password, record::Nullable<std::string> team = {}) {
    return seal(id, {{"label", id}, {"username", "root"}, {"password", password}, {"createdAt", 7}},
                "identity", team);
  }
  /// An SSH key of this text; the passphrase is stored with it unless it is empty.
  EncryptedEntry ssh_key(std::string id, std::string_view text, std::string passphrase = {},
                         record::Nullable<std::string> team = {}) {
    json::object payload{{"label", id},
                         {"keyType", "ssh-ed25519"},
                         {"publicKey", "ssh-ed25519 AAAA"},
                         {"createdAt", 7},
                         {"privateKey", text}};
    if (!passphrase.empty()) payload["passphrase"] = passphrase;
    return seal(id, payload, "ssh-key", team);
  }
  static SecureString new_key(std::string_view passphrase = {}) {
    return must(wire::generate_keypair("ed25519", "", passphrase)).private_key;
  }
  /// The plain text of a sealed entry's payload.
  std::string open(const EncryptedEntry& entry, EntryKind kind) {
    return std::string(as_text(must(EntryCipher(keys, teams()).open(entry, kind)).payload));
  }

  account::KeyManagerState keys{context.get_executor()};
  KdfBudget kdf_budget;

  // The team keys of the account that is signed in now.
  people::TeamKeyManagerState& teams() { return keys.scope()->get<people::TeamKeyManagerState>(); }
  VaultManagerState& state() { return keys.scope()->get<VaultManagerState>(); }
  HostManagerState& hosts() { return keys.scope()->get<HostManagerState>(); }
  FingerprintManagerState& fingerprints() { return keys.scope()->get<FingerprintManagerState>(); }
};

}  // namespace vostel::vault
