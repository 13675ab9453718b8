/*
 * Sets up a signed-out account against a fake log, with its cache in a temporary folder and its
 * secrets in memory. The constructor stores the account's registry row, publishes Anna's first
 * list as revision 0 and registers the commands with the objects they share. A test then calls
 * sign_in to begin the session, and reaches the cache rows behind the commands through row and
 * put.
 */
#pragma once

#include "account/device_keys.h"
#include "account/key_manager.h"
#include "base/clock.h"
#include "base/encoding.h"
#include "people/transparency/commands.h"
#include "people/transparency/key_transparency.h"
#include "support/command_test.h"
#include "support/key_log.h"
#include "support/must.h"
#include "support/temp_folder.h"

namespace vostel::people {

using test::must;

/// The signed-in account u1, whose server has a log, and Anna, who has published her keys there.
class Account : public test::CommandTest {
 protected:
  Account() {
    record_account("cloud");
    log.publish("anna", anna.list(100));
    commands.share(cache);
    commands.share(transparency);
    // The scope is handed over as a function because the session begins in sign_in, after this
    // constructor has run.
    commands.share_current([this] { return keys.scope(); });
    add_transparency_commands(commands);
  }

  /// Runs a group of statements that must succeed.
  template <class Group>
  auto in_cache(Group group) {
    return must(run(cache.use(std::move(group))));
  }
  std::string row(std::string key) {
    return in_cache([key](Database& db) { return cache::read_cache_metadata(db, key); }).value_or("none");
  }
  void put(std::string key, std::string value) {
    in_cache([=](Database& db) { return cache::put_cache_metadata(db, key, value); });
  }

  /// Records another kind of server for the same account.
  void record_account(std::string mode) {
    account::AccountRegistryRow row{.userId = me.id,
                                    .authOrigin = origin,
                                    .serverMode = mode,
                                    .profile = account::AccountProfile{.email = "a@b.c"},
                                    .updatedAt = 1};
    if (mode == "standalone") row.selfHostedUrl = origin;
    in_cache([row](Database& db, const crypto::DeviceKeys& keys) {
      return account::write_account_registry(db, keys, row);
    });
  }

  // The session gets a clone of data_key, since the fixture keeps its own to seal further secrets
  // under the same key.
  void sign_in() {
    auto sealed = crypto::to_text(crypto::seal(me.signing.secret(), data_key, crypto::label::signing_key));
    keys.begin_session({me.id, data_key.clone(), 1, std::move(sealed)});
  }

  static constexpr uint64_t day = 86'400;
  const std::string origin = "https://api.example.org";
  // Members are initialised in this order and later ones are built from earlier ones: the cache
  // needs device_keys, which needs the keychain and the folder. Keep the order when adding one.
  test::TempFolder folder;
  platform::MemorySecretStore secrets;
  account::Keychain keychain{secrets, "vault"};
  account::CachedDeviceKeys device_keys{keychain, folder.path()};
  cache::Cache cache{folder.path(), account::device_of(device_keys, keychain)};
  account::KeyManagerState keys{context.get_executor()};
  crypto::Key32 data_key = crypto::Key32::random();
  test::KeyLog log{static_cast<uint64_t>(now_ms()) / 1000};
  test::Person me{"u1"}, anna{"anna"};
  KeyTransparency transparency{cache, keychain, {{origin, log.known()}}};
};

}  // namespace vostel::people
