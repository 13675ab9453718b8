/*
 * Opens the local end of a forward on both loopback addresses, hands out its connections one at a
 * time, and closes it again. A port is first probed by connecting to it, then bound, so failures
 * of either step reach the user as the same kind of sentence. Descriptors are made with direct
 * system calls, which set close-on-exec and non-blocking mode at creation.
 */
#include "sessions/forwards/forward.h"

#include <boost/asio/ip/v6_only.hpp>

#include "base/log.h"
#include "sessions/forwards/forward_errors.h"

namespace vostel::sessions {
namespace {

namespace asio = rt::asio;
using asio::ip::tcp;
using boost::system::error_code;

constexpr Log log{"vostel_lib::ssh::tunnel::listen"};
constexpr std::chrono::milliseconds probe_limit{500};  // only a program that hangs takes so long

/// Whether a program already listens there. Binding alone doesn't notice one that listens on all addresses,
/// or on the other address family.
Task<bool> answers(tcp::endpoint endpoint) {
  tcp::socket socket(co_await asio::this_coro::executor);
  auto connected = co_await rt::within(probe_limit, socket.async_connect(endpoint, rt::as_result));
  // Running out of time counts as no answer, just like a refused connection. Binding then decides.
  co_return connected && !std::get<0>(*connected);
}

std::expected<tcp::acceptor, error_code> listen(const rt::Executor& executor, const tcp::endpoint& endpoint) {
  tcp::acceptor acceptor(executor);
  error_code error;
  // Setting close-on-exec in the same call leaves no moment in which a program started by another
  // thread could inherit the socket.
  int fd = ::socket(endpoint.protocol().family(), SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (fd < 0) return std::unexpected(error_code(errno, boost::system::system_category()));
  acceptor.assign(endpoint.protocol(), fd, error);
  // Without this, connections of an earlier listener that linger in TIME_WAIT could block the
  // port.
  if (!error) acceptor.set_option(asio::socket_base::reuse_address(true), error);
  if (!error && endpoint.address().is_v6()) acceptor.set_option(asio::ip::v6_only(true), error);
  if (!error) acceptor.bind(endpoint, error);
  if (!error) acceptor.listen(asio::socket_base::max_listen_connections, error);
  if (error) return std::unexpected(error);
  return acceptor;
}

}  // namespace

Task<Result<Listeners>> listen_on_loopback(uint16_t port) {
  auto executor = co_await asio::this_coro::executor;
  const tcp::endpoint v4(asio::ip::address_v4::loopback(), port), v6(asio::ip::address_v6::loopback(), port);
  for (auto& endpoint : {v4, v6})
    if (co_await answers(endpoint))
      co_return fail(describe_bind_error(port, make_error_code(boost::system::errc::address_in_use)));

  Listeners listeners;
  for (auto& endpoint : {v4, v6}) {
    // IPv4 is required. For IPv6, only a port in use is fatal, so a computer without ::1 gets one
    // listener. Returning early destroys `listeners`, which also closes the IPv4 socket opened
    // before.
    auto acceptor = listen(executor, endpoint);
    if (acceptor) {
      listeners.push_back(std::move(*acceptor));
    } else if (endpoint == v4 || acceptor.error() == boost::system::errc::address_in_use) {
      co_return fail(describe_bind_error(port, acceptor.error()));
    } else {
      log.debug("[Tunnel] Not listening on [::1]:{}: {}", port, acceptor.error().message());
    }
  }
  co_return listeners;
}

Task<std::expected<tcp::socket, error_code>> accept(tcp::acceptor& listener) {
  for (;;) {
    // Tries before waiting, as a connection may already be queued. After each wait it tries again,
    // since readiness doesn't guarantee that one is still there.
    int fd = ::accept4(listener.native_handle(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
    if (fd >= 0) co_return tcp::socket(listener.get_executor(), listener.local_endpoint().protocol(), fd);
    if (errno != EAGAIN) co_return std::unexpected(error_code(errno, boost::system::system_category()));
    auto [error] = co_await listener.async_wait(tcp::acceptor::wait_read, rt::as_result);
    if (error) co_return std::unexpected(error);
  }
}

void Forward::stop() {
  error_code ignored;
  for (auto& listener : listeners) {
    // close() alone wouldn't free the port while a program that is just being started has a copy of the
    // descriptor.
    ::shutdown(listener.native_handle(), SHUT_RDWR);
    listener.close(ignored);
  }
  // Closing the listeners only ends the accepting of connections. Those already accepted depend on
  // this signal.
  stopped.cancel();
}

}  // namespace vostel::sessions
