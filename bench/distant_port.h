/*
 * Relays TCP connections on a thread of its own and holds back each piece of data until it is due,
 * so that a local server seems far away. For each accepted connection, accept opens one to the
 * target and starts a take and a give per direction, which share a Line. take reads and queues
 * data with its due time, and give writes it in the same order once that time has come. All
 * coroutines run on one context with one thread, so the queues need no lock.
 */
#pragma once

#include <boost/asio.hpp>
#include <deque>
#include <thread>

#include "base/bytes.h"
#include "rt/signal.h"

namespace vostel::bench {

/// Forwards connections to a loopback port and delays all data, in both directions.
class DistantPort {
 public:
  /// With `speed`, in bytes per second, it also limits the throughput, and buffers little more than the data
  /// in flight.
  DistantPort(uint16_t port, std::chrono::milliseconds delay, std::optional<uint64_t> speed = {})
      : target_(rt::asio::ip::address_v4::loopback(), port), delay_(delay), speed_(speed) {
    // The first work must be there before the thread starts, since run() returns at once if there
    // is none.
    rt::spawn(context_.get_executor(), accept());
    thread_ = std::thread([this] { context_.run(); });
  }
  // Drops open connections without sending what is queued. The thread must have ended before the
  // context is destroyed.
  ~DistantPort() {
    context_.stop();
    thread_.join();
  }
  uint16_t port() const { return listener_.local_endpoint().port(); }

 private:
  using Tcp = rt::asio::ip::tcp;
  using Socket = std::shared_ptr<Tcp::socket>;
  struct Line {
    explicit Line(const rt::Executor& executor) : changed(executor) {}
    std::deque<std::pair<std::chrono::steady_clock::time_point, Bytes>> under_way;  ///< empty bytes end it
    rt::Signal changed;
    // Starts at the clock's epoch, so the first piece counts from the present.
    std::chrono::steady_clock::time_point free{};  ///< when a limited line has sent the earlier data
  };

  Task<> accept() {
    while (true) {
      auto near = std::make_shared<Tcp::socket>(co_await listener_.async_accept(rt::asio::use_awaitable));
      auto far = std::make_shared<Tcp::socket>(context_);
      co_await far->async_connect(target_, rt::asio::use_awaitable);
      for (auto& socket : {near, far}) {
        // Otherwise small writes could be held back for longer than the chosen delay.
        socket->set_option(Tcp::no_delay(true));
        if (speed_) socket->set_option(Tcp::socket::receive_buffer_size(32 * 1024));
      }
      for (auto [from, to] : {std::pair(near, far), std::pair(far, near)}) {
        auto line = std::make_shared<Line>(context_.get_executor());
        rt::spawn(context_.get_executor(), take(from, line));
        rt::spawn(context_.get_executor(), give(to, line));
      }
    }
  }

  Task<> take(Socket from, std::shared_ptr<Line> line) {
    Bytes buffer(speed_ ? 1448 : 256 * 1024);
    boost::system::error_code error;
    while (!error) {
      size_t count = co_await from->async_read_some(rt::asio::buffer(buffer),
                                                    rt::asio::redirect_error(rt::asio::use_awaitable, error));
      auto now = std::chrono::steady_clock::now();
      if (speed_) {
        // At 1,000,000 bytes per second, 1448 bytes occupy the line for 1.448 ms. Starting from
        // now at the earliest means that idle time isn't saved up for a later burst. The sleep
        // postpones the next read, which slows the sender down.
        line->free = std::max(line->free, now) + std::chrono::nanoseconds(count * 1'000'000'000 / *speed_);
        if (line->free > now) co_await rt::sleep_for(line->free - now);
      }
      // Without a limit, free stays in the past and the data is due after the delay alone. The end
      // of the stream or an error queues empty bytes.
      line->under_way.emplace_back(std::max(now, line->free) + delay_,
                                   to_bytes(ByteView(buffer).first(error ? 0 : count)));
      line->changed.notify_all();
    }
  }

  Task<> give(Socket to, std::shared_ptr<Line> line) {
    rt::asio::steady_timer timer(context_);
    boost::system::error_code error;
    while (true) {
      while (line->under_way.empty()) co_await line->changed.wait();
      auto [due, bytes] = std::move(line->under_way.front());
      line->under_way.pop_front();
      timer.expires_at(due);
      co_await timer.async_wait(rt::asio::use_awaitable);
      if (bytes.empty()) break;
      // After a failed write, the loop still empties the queue until the end mark arrives.
      co_await rt::asio::async_write(*to, rt::asio::buffer(bytes),
                                     rt::asio::redirect_error(rt::asio::use_awaitable, error));
    }
    // The opposite take reads from this socket, so it ends as well.
    to->shutdown(Tcp::socket::shutdown_both, error);
  }

  rt::asio::io_context context_{1};
  Tcp::acceptor listener_{context_, Tcp::endpoint(rt::asio::ip::address_v4::loopback(), 0)};
  Tcp::endpoint target_;
  std::chrono::milliseconds delay_;
  std::optional<uint64_t> speed_;
  std::thread thread_;
};

}  // namespace vostel::bench
