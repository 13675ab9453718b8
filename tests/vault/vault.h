#pragma once

#include <gmock/gmock.h>

#include <boost/asio/io_context.hpp>

#include "crypto/entry_binding.h"
#include "rt/visits.h"
#include "support/must.h"
#include "vault/commands.h"
#include "vault/entry_cipher.h"
#include "vault/parked_copies.h"
#include "vault/state.h"
#include "wire/keys/key_file.h"

namespace vostel::vault {

using test::must;

/// The vault's commands with account u1 signed in, who is the maintainer of team t1.
class Vault : public testing::Test {
 protected:
  Vault() {
    commands.share(state);
    commands.share(keys);
    commands.share(teams);
    commands.share(copies);
    add_commands(commands);
    keys.on_account_switch([this](uint64_t epoch, std::optional<std::string>) -> Task<> {
      state.clear(epoch);
      teams.clear(epoch);
      co_return;
    });
    sign_in("u1");
  }
  /// Ends when nothing on another thread works for the test any more.
  ~Vault() override {
    state.clear_all();
    work.reset();
    context.run();
    while (boost::asio::use_service<rt::Visits>(context).under_way()) std::this_thread::yield();
  }

  template <class T>
  T run(Task<T> task) {
    std::optional<T> result;
    auto keep = [&](Task<T> work) -> Task<> { result.emplace(co_await std::move(work)); };
    rt::spawn(context.get_executor(), keep(std::move(task)));
    while (!result) context.run_one();
    return std::move(*result);
  }

  void sign_in(std::string user_id) {
    run([&]() -> Task<bool> {
      co_await keys.begin_session({std::move(user_id), crypto::Key32::random(), 1, {}});
      co_return true;
    }());
    teams.load("t1", {crypto::Key32::random(), 1, teams::Role::maintainer});
  }

  desk::Answer answer(std::string name, json::object arguments) {
    return run(commands.call({"main"}, std::move(name), std::move(arguments)));
  }
  json::value call(std::string name, json::object arguments = {}) {
    auto result = answer(name, std::move(arguments));
    if (result) return json::parse(*result);
    ADD_FAILURE() << name << ": " << result.error();
    return nullptr;
  }
  std::string error_of(std::string name, json::object arguments = {}) {
    auto result = answer(name, std::move(arguments));
    return result ? "no error, but " + *result : result.error();
  }

  EncryptedEntry seal(std::string id, const json::value& payload, std::string type,
                      record::Nullable<std::string> team = {}) {
    EncryptedEntry entry{.id = id, .teamId = team};
    if (!team) entry.personalWorkspaceId = "u1";
    entry.payloadAad =
        must(team ? crypto::team_binding(*team, id, type) : crypto::personal_binding("u1", id, type));
    return must(EntryCipher(keys, teams).seal(std::move(entry), as_bytes(json::serialize(payload))));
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
  /// The text of a payload as it lies in a sealed entry.
  std::string open(const EncryptedEntry& entry, EntryKind kind) {
    return std::string(as_text(must(EntryCipher(keys, teams).open(entry, kind)).payload));
  }

  boost::asio::io_context context{1};
  boost::asio::executor_work_guard<rt::Executor> work{context.get_executor()};
  keys::KeyManagerState keys{context.get_executor()};
  teams::TeamKeyManagerState teams;
  VaultManagerState state{context.get_executor()};
  ParkedCopies copies;
  desk::Commands commands;
};

}  // namespace vostel::vault
