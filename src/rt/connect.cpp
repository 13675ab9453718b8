/*
 * Races connection attempts that start one after another. connect() limits the time of
 * connect_to_any(), which starts each attempt with begin() and then waits for news. The handlers
 * write the outcome into a shared Attempts, which they keep alive even after connect() has
 * returned.
 */
#include "rt/connect.h"

#include <deque>

#include "rt/race.h"

namespace vostel::rt {
namespace {

using asio::ip::tcp;
using boost::system::error_code;
using namespace std::chrono_literals;

constexpr auto head_start = 250ms;  // as RFC 8305 recommends

/// The attempts to connect to the addresses of one server, all on the same executor.
struct Attempts {
  explicit Attempts(const Executor& executor) : changed(executor) {}

  /// Closes the other sockets, which ends their attempts.
  void end() {
    for (auto& socket : sockets) {
      error_code ignored;
      socket.close(ignored);
    }
  }

  // A deque, because the handlers refer to their sockets, and adding one at the end doesn't move
  // the others.
  std::deque<tcp::socket> sockets;  ///< in the order of the addresses
  std::optional<tcp::socket> winner;
  error_code error = asio::error::host_not_found;  ///< the last address's
  size_t failed = 0;
  Signal changed;
};

void begin(std::shared_ptr<Attempts> attempts, const Executor& executor, const tcp::endpoint& address) {
  auto& socket = attempts->sockets.emplace_back(executor);
  // Stands until this attempt fails, so an address that never answers counts as timed out.
  attempts->error = asio::error::timed_out;
  socket.async_connect(address, [attempts, &socket](error_code error) {
    if (error) {
      ++attempts->failed;
      if (&socket == &attempts->sockets.back()) attempts->error = error;
    } else if (!attempts->winner) {
      attempts->winner = std::move(socket);
    }
    attempts->changed.notify_all();
  });
}

Task<> connect_to_any(std::shared_ptr<Attempts> attempts, std::vector<tcp::endpoint> addresses) {
  auto executor = co_await asio::this_coro::executor;
  for (auto& address : addresses) {
    begin(attempts, executor, address);
    auto news = [&]() -> Task<> {
      // Ends early when all attempts so far have failed: if the first of two is refused after 20
      // ms, 1 of 1 has failed, and the second starts without waiting for the 250 ms.
      while (!attempts->winner && attempts->failed < attempts->sockets.size())
        co_await attempts->changed.wait();
    };
    if (&address == &addresses.back())
      co_await news();
    else
      co_await within(head_start, news());
    if (attempts->winner) co_return;
  }
}

}  // namespace

Task<Connected> connect(std::vector<tcp::endpoint> addresses, std::chrono::milliseconds limit) {
  auto attempts = std::make_shared<Attempts>(co_await asio::this_coro::executor);
  // Closes the sockets on cancellation, too. The winner has been moved out of the deque, so it
  // stays open.
  struct End {
    Attempts& attempts;
    ~End() { attempts.end(); }
  } on_leaving{*attempts};
  (void)co_await within(limit, connect_to_any(attempts, std::move(addresses)));
  if (attempts->winner) co_return std::move(*attempts->winner);
  co_return std::unexpected(attempts->error);
}

}  // namespace vostel::rt
