#include "platform/network_watch.h"

#include <linux/rtnetlink.h>
#include <sys/socket.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <array>

#include "base/log.h"
#include "rt/race.h"

namespace vostel::platform {
namespace {

constexpr Log log{"vostel_lib::network"};

int open_address_socket() {
  int fd = ::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE);
  sockaddr_nl groups{.nl_family = AF_NETLINK,
                     .nl_groups = RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV4_ROUTE | RTMGRP_IPV6_IFADDR};
  if (fd >= 0 && ::bind(fd, reinterpret_cast<sockaddr*>(&groups), sizeof groups) == 0) return fd;
  log.warn("Failed to watch for network changes: {}", std::strerror(errno));
  if (fd >= 0) ::close(fd);
  return -1;
}

/// Waits until there is something to read, and reads all of it. Never returns if the descriptor couldn't be
/// opened.
Task<> next_news(rt::asio::posix::stream_descriptor& from) {
  if (from.is_open()) {
    co_await from.async_wait(from.wait_read, rt::as_result);
    std::array<char, 8192> news;
    while (::read(from.native_handle(), news.data(), news.size()) > 0);
  } else {
    co_await rt::Signal(co_await rt::asio::this_coro::executor).wait();
  }
}

}  // namespace

NetworkWatch::NetworkWatch(const rt::Executor& executor) : addresses_(executor), clock_(executor) {
  if (int fd = open_address_socket(); fd >= 0) addresses_.assign(fd);
  if (int fd = ::timerfd_create(CLOCK_REALTIME, TFD_CLOEXEC | TFD_NONBLOCK); fd >= 0) clock_.assign(fd);
  watch_clock();
}

/// Sets a timer that never expires, but that the system cancels when the clock jumps.
void NetworkWatch::watch_clock() {
  constexpr itimerspec never{.it_interval = {},
                             .it_value = {.tv_sec = std::numeric_limits<time_t>::max(), .tv_nsec = 0}};
  if (clock_.is_open())
    ::timerfd_settime(clock_.native_handle(), TFD_TIMER_ABSTIME | TFD_TIMER_CANCEL_ON_SET, &never, nullptr);
}

Task<> NetworkWatch::changed() {
  auto clock_jumped = [](rt::asio::posix::stream_descriptor& clock) -> Task<bool> {
    co_await next_news(clock);
    co_return true;
  };
  co_await rt::unless(next_news(addresses_), clock_jumped(clock_));
  watch_clock();
}

}  // namespace vostel::platform
