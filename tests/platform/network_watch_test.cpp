/*
 * Checks that NetworkWatch wakes its waiters when a network link comes up. The test moves a thread
 * into an empty network namespace, where it can switch the loopback link on without touching the
 * machine's own network, and looks for a change before, during and after.
 */
#include "platform/network_watch.h"

#include <gtest/gtest.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <cstring>
#include <thread>

#include "rt/race.h"
#include "rt/threads.h"

namespace vostel::platform {
namespace {

using namespace std::chrono_literals;

void bring_loopback_up() {
  int socket = ::socket(AF_INET, SOCK_DGRAM, 0);
  ifreq link{};
  std::strcpy(link.ifr_name, "lo");
  link.ifr_flags = IFF_UP;
  ioctl(socket, SIOCSIFFLAGS, &link);
  close(socket);
}

// Turns waiting into a yes or no: a change within 200 ms gives true, and running out of time gives
// false.
Task<bool> sees_a_change(NetworkWatch& network) {
  auto changed = [](NetworkWatch& network) -> Task<bool> {
    co_await network.changed();
    co_return true;
  };
  co_return (co_await rt::within(200ms, changed(network))).has_value();
}

// Runs in a network namespace of its own, which has no active link at first.
TEST(NetworkWatch, TellsAllThatALinkComesUp) {
  bool allowed = true;
  // unshare moves the calling thread alone, so a thread of its own keeps the other tests in the
  // normal network.
  std::thread([&] {
    allowed = unshare(CLONE_NEWNET) == 0;
    if (!allowed) return;
    rt::run([]() -> Task<> {
      NetworkWatch network(co_await rt::asio::this_coro::executor);
      EXPECT_FALSE(co_await sees_a_change(network));
      bool another_sees = false;
      // The coroutine outlives this temporary lambda, so captures would dangle. Parameters are
      // kept in the coroutine's own frame.
      rt::spawn(co_await rt::asio::this_coro::executor, [](auto& network, bool& sees) -> Task<> {
        co_await network.changed();
        sees = true;
      }(network, another_sees));
      bring_loopback_up();
      EXPECT_TRUE(co_await sees_a_change(network));
      EXPECT_TRUE(another_sees);
      // The change was reported once and is not remembered for someone who starts waiting later.
      EXPECT_FALSE(co_await sees_a_change(network));
    }());
  }).join();
  // GTEST_SKIP returns from the function it is in, so it has to be here and not inside the thread.
  if (!allowed) GTEST_SKIP() << "requires root, to create networks";
}

}  // namespace
}  // namespace vostel::platform
