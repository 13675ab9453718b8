#include "account/key_manager.h"

#include <gtest/gtest.h>

#include "account/pending_export_keys.h"
#include "rt/threads.h"

namespace vostel::account {
namespace {

Session session_of(std::string user_id) { return {std::move(user_id), crypto::Key32::random(), 1, {}}; }

/// What the strict guard and the tolerant one say to a request of account "b".
std::vector<std::string> guards(const KeyManagerState& state) {
  auto strict = state.require_user("b");
  auto tolerant = state.require_user_or_signed_out("b");
  return {strict ? "" : strict.error().text, tolerant ? "" : tolerant.error().text};
}

TEST(KeyManagerState, GuardsNameBothAccounts) {
  rt::run([]() -> Task<> {
    using Texts = std::vector<std::string>;
    KeyManagerState state(co_await rt::asio::this_coro::executor);
    EXPECT_EQ(guards(state),
              (Texts{"Account mismatch: the request is for user b but no account is signed in", ""}));
    co_await state.begin_session(session_of("a"));
    std::string other = "Account mismatch: the request is for user b but user a is signed in";
    EXPECT_EQ(guards(state), (Texts{other, other}));
    co_await state.begin_session(session_of("b"));
    EXPECT_EQ(guards(state), (Texts{"", ""}));
  }());
}

TEST(KeyManagerState, SwitchesAccountsOncePerChange) {
  rt::run([]() -> Task<> {
    KeyManagerState state(co_await rt::asio::this_coro::executor);
    std::vector<std::string> switches;
    state.on_account_switch([&](uint64_t epoch, std::optional<std::string> keep) -> Task<> {
      EXPECT_FALSE(state.session()) << "the former account is still there";
      switches.push_back(std::to_string(epoch) + keep.value_or("-"));
      co_return;
    });
    co_await state.end_session("kept");  // nobody is signed in
    co_await state.begin_session(session_of("a"));
    auto begun = state.epoch();
    co_await state.begin_session(session_of("a"));
    EXPECT_TRUE(state.require_epoch(begun));
    co_await state.end_session("kept");
    co_await state.begin_session(session_of("a"));
    EXPECT_EQ(switches, (std::vector<std::string>{"1-", "2kept", "3-"}));
    EXPECT_EQ(state.require_epoch(begun).error().text,
              "The signed-in account changed while this operation was running; its result was discarded");
  }());
}

TEST(KeyManagerState, GrantsServeOneAttemptOfTheirFlow) {
  rt::run([]() -> Task<> {
    KeyManagerState state(co_await rt::asio::this_coro::executor);
    auto authorize = [&] { state.record_upgrade_authorization("flow", "key"); };
    authorize();
    EXPECT_TRUE(state.take_upgrade_authorization("flow", "key"));
    EXPECT_FALSE(state.take_upgrade_authorization("flow", "key"));
    for (auto [flow, key] : {std::pair("other", "key"), {"flow", "another"}}) {
      authorize();
      EXPECT_FALSE(state.take_upgrade_authorization(flow, key));
      EXPECT_FALSE(state.take_upgrade_authorization("flow", "key")) << "a wrong attempt left it there";
    }

    authorize();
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

TEST(OneUse, IsOverAtItsDeadline) {
  OneUse<int> late(1, std::chrono::seconds(0)), good(1, std::chrono::seconds(60));
  EXPECT_EQ(late.take(), std::nullopt);
  EXPECT_EQ(good.take(), 1);
  EXPECT_EQ(good.take(), std::nullopt);
}

TEST(PendingExportKeys, LeaveTheStoreWhileInUse) {
  PendingExportKeyStore store;
  store.put("flow", SecureString("old"));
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

TEST(PendingExportKeys, ClearBothKindsOfKeys) {
  PendingExportKeyStore store;
  auto fill = [&] {
    for (auto flow : {"a", "b"}) {
      store.put(flow, SecureString("key"));
      store.put_recovered(flow, crypto::Key32::random());
    }
  };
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
  store.clear_all_except(std::nullopt);
  EXPECT_EQ(left(), "");
}

}  // namespace
}  // namespace vostel::account
