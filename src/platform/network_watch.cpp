/*
 * Turns kernel events into one signal. The constructor starts watch(), which opens a netlink
 * socket for link, address and route changes and a timer that reacts to clock jumps, then waits
 * for either and notifies changed_ until ended_ is cancelled. A source that can't be opened stays
 * closed and is never heard from, so the other still works.
 */
#include "platform/network_watch.h"

#include <linux/rtnetlink.h>
#include <sys/socket.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <array>
#include <boost/asio/posix/stream_descriptor.hpp>

#include "base/log.h"

namespace vostel::platform {
namespace {

constexpr Log log{"vostel_lib::network"};

using Source = rt::asio::posix::stream_descriptor;

int open_address_socket() {
  // Non-blocking, because next_news() reads until nothing is left; a blocking read would stop the
  // thread there.
  int fd = ::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE);
  sockaddr_nl groups{.nl_family = AF_NETLINK,
                     .nl_groups = RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV4_ROUTE | RTMGRP_IPV6_IFADDR};
  if (fd >= 0 && ::bind(fd, reinterpret_cast<sockaddr*>(&groups), sizeof groups) == 0) return fd;
  log.warn("Failed to watch for network changes: {}", std::strerror(errno));
  if (fd >= 0) ::close(fd);
  return -1;
}

/// Sets a timer that never expires, but that the system cancels when the clock jumps, as after sleep.
void watch_clock(int timer) {
  constexpr itimerspec never{.it_interval = {},
                             .it_value = {.tv_sec = std::numeric_limits<time_t>::max(), .tv_nsec = 0}};
  ::timerfd_settime(timer, TFD_TIMER_ABSTIME | TFD_TIMER_CANCEL_ON_SET, &never, nullptr);
}

/// Waits until there is something to read, and reads all of it. Never returns if the descriptor couldn't be
/// opened.
Task<> next_news(Source& from) {
  if (from.is_open()) {
    co_await from.async_wait(from.wait_read, rt::as_result);
    // The content is thrown away, as only its arrival counts. Unread data would end the next wait
    // at once.
    std::array<char, 8192> news;
    while (::read(from.native_handle(), news.data(), news.size()) > 0);
  } else {
    co_await rt::Signal(co_await rt::asio::this_coro::executor).wait();
  }
}

Task<> next_change(Source& addresses, Source& clock) {
  if (clock.is_open()) watch_clock(clock.native_handle());
  co_await rt::unless(next_news(addresses), next_news(clock));
}

// The signal is shared so that it stays valid if this task ends after the NetworkWatch is gone.
Task<> watch(std::shared_ptr<rt::Signal> changed, rt::Cancel ended) {
  auto executor = co_await rt::asio::this_coro::executor;
  Source addresses(executor), clock(executor);
  if (int fd = open_address_socket(); fd >= 0) addresses.assign(fd);
  // Cancelling on a jump needs the real-time clock; a monotonic one has no jumps to report.
  if (int fd = ::timerfd_create(CLOCK_REALTIME, TFD_CLOEXEC | TFD_NONBLOCK); fd >= 0) clock.assign(fd);
  while (co_await ended.run(next_change(addresses, clock))) changed->notify_all();
}

}  // namespace

NetworkWatch::NetworkWatch(const rt::Executor& executor)
    : changed_(std::make_shared<rt::Signal>(executor)), ended_(executor) {
  rt::spawn(executor, watch(changed_, ended_));
}

}  // namespace vostel::platform
