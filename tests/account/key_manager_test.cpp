/*
 * Tests the key manager's state directly, without commands: the guards against requests for
 * another account, the scope that lives as long as a sign-in, authorizations that work once, and
 * export keys that wait for a flow. Beginning a session for another account, or ending one, closes
 * the current scope, while whoever still holds that scope keeps its states alive. Tests that build
 * a KeyManagerState run as coroutines, because it needs an executor.
 */
#include "account/key_manager.h"

#include <gtest/gtest.h>

#include "account/pending_export_keys.h"
#include "rt/threads.h"

namespace vostel::account {
namespace {

Session session_of(std::string user_id) { return {std::move(user_id), crypto::Key32::random(), 1, {}}; }

/// The errors of the strict guard and the tolerant one for a request of account "b".
std::vector<std::string> guards(const KeyManagerState& state) {
  // An empty text stands for a guard that let the request pass, so that both outcomes can be
  // compared as one pair.
  auto strict = state.require_user("b");
  auto tolerant = state.require_user_or_signed_out("b");
  return {strict ? "" : strict.error().text, tolerant ? "" : tolerant.error().text};
}

// The two guards differ only when nobody is signed in: the strict one refuses and the tolerant one
// passes. With user a signed in both refuse a request for b, and with b both let it pass.
TEST(KeyManagerState, RejectsRequestsForAnotherAccount) {
  rt::run([]() -> Task<> {
    using Texts = std::vector<std::string>;
    KeyManagerState state(co_await rt::asio::this_coro::executor);
    EXPECT_EQ(guards(state),
              (Texts{"Account mismatch: the request is for user b but no account is signed in", ""}));
    state.begin_session(session_of("a"));
    std::string other = "Account mismatch: the request is for user b but user a is signed in";
    EXPECT_EQ(guards(state), (Texts{other, other}));
    state.begin_session(session_of("b"));
    EXPECT_EQ(guards(state), (Texts{"", ""}));
  }());
}

/// A state that belongs to an account.
struct Held {
  // The record belongs to the test and has to outlive each object that writes to it, as the
  // destructor does.
  std::vector<std::string>& record;
  std::string name;
  Held(std::vector<std::string>& record, std::string name) : record(record), name(std::move(name)) {}
  // Closing and destruction are recorded apart, because a closed state lives on while someone
  // holds its scope.
  void close() { record.push_back(name + " closed"); }
  ~Held() { record.push_back(name + " gone"); }
};
struct First : Held {
  using Held::Held;
};
struct Second : Held {
  using Held::Held;
};

// Follows three scopes: that of nobody, that of account a, and the one after a has signed out. A
// scope closes its states in the order they were made and destroys them in reverse.
TEST(Scope, IsClosedAndReplacedWhenTheAccountChanges) {
  rt::run([]() -> Task<> {
    using Texts = std::vector<std::string>;
    auto executor = co_await rt::asio::this_coro::executor;
    // Declared before the state, so it is destroyed after it and the last destructors can still
    // write to it.
    Texts record;
    KeyManagerState state(executor);
    // Fills nobody's scope as well, as the closings at the first sign-in show.
    state.make_states_with([&](Scope& scope) {
      scope.make<First>(record, "first");
      scope.make<Second>(record, "second");
    });
    auto nobody = state.scope();
    // Ending a session when there is none changes no account, so the scope stays the same.
    state.end_session();
    EXPECT_EQ(state.scope(), nobody);

    state.begin_session(session_of("a"));
    // The exchange empties the record, so each check sees only what happened since the one before.
    // Nothing is gone yet, because the variable nobody still holds the old scope.
    EXPECT_EQ(std::exchange(record, {}), (Texts{"first closed", "second closed"}));
    nobody.reset();
    EXPECT_EQ(std::exchange(record, {}), (Texts{"second gone", "first gone"}));

    auto begun = state.scope();
    // Signing in to the same account again keeps its scope and the states in it.
    state.begin_session(session_of("a"));
    EXPECT_EQ(state.scope(), begun);
    EXPECT_EQ(*begun->user_id(), "a");

    // A call that waits for the key manager must not get another account's keys, and a task keeps its states.
    auto lock = std::make_unique<rt::Mutex::Lock>(co_await state.lock());
    // Written by the task below, so it must live until state.end() has waited for that task.
    std::string refused;
    // Scope and text are parameters, not captures: the lambda is a temporary, and its captures
    // would be gone when the coroutine resumes.
    begun->spawn([](Scope& scope, std::string& refused) -> Task<> {
      auto held = co_await scope.hold();
      refused = held ? "" : held.error().text;
    }(*begun, refused));
    // Lets the task run up to hold(), where it waits for the lock taken above. The session then
    // ends while it waits.
    co_await rt::sleep_for({});
    state.end_session("next");
    EXPECT_EQ(begun->user_id(), nullptr);
    begun.reset();
    lock.reset();
    // Closed but not gone, although the test has let go of the scope: the waiting task still owns
    // it.
    EXPECT_EQ(std::exchange(record, {}), (Texts{"first closed", "second closed"}));
    // Waits for the task, which now gets its refusal and releases the scope.
    co_await state.end();
    EXPECT_EQ(refused,
              "The signed-in account changed while this operation was running; its result was discarded");
    EXPECT_EQ(record, (Texts{"second gone", "first gone"}));
  }());
}

// Signing in can mean ending one session while the key for the next is already waiting, so the
// flow named to end_session keeps its key. The others are dropped.
TEST(KeyManagerState, KeepsOnlyTheExportKeyOfThePendingSignIn) {
  rt::run([]() -> Task<> {
    KeyManagerState state(co_await rt::asio::this_coro::executor);
    state.begin_session(session_of("a"));
    auto& pending = state.pending_export_keys();
    for (auto flow : {"next", "old"}) pending.put(flow, SecureString("key"));
    state.end_session("next");
    EXPECT_TRUE(pending.take("next"));
    EXPECT_FALSE(pending.take("old"));
  }());
}

TEST(KeyManagerState, AcceptsAnAuthorizationOnceAndOnlyFromItsFlow) {
  rt::run([]() -> Task<> {
    KeyManagerState state(co_await rt::asio::this_coro::executor);
    auto authorize = [&] { state.record_upgrade_authorization("flow", "key"); };
    authorize();
    EXPECT_TRUE(state.take_upgrade_authorization("flow", "key"));
    EXPECT_FALSE(state.take_upgrade_authorization("flow", "key"));
    // A wrong flow or a wrong key uses the authorization up, so the right pair fails afterwards
    // too.
    for (auto [flow, key] : {std::pair("other", "key"), {"flow", "another"}}) {
      authorize();
      EXPECT_FALSE(state.take_upgrade_authorization(flow, key));
      EXPECT_FALSE(state.take_upgrade_authorization("flow", "key")) << "a wrong attempt left it there";
    }

    authorize();
    // Neither call concerns this flow, so its authorization survives both. Each of the two blocks
    // below drops it in one of these ways.
    state.drop_grants_of("other");
    state.drop_grants_except("flow");
    EXPECT_TRUE(state.take_upgrade_authorization("flow", "key"));
    authorize();
    state.drop_grants_of("flow");
    EXPECT_FALSE(state.take_upgrade_authorization("flow", "key"));
    authorize();
    state.drop_grants_except("other");
    EXPECT_FALSE(state.take_upgrade_authorization("flow", "key"));
  }());
}

TEST(OneUse, CanBeTakenOnlyOnceAndBeforeItsDeadline) {
  // With zero seconds the deadline has been reached by the time of the take, so the value is
  // withheld even at the first attempt.
  OneUse<int> late(1, std::chrono::seconds(0)), good(1, std::chrono::seconds(60));
  EXPECT_EQ(late.take(), std::nullopt);
  EXPECT_EQ(good.take(), 1);
  EXPECT_EQ(good.take(), std::nullopt);
}

// A taken key is out of the store until its lease is put back. A lease that is merely dropped
// takes the key with it.
TEST(PendingExportKeys, CannotBeTakenAgainWhileInUse) {
  PendingExportKeyStore store;
  store.put("flow", SecureString("old"));
  // A second key for the same flow replaces the first.
  store.put("flow", SecureString("new"));
  {
    auto lease = store.take("flow");
    EXPECT_EQ(lease->text().view(), "new");
    EXPECT_EQ(store.take("flow").error().text, "Pending exportKey not found for flow flow");
    std::move(*lease).put_back();
  }
  EXPECT_TRUE(store.take("flow"));
  EXPECT_FALSE(store.take("flow")) << "a dropped lease came back";
}

TEST(PendingExportKeys, AreClearedTogetherWithRecoveredKeys) {
  PendingExportKeyStore store;
  auto fill = [&] {
    for (auto flow : {"a", "b"}) {
      store.put(flow, SecureString("key"));
      store.put_recovered(flow, crypto::Key32::random());
    }
  };
  // Adds a flow's letter once for each kind of key found, so "bb" means that b had both its export
  // key and its recovered key. Taking them also empties the store for the next fill.
  auto left = [&] {
    std::string flows;
    for (auto flow : {"a", "b"}) {
      if (store.take(flow)) flows += flow;
      if (store.take_recovered(flow)) flows += flow;
    }
    return flows;
  };
  fill();
  store.clear("a");
  EXPECT_EQ(left(), "bb");
  fill();
  store.clear_all_except("a");
  EXPECT_EQ(left(), "aa");
  fill();
  // With no flow to spare, everything is cleared.
  store.clear_all_except(std::nullopt);
  EXPECT_EQ(left(), "");
}

}  // namespace
}  // namespace vostel::account
