/*
 * Sets up a signed-in account with its vault, hosts, known host keys and connector, so that tests
 * can open SSH connections to real servers. The constructor tells the key manager how to build an
 * account's states, signs in u1 and stores the key "user" in the vault. A test then adds hosts and
 * calls connect() or error_of(), which register an attempt and open it through the Connector.
 * Events raised on the way reach sent(), which settles questions with the test's `answer` and
 * queues each event for take().
 */
#pragma once

#include <gmock/gmock.h>

#include "base/encoding.h"
#include "connect/connector.h"
#include "connect/page_asker.h"
#include "support/command_test.h"
#include "support/must.h"
#include "support/sshd.h"
#include "wire/keys/key_file.h"

namespace vostel::connect {

using namespace std::chrono_literals;
using test::must;
using test::Sshd;
using testing::ElementsAre;
using testing::HasSubstr;
using vault::SshHostAuthType;

inline std::string read_text(const fs::path& path) { return std::string(as_text(must(read_file(path)))); }

/// A fixture with everything that a connection needs: account u1 is signed in, and the servers are real.
class Road : public test::CommandTest {
 public:
  Road() {
    // The order matters: ConnectionManager and Connector get references to the host, vault and
    // known-hosts states, so those must be in the scope first.
    keys.make_states_with([this](account::Scope& scope) {
      scope.make<vault::VaultManagerState>(scope, kdf_budget);
      scope.make<vault::HostManagerState>(scope);
      scope.make<KnownHostsStore>(scope, folder.path(), device_keys);
      settings::Settings settings(settings_file);
      scope.make<ConnectionManager>(
          back_end,
          ConnectionManager::States{events, settings, of<vault::HostManagerState>(scope),
                                    of<KnownHostsStore>(scope)},
          2s);
      scope.make<Connector>(
          scope, Connector::States{settings, of<vault::HostManagerState>(scope),
                                   of<vault::VaultManagerState>(scope), of<KnownHostsStore>(scope),
                                   [this](SecurityKeyRequest request) { return sign(std::move(request)); }});
      // By the end of this constructor the states of u1 exist, as add_key() has used them. A test
      // that sets make_more_states afterwards therefore gets its states only in a scope made
      // later, such as by another sign_in().
      make_more_states(scope);
    });
    // Passes a function and not the scope itself, so that the commands can follow a later sign-in.
    commands.share_current([this] { return keys.scope(); });
    sign_in("u1");
    test::make_key(folder / "user");
    add_key("user", folder / "user");
  }

  void sign_in(std::string user_id) {
    // The key is random on each call, so signing in again with the same id does not bring back the
    // previous key.
    keys.begin_session({std::move(user_id), crypto::Key32::random(), 1, {}});
  }

  // The states of the account that is currently signed in.
  vault::VaultManagerState& vault() { return keys.scope()->get<vault::VaultManagerState>(); }
  // The reference does not keep its scope alive. Fetch it again after another sign_in().
  vault::HostManagerState& hosts() { return keys.scope()->get<vault::HostManagerState>(); }
  KnownHostsStore& known_hosts() { return keys.scope()->get<KnownHostsStore>(); }
  ConnectionManager& attempts() { return keys.scope()->get<ConnectionManager>(); }
  Connector& connector() { return keys.scope()->get<Connector>(); }
  void forget_host_key(std::string host, uint16_t port) {
    must(run(known_hosts().change([=](KnownHosts& known) { return known.forget({host, port}); })));
  }

  /// The public key for servers that accept the key "user".
  std::string user_key() const { return read_text(folder / "user.pub"); }

  /// A host with this id and name that uses the key "user".
  vault::SshHost host(std::string name, uint16_t port) {
    return {.name = std::move(name),
            .host = "127.0.0.1",
            .port = port,
            .username = Sshd::user,
            .authType = SshHostAuthType::publicKey,
            .sshKeyId = "user"};
  }
  void add(vault::SshHost host) {
    // Copied first, because the host is moved away in the same call that needs the id.
    auto id = host.name;
    must(hosts().load_host(id, std::move(host)));
  }

  /// Adds an SSH key to the vault.
  void add_key(std::string id, vault::SshKeyPayload key, std::optional<std::string> team = {}) {
    hold(std::move(id), std::move(key), std::move(team));
  }
  void add_key(std::string id, const fs::path& file) {
    // The type is stated and not read from the file, and no passphrase is stored, so this fits
    // only unencrypted Ed25519 keys.
    add_key(std::move(id), {.key_type = "ed25519", .private_key = SecureString(read_text(file))});
  }
  /// Adds an encrypted key whose derivation takes `rounds` rounds, and returns its public key.
  std::string add_locked_key(std::string id, int rounds) {
    auto file = folder / id;
    // ssh-keygen writes the private key to `file` and the public key next to it: the id "locked"
    // gives "locked" and "locked.pub". Use a new id each time, because ssh-keygen asks before it
    // overwrites a file.
    test::run_program(
        {"ssh-keygen", "-q", "-t", "ed25519", "-a", std::to_string(rounds), "-N", "x", "-f", file});
    // Read before add_key(), which moves the id away.
    auto public_key = read_text(folder / (id + ".pub"));
    add_key(std::move(id), {.key_type = "ed25519",
                            .private_key = SecureString(read_text(file)),
                            .passphrase = SecureString("x")});
    return public_key;
  }
  void add_identity(std::string id, vault::IdentityPayload identity, std::optional<std::string> team = {}) {
    hold(std::move(id), std::move(identity), std::move(team));
  }

  Task<Result<std::shared_ptr<Connection>, ConnectError>> connect(ConnectInput input,
                                                                  Purpose purpose = Purpose::terminal) {
    auto scope = keys.scope();  // keeps the scope alive, like a command
    // The id is fixed, because sent() recognizes the mismatch event by the suffix "c1" and
    // confirms fingerprints for that connection. Whatever id the input had is replaced.
    input.connectionId = "c1";
    auto asker = attempts().register_connection(input, "s1");
    // Awaited here and not just returned, so that the scope and the asker live until the attempt
    // is over.
    co_return co_await connector().open(input, purpose, *asker);
  }
  static ConnectInput to(std::string host) {
    ConnectInput input;
    input.hostEntryId = std::move(host);
    return input;
  }

  using CommandTest::error_of;
  /// Connects, and returns the error's text, or an empty text.
  std::string error_of(ConnectInput input, Purpose purpose = Purpose::terminal) {
    auto connected = run(connect(std::move(input), purpose));
    return connected ? "" : connected.error().user_text();
  }

  /// Removes all events of this name from the queue, and returns their payloads.
  std::vector<json::value> take(std::string_view name) {
    std::vector<json::value> taken;
    // Events with other names stay queued in their order. A matching event must carry its payload
    // as JSON text, or std::get throws.
    std::erase_if(events_sent, [&](auto& event) {
      if (event.name != name) return false;
      taken.push_back(json::parse(std::get<std::string>(event.payload)));
      return true;
    });
    return taken;
  }

  /// Answers questions about host keys, and whether to send Enter. If it returns nothing, they stay open.
  std::function<std::optional<bool>(const json::object& question)> answer = [](auto&) {
    return std::nullopt;
  };

  // Declared before settings_file and device_keys, whose initializers use its path.
  test::TempFolder folder;
  std::vector<bridge::Event> events_sent;
  rt::Executor back_end = context.get_executor();

  bridge::Events events{[this](bridge::Event event) { sent(std::move(event)); }};
  settings::StoreFile settings_file{folder / "settings.local.json"};
  platform::MemorySecretStore secrets;
  account::Keychain keychain{secrets, "vostel"};
  account::CachedDeviceKeys device_keys{keychain, folder.path()};
  account::KeyManagerState keys{back_end};
  vault::KdfBudget kdf_budget;
  // The Connector gets a lambda that reads this member at each request, so a test can set it after
  // the fixture is built.
  SignWithSecurityKey sign;

 protected:
  /// For tests that need more states.
  std::function<void(account::Scope&)> make_more_states = [](auto&) {};

 private:
  template <class State>
  static State& of(account::Scope& scope) {
    return scope.get<State>();
  }
  void hold(std::string id, vault::DecryptedPayload payload, std::optional<std::string> team) {
    // A payload that the vault rejects throws here, at the setup, and not later as a puzzling
    // connection error.
    must(vault().load_entry(
        id,
        {std::move(team), std::make_shared<vault::DecryptedPayload>(std::move(payload)), crypto::Digest{}}));
  }

  void sent(bridge::Event event) {
    if (event.name == "ssh-fingerprint-mismatch-c1" || event.name == "ssh-host-message") {
      auto question = json::parse(std::get<std::string>(event.payload)).as_object();
      // The optional is tested for presence, not for its value: an answer of false is passed on as
      // a refusal, while an empty one leaves the question open. A message without a questionId is
      // not put to `answer` at all.
      if (auto accept = question.contains("questionId") ? answer(question) : std::nullopt)
        must(attempts().confirm_fingerprint("c1", std::string(question.at("hostId").as_string()),
                                            std::string(question.at("questionId").as_string()), *accept));
    }
    // Events are queued after any answer was given, and also when they were answered, so take()
    // finds them in both cases.
    events_sent.push_back(std::move(event));
  }
};

}  // namespace vostel::connect
