/*
 * Tests the questions that agents put to the user: approvals, parked requests whose results are
 * fetched later, and requests that the window answers. Most tests start requests as coroutines on
 * one executor, poll until these are open, then answer or withdraw them and look at how they
 * ended. The coroutines write to local variables of the test, so a test has to wait for them to
 * end before it returns.
 */
#include <gmock/gmock.h>

#include "agents/access/approvals.h"
#include "agents/access/parked_requests.h"
#include "agents/access/window_bridge.h"
#include "base/clock.h"
#include "rt/race.h"
#include "rt/threads.h"
#include "support/must.h"

namespace vostel::agents {
namespace {

using namespace std::chrono_literals;
using test::must;
using testing::ElementsAre;
using testing::HasSubstr;
using Kind = Outcome::Kind;

class QuestionsTest : public testing::Test {
 public:
  /// The events so far, as "name id".
  std::vector<std::string> heard;
  // Some events carry their id as "id", others as "requestId". A payload with neither would crash
  // here.
  bridge::Events events{[this](bridge::Event event) {
    auto payload = json::parse(std::get<std::string>(event.payload)).as_object();
    auto* id = payload.if_contains("id");
    if (!id) id = payload.if_contains("requestId");
    last_id = id->as_string();
    heard.push_back(event.name);
  }};
  // The id from the latest event of any kind. A test that needs it later must copy it before the
  // next event arrives.
  std::string last_id;

  static Approval about(std::string agent, ApprovalKind kind = ApprovalKind::command) {
    Approval approval;
    approval.agentId = std::move(agent);
    approval.kind = kind;
    return approval;
  }
};

bool always() { return true; }

/// Sends a request and stores how it ended.
Task<> ask(Approvals& approvals, Approval approval, std::optional<Kind>& ended,
           std::function<bool()> grantable = always) {
  // A request that is refused at once has no outcome and leaves "ended" empty, so waiting for it
  // with until() would hang.
  auto outcome = co_await approvals.ask(std::move(approval), std::move(grantable));
  if (outcome) ended = outcome->kind;
}

// Polls each millisecond without a time limit: a condition that doesn't come true hangs the test.
// The function is taken by value, so the coroutine keeps its own copy of a temporary lambda.
Task<> until(std::function<bool()> is_true) {
  while (!is_true()) co_await rt::sleep_for(1ms);
}

TEST_F(QuestionsTest, KeepsSeveralRequestsPendingAtOnce) {
  // The fixture is a parameter and not a capture, because a coroutine's frame keeps its parameters
  // but not the lambda's captures.
  rt::run([](QuestionsTest& test) -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    std::vector<std::string> settled;
    Approvals approvals(executor, test.events, {{}, [&](auto& id) { settled.push_back(id); }}, {});
    std::optional<Kind> first, second, sudo;
    rt::spawn(executor, ask(approvals, about("a"), first));
    // Waiting here fixes the order of the requests and makes sure that last_id belongs to this one
    // before it is copied.
    co_await until([&] { return approvals.open().size() == 1; });
    auto first_id = test.last_id;
    rt::spawn(executor, ask(approvals, about("b"), second));
    co_await until([&] { return approvals.open().size() == 2; });
    rt::spawn(executor, ask(approvals, about("b", ApprovalKind::sudoPassword), sudo));
    co_await until([&] { return approvals.open().size() == 3; });
    auto sudo_id = test.last_id;
    EXPECT_EQ(approvals.open().front().id, first_id);

    // The next four answers are refused and must leave their requests open, since both are
    // answered properly further down.
    EXPECT_EQ(approvals.answer(sudo_id, ApprovalAnswer::once).error().text,
              "This request asks for the password.");
    EXPECT_EQ(approvals.answer_password(sudo_id, {}).error().text, "Enter the password first.");
    EXPECT_THAT(approvals.answer_password(sudo_id, SecureString("a\nb")).error().text,
                HasSubstr("line break"));
    EXPECT_EQ(approvals.answer_password(first_id, SecureString("x")).error().text,
              "This request does not ask for a password.");
    must(approvals.answer_password(sudo_id, SecureString("secret")));
    must(approvals.answer(first_id, ApprovalAnswer::always));
    // The request closes as soon as it is answered, even before the coroutine that asked has gone
    // on.
    EXPECT_EQ(approvals.answer(first_id, ApprovalAnswer::once).error().text,
              "This request is no longer open.");
    // Matches both requests of "b", but the sudo request has its answer already. It therefore ends
    // as password, and just the second one as withdrawn.
    approvals.withdraw([](auto& approval) { return approval.agentId == "b"; });
    co_await until([&] { return first && second && sudo; });
    EXPECT_EQ(first, Kind::always);
    EXPECT_EQ(second, Kind::withdrawn);
    EXPECT_EQ(sudo, Kind::password);
    EXPECT_EQ(settled.size(), 3);
    EXPECT_EQ(std::ranges::count(test.heard, "agents://approval-resolved"), 3);

    // Nobody answers this one, so the limit of one millisecond ends it.
    Approvals impatient(executor, test.events, {}, {.limit = 1ms});
    EXPECT_EQ(must(co_await impatient.ask(about("a"), always)).kind, Kind::timed_out);
  }(*this));
}

TEST_F(QuestionsTest, WithdrawsRequestsThatCanNoLongerBeGranted) {
  rt::run([](QuestionsTest& test) -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    Approvals approvals(executor, test.events, {}, {});
    bool shared = true;
    std::optional<Kind> first, second;
    rt::spawn(executor, ask(approvals, about("a"), first, [&] { return shared; }));
    rt::spawn(executor, ask(approvals, about("a"), second));
    co_await until([&] { return approvals.open().size() == 2; });
    // Both requests can still be granted, so this call must change nothing. After "shared" turns
    // false, the same call asks again and withdraws the first. The second uses the default
    // always() and stays.
    approvals.withdraw_ungrantable();
    EXPECT_EQ(approvals.open().size(), 2);
    shared = false;
    approvals.withdraw_ungrantable();
    EXPECT_EQ(approvals.open().size(), 1);
    co_await until([&] { return first.has_value(); });
    EXPECT_EQ(first, Kind::withdrawn);
    // Ends the remaining request, so that its coroutine doesn't outlive the variable it writes to.
    approvals.withdraw([](auto&) { return true; });
    co_await until([&] { return second.has_value(); });
  }(*this));
}

TEST_F(QuestionsTest, PausesAnAgentThatTheUserDeniesRepeatedly) {
  rt::run([](QuestionsTest& test) -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    Approvals approvals(executor, test.events, {}, {.first_pause = 60ms, .longest_pause = 100ms});
    std::vector<std::optional<Kind>> ended(5);
    // Each coroutine holds a reference to an element, so the vector must keep its size from here
    // on.
    for (auto& kind : ended) rt::spawn(executor, ask(approvals, about("a"), kind));
    co_await until([&] { return approvals.open().size() == ended.size(); });
    // Answers the oldest open request and returns how many are open after that.
    auto answer_next = [&](ApprovalAnswer answer) {
      must(approvals.answer(approvals.open().front().id, answer));
      return approvals.open().size();
    };
    std::optional<Kind> of_other;
    EXPECT_EQ(answer_next(ApprovalAnswer::deny), 4);
    auto denied_at = now_ms();
    // The second denial in a row starts the pause. Three requests of "a" are still unanswered, but
    // a paused agent's requests aren't listed as open, hence 0 and not 3.
    EXPECT_EQ(answer_next(ApprovalAnswer::deny), 0);
    EXPECT_TRUE(approvals.is_paused("a"));
    rt::spawn(executor, ask(approvals, about("b"), of_other));  // isn't affected
    co_await until([&] { return approvals.open().size() == 1; });
    EXPECT_EQ(answer_next(ApprovalAnswer::once), 0);
    co_await until([&] { return approvals.open().size() == 3; });
    // The time was taken before the denial, so the measured span includes the whole pause of 60
    // ms, less one millisecond of tolerance.
    EXPECT_GE(now_ms() - denied_at, 59);
    EXPECT_FALSE(approvals.is_paused("a"));

    denied_at = now_ms();
    // After a pause, a single denial is enough for the next one. This pause is longer than the
    // first and reaches the configured maximum of 100 ms.
    EXPECT_EQ(answer_next(ApprovalAnswer::deny), 0);
    co_await until([&] { return approvals.open().size() == 2; });
    EXPECT_GE(now_ms() - denied_at, 99);
    EXPECT_EQ(answer_next(ApprovalAnswer::once), 1);
    // This was the last of the five requests: four were denied and one allowed. So 0 means here
    // that none is left.
    EXPECT_EQ(answer_next(ApprovalAnswer::deny), 0);
    std::optional<Kind> last;
    rt::spawn(executor, ask(approvals, about("a"), last));
    co_await until([&] { return approvals.open().size() == 1; });
    answer_next(ApprovalAnswer::deny);
    co_await until([&] { return last && ended.back(); });
  }(*this));
}

TEST_F(QuestionsTest, SendsOnlyTheFirstRequestWhole) {
  rt::run([](QuestionsTest& test) -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    Approvals approvals(executor, test.events, {}, {});
    auto request = about("a", ApprovalKind::writeFile);
    request.detail = std::string(60'000, 'x');
    request.preview = request.detail;
    std::vector<std::optional<Kind>> ended(3);
    for (auto& kind : ended) rt::spawn(executor, ask(approvals, request, kind));
    co_await until([&] { return approvals.open().size() == ended.size(); });
    auto open = approvals.open();
    EXPECT_EQ(open[0].detail, request.detail);
    EXPECT_EQ(open[0].preview, request.preview);
    // One request has 120,000 characters in detail and preview, and three would have 360,000. The
    // limit leaves room for the first one and less than 10,000 for the rest of the list.
    EXPECT_LT(json::serialize(record::to_json(open)).size(), 130'000);
    must(approvals.answer(open[0].id, ApprovalAnswer::once));
    // The next request moves to the front and is now sent whole, so its text was shortened in the
    // list and not in what is stored.
    EXPECT_EQ(approvals.open()[0].detail, request.detail);
    approvals.withdraw([](auto&) { return true; });
    co_await until([&] { return std::ranges::all_of(ended, [](auto& kind) { return kind.has_value(); }); });
  }(*this));
}

TEST_F(QuestionsTest, LimitsPendingRequestsPerAgent) {
  rt::run([](QuestionsTest& test) -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    Approvals approvals(executor, test.events, {}, {});
    std::vector<std::optional<Kind>> ended(Approvals::most_of_one_agent);
    for (auto& kind : ended) rt::spawn(executor, ask(approvals, about("a"), kind));
    co_await until([&] { return approvals.open().size() == ended.size(); });
    // One more than the limit is refused at once and not queued. The limit counts per agent, so
    // "b" can still ask below.
    EXPECT_FALSE(co_await approvals.ask(about("a"), always));
    // This request is accepted, and withdrawn when the wait ends.
    EXPECT_FALSE(co_await rt::within(1ms, approvals.ask(about("b"), always)));
    EXPECT_EQ(approvals.open().size(), ended.size());
    approvals.withdraw([](auto&) { return true; });
    co_await until([&] { return std::ranges::all_of(ended, [](auto& kind) { return kind.has_value(); }); });
  }(*this));
}

TEST(ParkedRequests, KeepTheirResultUntilItWasSent) {
  rt::run([]() -> Task<> {
    bool paused = false;
    // wait() gives up after 10 ms and reports the stage instead, so that the agent can call again.
    // The function tells whether the agent is paused, which changes the text while the request
    // waits for approval.
    ParkedRequests requests(co_await rt::asio::this_coro::executor, 10ms, [&](auto&) { return paused; });
    auto handle = std::make_optional(must(requests.park("a", ParkedRequests::Stage::waiting_for_approval)));
    auto id = handle->id();
    EXPECT_EQ(
        (co_await requests.wait("a", id)).text,
        "status: waiting_for_approval\nrequest_id: " + id +
            "\nThe user is asked in vostel. Call await_request with this request_id to get the result.");
    paused = true;
    EXPECT_THAT((co_await requests.wait("a", id)).text, HasSubstr("\nThe user denied your last requests"));
    handle->running();
    EXPECT_THAT((co_await requests.wait("a", id)).text, HasSubstr("status: running\n"));
    handle->finish({"done"});
    // Another agent doesn't get the result, even though it knows the id and the result is ready.
    EXPECT_TRUE((co_await requests.wait("b", id)).is_error);
    // This reply is dropped without sent(), as if it had been lost on the way. The result must
    // therefore be there for the next call, and is removed once sent() confirms it.
    EXPECT_EQ((co_await requests.wait("a", id)).text, "done");
    auto result = co_await requests.wait("a", id);
    EXPECT_EQ(result.text, "done");
    result.sent();
    EXPECT_THAT((co_await requests.wait("a", id)).text, HasSubstr("No such request"));

    handle.emplace(must(requests.park("a", ParkedRequests::Stage::running)));
    id = handle->id();
    // Destroying the handle without finish() ends the request too, so an agent isn't left waiting
    // for work that has stopped.
    handle.reset();
    EXPECT_THAT((co_await requests.wait("a", id)).text, HasSubstr("ended without a result"));

    // The handles are kept because a request ends with its handle, and ended ones wouldn't fill
    // the limit. The ended request from above takes no place, as each park() in the loop succeeds.
    std::vector<ParkedRequests::Handle> many;
    for (size_t i = 0; i < ParkedRequests::most_of_one_agent; ++i)
      many.push_back(must(requests.park("a", ParkedRequests::Stage::running)));
    EXPECT_FALSE(requests.park("a", ParkedRequests::Stage::running));
    EXPECT_TRUE(requests.park("b", ParkedRequests::Stage::running));
  }());
}

TEST_F(QuestionsTest, AcceptsOnlyOneResponseFromTheWindow) {
  rt::run([](QuestionsTest& test) -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    WindowBridge bridge(executor, test.events);
    const bridge::EventOf<WindowRequest> request("agents://some-request");
    // Starts the answer first, delayed by a millisecond, since the bridge has to send its event
    // before last_id holds the id to answer. The second answer to the same id must be refused.
    auto ask = [&](Result<json::value> answer) -> Task<std::string> {
      auto reply = [](QuestionsTest& test, WindowBridge& bridge, Result<json::value> answer) -> Task<> {
        co_await rt::sleep_for(1ms);
        EXPECT_TRUE(bridge.answer(test.last_id, answer));
        EXPECT_FALSE(bridge.answer(test.last_id, answer));
      };
      rt::spawn(executor, reply(test, bridge, std::move(answer)));
      auto got = co_await bridge.ask<std::string>(request, {"h", "Claude"}, 1s);
      co_return got ? *got : "error: " + got.error().text;
    };
    EXPECT_EQ(co_await ask("yes"), "yes");
    EXPECT_EQ(co_await ask(fail("Not now")), "error: Not now");
    // A number can't be read as the string that was asked for, so the caller gets an error and not
    // a converted "7".
    EXPECT_THAT(co_await ask(7), HasSubstr("error: Unexpected answer from vostel: "));
    auto late = co_await bridge.ask<std::string>(request, {}, 2ms);
    EXPECT_EQ(late.error().text, "vostel's window did not answer in time.");
    // The timeout has closed the request, so an answer that comes afterwards finds nothing to
    // settle.
    EXPECT_FALSE(bridge.answer(test.last_id, "late"));
  }(*this));
}

TEST(ApprovalPrompt, NamesAgentAndHostOnOneLine) {
  Approval approval;
  approval.detail = "rm -rf /";
  // A name of nothing but white space counts as missing, so the title falls back to "An AI agent".
  // In the host name, each run of white space becomes one space and the ends are trimmed, which
  // leaves "my server".
  approval.agentName = " \n ";
  approval.hostName = "  my\r\n\tserver ";
  auto prompt = prompt_of(approval);
  EXPECT_EQ(prompt.title, "An AI agent needs your approval");
  EXPECT_EQ(prompt.body, "It wants to run a command on my server. Open vostel to allow or deny it.");
  approval.kind = ApprovalKind::sudoPassword;
  // With 61 characters this name is too long. It is cut back to the 58 letters, without the space
  // that would stand before the ellipsis. The name of exactly 60 below stays whole.
  approval.hostName = std::string(58, 'x') + " yz";
  EXPECT_THAT(prompt_of(approval).body, HasSubstr(" " + std::string(58, 'x') + "…. Open"));
  approval.hostName = std::string(60, 'x');
  EXPECT_THAT(prompt_of(approval).body, HasSubstr(approval.hostName + ". Open"));
}

}  // namespace
}  // namespace vostel::agents
