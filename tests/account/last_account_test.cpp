/*
 * Restores remembered sessions and checks that one opens only while it still fits what the user
 * has done since. The wish to sign in is taken before the restore begins and handed to it, so that
 * a sign-in or sign-out in between can be recognized. The accounts must be in the registry first,
 * as a restore for an unknown one fails.
 */
#include "account/last_account.h"

#include <gtest/gtest.h>

#include "account/device_keys.h"
#include "account/store/device_state.h"
#include "account/store/registry.h"
#include "rt/threads.h"
#include "support/temp_folder.h"

namespace vostel::account {
namespace {

Session restored_session(std::string user_id) {
  return {std::move(user_id), crypto::Key32::random(), 1, std::nullopt};
}

// The restore has three outcomes: an error, a success holding true when the account was opened,
// and a success holding false when another account was opened meanwhile.
TEST(RestoredSession, OpensOnlyWhatTheUserStillWants) {
  rt::run([]() -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    test::TempFolder folder;
    // Never destroyed, as the last account is still being noted there when the test ends.
    static auto& secrets = *new platform::MemorySecretStore;
    static auto& keychain = *new Keychain(secrets, "vault");
    CachedDeviceKeys device_keys(keychain, folder.path());
    cache::Cache cache(folder.path(), device_of(device_keys, keychain));
    KeyManagerState state(executor);
    auto restore = [&](std::string user_id, SignInWish wish) {
      return sign_in_restored(state, cache, keychain, restored_session(std::move(user_id)), wish);
    };
    // The statement is captured by copy, so the lambda does not depend on the caller's string.
    auto rule = [&](std::string sql) {
      return cache.use([sql](cache::Database& db) -> cache::CacheResult<void> {
        TRY(db.run("test", sql));
        return {};
      });
    };

    for (std::string known : {"a", "b"})
      EXPECT_TRUE(co_await cache.use([known](cache::Database& db, const crypto::DeviceKeys& keys) {
        return write_account_registry(db, keys, {known, "https://x", "cloud", {}, AccountProfile{known}, 1});
      }));
    // Only a and b were registered above, so this account counts as removed from the device.
    EXPECT_FALSE(co_await restore("removed", state.wish_to_sign_in()));

    EXPECT_TRUE(
        co_await rule("CREATE TRIGGER full BEFORE INSERT ON device_state "
                      "BEGIN SELECT RAISE(ABORT, 'disk full'); END"));
    // The trigger makes each insert into device_state fail, yet the account opens: noting it there
    // is not a condition for signing in.
    EXPECT_TRUE((co_await restore("a", state.wish_to_sign_in())).value());
    EXPECT_TRUE(co_await rule("DROP TRIGGER full"));
    state.end_session();

    // Another account is opened during the restore: that one stays.
    auto begun = state.wish_to_sign_in();
    state.begin_session(restored_session("b"));
    EXPECT_FALSE((co_await restore("a", begun)).value());
    EXPECT_EQ(state.session()->user_id, "b");
    // A fresh wish does replace the open account b. What held the restore back before was the age
    // of the wish, not the open session.
    EXPECT_TRUE((co_await restore("a", state.wish_to_sign_in())).value());
    EXPECT_EQ(state.session()->user_id, "a");

    // The user signs out during the restore: the vault must not open.
    begun = state.wish_to_sign_in();
    state.end_session();
    // An error this time, not a success holding false as when another account was opened.
    EXPECT_FALSE(co_await restore("a", begun));
    EXPECT_EQ(state.session(), nullptr);
  }());
}

}  // namespace
}  // namespace vostel::account
