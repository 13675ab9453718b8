/*
 * Tells a Closing that the user wants to close a window and compares what the recording desk was
 * asked to do, with and without running tunnels.
 */
#include "app/closing.h"

#include <gtest/gtest.h>

#include "desk/recording_desk.h"
#include "rt/threads.h"

namespace vostel::app {
namespace {

using Record = std::vector<std::string>;

struct Setting {
  explicit Setting(rt::Executor executor, size_t tunnels)
      : closing(desk, executor, [tunnels] { return tunnels; }) {
    for (auto label : {"main", "detached-1"}) EXPECT_TRUE(desk.open({.label = label}));
    // Drops what opening the windows recorded, so that close() returns only what the closing
    // caused.
    desk.take_record();
  }
  /// What the user's wish to close a window leads to.
  Task<Record> close(std::string window) {
    closing.close_requested(window);
    // Nothing is awaited from close_requested(), so this gives its work on the executor time to
    // run.
    co_await rt::sleep_for(std::chrono::milliseconds(1));
    co_return desk.take_record();
  }
  // Must stand before `closing`, which is constructed with it.
  desk::RecordingDesk desk;
  Closing closing;
};

TEST(Closing, AsksOnlyWhileTunnelsRun) {
  rt::run([]() -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    Setting calm(executor, 0);
    EXPECT_EQ(co_await calm.close("main"), Record{"main: destroy"});

    Setting busy(executor, 3);
    EXPECT_EQ(co_await busy.close("detached-1"), Record{"detached-1: destroy"});
    // Nobody answers, or with "Cancel": the next attempt asks again.
    EXPECT_EQ((co_await busy.close("main")).size(), 1u);
    // The index of the button that answers the question: 1 cancels, 0 agrees.
    busy.desk.buttons = {1};
    EXPECT_EQ((co_await busy.close("main")).size(), 1u);
    busy.desk.buttons = {0};
    EXPECT_EQ((co_await busy.close("main")).back(), "quit 0");
    EXPECT_EQ(co_await busy.close("main"), Record{"main: destroy"}) << "asked again after a yes";
  }());
}

}  // namespace
}  // namespace vostel::app
