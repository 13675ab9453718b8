// needs: vault
//
// How long it takes to decrypt a whole vault after an unlock, and how much memory each open entry uses.

#include <malloc.h>
#include <spdlog/spdlog.h>

#include "crypto/entry_binding.h"
#include "peer.h"
#include "rt/threads.h"
#include "support/must.h"
#include "vault/commands.h"
#include "vault/entry_cipher.h"
#include "vault/fingerprint_manager.h"
#include "vault/host_manager.h"
#include "vault/vault_manager.h"
#include "wire/keys/key_file.h"

namespace vostel::bench {
namespace {

using test::must;

/// The states of a signed-in account, and their commands.
struct Account {
  // Must stay before `keys`, whose initializer uses this member: members are initialized in the
  // order of their declaration.
  rt::Executor executor;
  account::KeyManagerState keys{executor};
  vault::KdfBudget kdf_budget;
  bridge::Commands commands;

  explicit Account(rt::Executor executor) : executor(std::move(executor)) {
    // The function keeps `this` and refers to the budget in this object, so an Account has to stay
    // where it was built.
    keys.make_states_with([this](account::Scope& scope) {
      scope.make<people::TeamKeyManagerState>();
      scope.make<vault::VaultManagerState>(scope, kdf_budget);
      scope.make<vault::HostManagerState>(scope);
      scope.make<vault::FingerprintManagerState>(scope);
    });
    commands.share(keys);
    // Shares a function instead of a scope, so the current scope is looked up when it's needed. At
    // this point the session hasn't begun.
    commands.share_current([this] { return keys.scope(); });
    vault::add_commands(commands);
    // The user id must be the same as in seal, which binds the entries to "u1" and puts them in
    // that workspace.
    keys.begin_session({"u1", crypto::Key32::random(), 1, {}});
  }
  template <class State>
  State& get() {
    // Works only for the states that the constructor makes in the scope.
    return keys.scope()->get<State>();
  }

  // Encrypts a payload and returns the entry as JSON, the form in which the load commands receive
  // it. The binding covers the account, id and type, so an entry has to be opened with the same
  // three.
  json::value seal(std::string id, const json::value& payload, std::string_view type) {
    vault::EncryptedEntry entry;
    entry.id = id;
    entry.payloadAad = must(crypto::personal_binding("u1", id, type));
    entry.personalWorkspaceId = "u1";
    return record::to_json(must(vault::EntryCipher(keys, get<people::TeamKeyManagerState>())
                                    .seal(std::move(entry), as_bytes(json::serialize(payload)))));
  }
};

/// Prints how long it takes to open `count` entries, and how much memory they use.
Task<> measure_opening(std::string name, size_t count, std::function<Task<>()> open) {
  // Gives free memory back to the system, so that each measurement starts from a similar heap. The
  // counter compared here is of bytes in use, so what opening allocates and frees again doesn't
  // count. `name` and `open` are taken by value, because the coroutine keeps them while it's
  // suspended.
  malloc_trim(0);
  auto before = mallinfo2().uordblks;
  auto begun = std::chrono::steady_clock::now();
  co_await open();
  auto time = std::chrono::duration<double>(std::chrono::steady_clock::now() - begun).count();
  fmt::print("{} vostel {:.3f} s\n", name, time);
  // Divides whole numbers, so fractions of a byte are dropped, and `count` must not be 0.
  fmt::print("{}-memory vostel {} bytes/entry\n", name, (mallinfo2().uordblks - before) / count);
}

// Makes a new key pair for each entry, so no two entries hold the same key.
json::value key_payload(int number) {
  auto pair = must(wire::generate_keypair("ed25519", "", ""));
  return {{"type", "ssh-key"},
          {"label", fmt::format("key {}", number)},
          {"keyType", "ed25519"},
          {"publicKey", pair.public_key.line()},
          {"fingerprint", pair.public_key.fingerprint()},
          {"privateKey", pair.private_key.view()},
          {"createdAt", number}};
}

/// Waits until every key is ready to sign, not only until the page has its answer.
Task<> open_keys(Account& account, json::object arguments) {
  // The command can answer and still report a failure in its JSON text, so both are checked.
  // Otherwise entries that failed to open would make the result look faster.
  auto answer = co_await account.commands.call({"main"}, "vm_load_key_entries", arguments);
  if (!answer || answer->contains("\"success\":false")) throw std::runtime_error("not all keys opened");
  // Waiting for one key after the other is enough, since the time that counts is that of the last
  // one to be ready.
  for (auto& entry : arguments.at("encryptedEntries").as_array())
    co_await account.get<vault::VaultManagerState>().parsing_ended(std::string(entry.at("id").as_string()));
}

json::value host_payload(int number) {
  return {{"name", fmt::format("web server {}", number)},
          {"host", fmt::format("web-{}.example.com", number)},
          {"port", 22},
          {"username", "deploy"},
          {"authType", "password"},
          {"password", fmt::format("correct horse {}", number)},
          {"tags", {"web", "production"}},
          {"notes", "Behind the load balancer"},
          {"os", {{"id", "debian"}, {"version", "12"}, {"prettyName", "Debian GNU/Linux 12 (bookworm)"}}},
          {"serverFingerprint", "SHA256:uNiVztksCsDhcc0u9e8BgrJXVGDVkYkdVXTVEBZkBgo"},
          {"createdAt", number}};
}

/// One call per host, like pages.
Task<> open_hosts(Account& account, const std::vector<json::object>& calls) {
  // Awaits each answer before the next call, so the times of the calls add up. The first failure
  // ends the benchmark. `calls` and `account` are references, which stay valid because measure
  // awaits this task while it holds both.
  for (auto& arguments : calls)
    if (auto answer = co_await account.commands.call({"main"}, "host_load", arguments); !answer)
      throw std::runtime_error(answer.error().text);
}

Task<> measure() {
  // Uses the executor that runs this coroutine, so the account's states share it with the
  // benchmark.
  Account account(co_await rt::asio::this_coro::executor);

  // The sealed hosts are made before the measurement and kept until after it, so they're in both
  // memory readings and cancel out. The same goes for the keys below.
  std::vector<json::object> hosts;
  for (int i = 0; i < 10'000; ++i)
    hosts.push_back({{"encryptedHost", account.seal(fmt::format("host-{}", i), host_payload(i), "unknown")}});
  co_await measure_opening("open-10000-hosts", hosts.size(), [&] { return open_hosts(account, hosts); });

  json::array keys;
  for (int i = 0; i < 1000; ++i)
    keys.push_back(account.seal(fmt::format("key-{}", i), key_payload(i), "ssh-key"));
  json::object arguments{{"encryptedEntries", std::move(keys)}};
  // The hosts are still open here, but they count in both readings too. The 1000 must match the
  // loop above, as the memory is divided by it.
  co_await measure_opening("open-1000-keys", 1000, [&] { return open_keys(account, arguments); });
}

}  // namespace
}  // namespace vostel::bench

int main() {
  // Keeps info messages out of the results, as spdlog's default logger also writes to stdout.
  spdlog::set_level(spdlog::level::warn);
  vostel::rt::run(vostel::bench::measure());
}
