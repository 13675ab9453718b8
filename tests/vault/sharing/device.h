/*
 * Sets up the account scope, cache, session and commands of one user inside a test process, so
 * that several users can exchange entries. The commands get the shared person check and cache, and
 * ask for the current scope through a function. Tests run `commands` or reach into a state with
 * `get`.
 */
#pragma once

#include "people/teams/person_check.h"
#include "people/teams/team.h"
#include "people/teams/team_chains.h"
#include "support/command_test.h"
#include "support/temp_folder.h"
#include "vault/host_manager.h"
#include "vault/sharing/commands.h"
#include "vault/vault_manager.h"

namespace vostel::vault {

/// A person's computer, signed in to their account, with the parts that sharing needs.
class Device {
 public:
  Device(const rt::Executor& back_end, const people::Person& person, people::PersonCheck& people)
      : cache_(folder_.path(), {.keys = keys_of_device,
                                .prepare_new = [](auto&, auto&) -> cache::CacheResult<void> { return {}; }}),
        keys(back_end) {
    // The makers are registered before the session begins, so that its scope has these states. The
    // functions capture `this`, so a device must stay where it was built.
    keys.make_states_with([this](account::Scope& scope) {
      scope.make<people::TeamKeyManagerState>();
      scope.make<people::TeamChains>(cache_);
      scope.make<VaultManagerState>(scope, kdf_budget_);
      scope.make<HostManagerState>(scope);
    });
    commands.share(people);
    commands.share(cache_);
    commands.share_current([this] { return keys.scope(); });
    add_sharing_commands(commands);
    keys.begin_session({person.id, person.data_key.clone(), 1,
                        sealed(person.signing.secret(), person, "ed25519_signing_key")});
  }

  /// A private key as the account keeps it.
  static crypto::SealedText sealed(const crypto::Key32& key, const people::Person& person,
                                   std::string_view purpose) {
    return crypto::to_text(crypto::seal(key, person.data_key, purpose));
  }
  template <class State>
  State& get() {
    return keys.scope()->get<State>();
  }

 private:
  static Task<cache::CacheResult<cache::DeviceKeys>> keys_of_device() {
    co_return std::make_shared<crypto::DeviceKeys>(crypto::derive_device_keys(people::counting_key()));
  }
  // The order counts: the cache is opened in this folder, and the states in `keys` are made with
  // the cache and the budget. Destruction runs the other way round.
  test::TempFolder folder_;
  cache::Cache cache_;
  KdfBudget kdf_budget_;

 public:
  account::KeyManagerState keys;
  bridge::Commands commands;
};

}  // namespace vostel::vault
