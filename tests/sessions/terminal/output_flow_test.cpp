/*
 * Measures how long OutputFlow holds output back for a page that is behind. `wait_after` reports
 * pieces as sent, optionally has the page acknowledge some bytes 100 ms later, and times
 * `wait_for_page`.
 */
#include "sessions/terminal/output_flow.h"
#include "rt/threads.h"

#include <gtest/gtest.h>

namespace vostel::sessions {
namespace {

using namespace std::chrono_literals;

/// Returns how long output waits after pieces of these sizes, while the page acknowledges `acknowledged`
/// bytes.
std::chrono::steady_clock::duration wait_after(std::vector<size_t> pieces, std::optional<uint64_t> first,
                                               std::optional<uint64_t> acknowledged = {}) {
  return rt::run([](std::vector<size_t> pieces, std::optional<uint64_t> first,
                    std::optional<uint64_t> acknowledged) -> Task<std::chrono::steady_clock::duration> {
    auto executor = co_await rt::asio::this_coro::executor;
    OutputFlow flow(executor);
    // Without a first acknowledgement, the page counts as one that never acknowledges, and nothing
    // waits for it.
    if (first) flow.acknowledge(*first);
    for (size_t piece : pieces) flow.sent(piece);
    auto answer = [](OutputFlow& flow, uint64_t bytes) -> Task<> {
      co_await rt::sleep_for(100ms);
      flow.acknowledge(bytes);
    };
    auto begun = std::chrono::steady_clock::now();
    if (acknowledged) rt::spawn(executor, answer(flow, *acknowledged));
    bool answers = co_await flow.wait_for_page();
    auto waited = std::chrono::steady_clock::now() - begun;
    // The result is false when the page has not answered within two seconds.
    EXPECT_EQ(answers, waited < 2s);
    // `answer` refers to `flow`, which has to outlive its 100 ms.
    if (acknowledged) co_await rt::sleep_for(200ms);
    co_return waited;
  }(std::move(pieces), first, acknowledged));
}

TEST(OutputFlow, WaitsForAPageThatIsBehind) {
  constexpr size_t window = OutputFlow::most_unacknowledged_bytes;
  EXPECT_LT(wait_after({window, window}, {}), 1s) << "a page that never acknowledges";
  EXPECT_LT(wait_after({window}, 0), 1s);
  // A full window may be under way; one byte more has to wait.
  EXPECT_GE(wait_after({window, 1}, 0), 2s);
  auto waited = wait_after({window, 1}, 0, 1);
  EXPECT_GE(waited, 100ms);
  EXPECT_LT(waited, 1s);
  EXPECT_LT(wait_after({window, window}, 0, 0), 1s) << "0 stands for all";
}

TEST(OutputFlow, DelaysSmallPiecesWhileThePageIsDrawing) {
  auto shortest_wait_after = [](std::vector<size_t> pieces) {
    // Adding 0ns turns the value into nanoseconds, as std::min needs two equal types.
    auto shortest = 1000ms + 0ns;
    // A busy machine can only lengthen a wait, so the shortest of ten is compared.
    for (int i = 0; i < 10; i++) shortest = std::min(shortest, wait_after(pieces, 0) + 0ns);
    return shortest;
  };
  EXPECT_LT(shortest_wait_after({100}), 4ms) << "an echo is never held back";
  EXPECT_GE(shortest_wait_after({60'000, 100}), 8ms);
  EXPECT_LT(shortest_wait_after({60'000, 60'000}), 4ms);
}

}  // namespace
}  // namespace vostel::sessions
