/*
 * Checks that a change of account clears what belonged to the former one, and that closing calls
 * to servers can't hold anybody up. The holders write their name and the epoch into one shared
 * record, so its contents show who was cleared, in which order and how often.
 */
#include "account/account_switch.h"

#include <gtest/gtest.h>

#include "account/key_manager.h"
#include "rt/threads.h"

namespace vostel::account {
namespace {

using namespace std::chrono_literals;

struct Holder {
  std::vector<std::string>& record;
  std::string name;
  void clear(uint64_t epoch) { record.push_back(fmt::format("{} {}", name, epoch)); }
};
struct SlowHolder : Holder {
  Task<> clear(uint64_t epoch) {
    // The pause makes the order in the record meaningful: "first 1" can only come before "second
    // 1" if the switch waits for this holder before it clears the next.
    co_await rt::sleep_for(1ms);
    Holder::clear(epoch);
  }
};

account::Session session_of(std::string user_id) {
  return {std::move(user_id), crypto::Key32::random(), 1, std::nullopt};
}

TEST(AccountSwitch, NothingOfTheFormerAccountStays) {
  rt::run([]() -> Task<> {
    std::vector<std::string> record;
    SlowHolder first{record, "first"};
    Holder second{record, "second"};
    account::PendingExportKeyStore pending;
    AccountSwitch account_switch(pending);
    account_switch.add(first);
    account_switch.add(second);
    account::KeyManagerState state(co_await rt::asio::this_coro::executor);
    state.on_account_switch(std::bind_front(&AccountSwitch::run, &account_switch));

    // With no session open, there is nothing to clear, and no epoch is used up: the first real
    // session gets 1.
    co_await state.end_session();
    EXPECT_TRUE(record.empty());
    co_await state.begin_session(session_of("a"));
    EXPECT_EQ(record, (std::vector<std::string>{"first 1", "second 1"}));
    // Beginning again with the same user is not a switch, so the record keeps its two entries.
    co_await state.begin_session(session_of("a"));
    EXPECT_EQ(record.size(), 2u);

    for (auto flow : {"next", "old"}) pending.put(flow, SecureString("key"));
    // The named flow continues after the sign-out, so its pending key has to survive while the
    // other one is dropped.
    co_await state.end_session("next");
    EXPECT_EQ(record.back(), "second 2");
    EXPECT_TRUE(pending.take("next"));
    EXPECT_FALSE(pending.take("old"));
  }());
}

Task<Result<void>> never_answered() {
  co_await rt::sleep_for(1h);
  co_return Result<void>();
}
Task<Result<void>> refused() { co_return fail("refused"); }

TEST(AccountSwitch, SilentServersHoldNobodyUp) {
  rt::run([]() -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    std::vector<std::string> reasons;
    auto begun = std::chrono::steady_clock::now();
    // The refusal starts last but is reported first, so the calls don't wait for one another. The
    // callback refers to local variables, which the loop below keeps alive until all three have
    // reported.
    for (auto close : {never_answered, never_answered, refused})
      close_in_background(executor, close(), [&](auto& reason) { reasons.push_back(reason); });
    while (reasons.size() < 3) co_await rt::sleep_for(10ms);
    EXPECT_EQ(reasons, (std::vector<std::string>{"refused", "no answer in time", "no answer in time"}));
    EXPECT_LT(std::chrono::steady_clock::now() - begun, 9s);
  }());
}

}  // namespace
}  // namespace vostel::account
