/*
 * Forwards TCP connections between a reserved loopback port and a target port, with a delay and
 * with interruptions on demand. One thread runs everything: accept() connects each client to the
 * target and starts a pair of coroutines per direction, where take() reads into a queue and give()
 * writes from it when the data is due. The state has no lock, so Relay's methods change it through
 * now(), which runs the work on that thread and waits.
 */
#include "support/relay.h"

#include <fcntl.h>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/write.hpp>
#include <deque>
#include <future>
#include <set>
#include <thread>

#include "base/bytes.h"
#include "rt/signal.h"
#include "support/reserved_port.h"

namespace vostel::test {

namespace asio = rt::asio;
using asio::ip::tcp;
using Clock = std::chrono::steady_clock;

class Relay::Network {
 public:
  Network(uint16_t target, std::chrono::milliseconds delay)
      : target_(asio::ip::address_v4::loopback(), target), delay_(delay) {
    // The thread doesn't run yet, so this call needs no now().
    listen();
    thread_ = std::thread([this] { context_.run(); });
  }
  ~Network() {
    context_.stop();
    thread_.join();
  }

  uint16_t port() const { return port_; }

  /// Runs `work` on the network thread, and waits for it.
  void now(std::function<void()> work) {
    // Waiting keeps the captured references valid until the work is done. A call from the network
    // thread itself would wait forever, as the posted work could not start.
    std::promise<void> done;
    asio::post(context_, [&] {
      work();
      done.set_value();
    });
    done.get_future().wait();
  }

  void set_pulled(bool pulled) {
    pulled_ = pulled;
    plugged_.notify_all();
  }

  void listen() {
    listener_.open(tcp::v4());
    keep_to_ourselves(listener_);
    // port_ keeps its own socket bound to this port, so binding succeeds only with address reuse,
    // which must be set before bind().
    listener_.set_option(asio::socket_base::reuse_address(true));
    listener_.bind({asio::ip::address_v4::loopback(), port_});
    listener_.listen();
    // stop() ends the previous accept() by closing the listener, so each start needs a new one.
    rt::spawn(context_.get_executor(), accept());
  }
  void stop() {
    listener_.close();
    boost::system::error_code ignored;
    // The set is not cleared here. Closing makes the pending reads fail, so each take() queues an
    // end, and each give() then removes its own socket.
    for (auto& socket : sockets_) socket->close(ignored);
  }

 private:
  using Socket = std::shared_ptr<tcp::socket>;
  static constexpr auto as_result = asio::as_tuple(asio::use_awaitable);

  /// Keeps child processes from inheriting the socket, which would keep it open.
  static void keep_to_ourselves(auto& socket) { fcntl(socket.native_handle(), F_SETFD, FD_CLOEXEC); }

  struct Line {
    explicit Line(const rt::Executor& executor) : changed(executor) {}
    std::deque<std::pair<Clock::time_point, Bytes>> under_way;  ///< empty bytes mean the end
    rt::Signal changed;
  };

  Task<> accept() {
    for (;;) {
      auto [error, accepted] = co_await listener_.async_accept(as_result);
      if (error) co_return;
      auto near = std::make_shared<tcp::socket>(std::move(accepted)),
           far = std::make_shared<tcp::socket>(context_);
      far->open(tcp::v4());
      for (auto& socket : {near, far}) keep_to_ourselves(*socket);
      // If the target refuses, both sockets are dropped at the end of this round, and the client
      // sees its connection end.
      if (auto [refused] = co_await far->async_connect(target_, as_result); refused) continue;
      for (auto& socket : {near, far}) {
        socket->set_option(tcp::no_delay(true));
        sockets_.insert(socket);
      }
      for (auto [from, to] : {std::pair(near, far), std::pair(far, near)}) {
        auto line = std::make_shared<Line>(context_.get_executor());
        rt::spawn(context_.get_executor(), take(from, line));
        rt::spawn(context_.get_executor(), give(to, line));
      }
    }
  }

  Task<> take(Socket from, std::shared_ptr<Line> line) {
    Bytes buffer(256 * 1024);
    for (bool ended = false; !ended;) {
      auto [error, count] = co_await from->async_read_some(asio::buffer(buffer), as_result);
      ended = bool(error);
      // Each piece gets its own due time, so pieces overlap on the way: with a delay of 50 ms,
      // pieces read at 0 and 10 ms are due at 50 and 60 ms. Reading goes on while the cable is
      // pulled, so the sender notices nothing.
      line->under_way.emplace_back(Clock::now() + delay_,
                                   to_bytes(ByteView(buffer).first(ended ? 0 : count)));
      line->changed.notify_all();
    }
  }

  Task<> give(Socket to, std::shared_ptr<Line> line) {
    asio::steady_timer timer(context_);
    for (;;) {
      while (line->under_way.empty()) co_await line->changed.wait();
      auto [due, bytes] = std::move(line->under_way.front());
      line->under_way.pop_front();
      // A time that has passed completes at once, so pieces that waited for plug() follow each
      // other without a new delay. The cable is checked after the timer, which also holds back
      // data that was under way when it was pulled.
      timer.expires_at(due);
      co_await timer.async_wait(asio::use_awaitable);
      while (pulled_) co_await plugged_.wait();
      if (bytes.empty()) break;
      // A write error is ignored, and the loop empties the queue until it finds the end.
      co_await asio::async_write(*to, asio::buffer(bytes), as_result);
    }
    boost::system::error_code ignored;
    // Shutting down both halves also ends the take() that reads from this socket, so the end of
    // one direction ends the other.
    to->shutdown(tcp::socket::shutdown_both, ignored);
    sockets_.erase(to);
  }

  asio::io_context context_{1};
  asio::executor_work_guard<asio::io_context::executor_type> work_{context_.get_executor()};
  tcp::acceptor listener_{context_};
  // Keeps the port reserved while the listener is closed, so start() can bind the same number
  // again.
  ReservedPort port_;
  tcp::endpoint target_;
  std::chrono::milliseconds delay_;
  std::set<Socket> sockets_;
  bool pulled_ = false;
  rt::Signal plugged_{context_.get_executor()};
  std::thread thread_;
};

Relay::Relay(uint16_t target, std::chrono::milliseconds delay)
    : network_(std::make_shared<Network>(target, delay)) {}
Relay::~Relay() = default;
uint16_t Relay::port() const { return network_->port(); }
void Relay::pull() {
  network_->now([this] { network_->set_pulled(true); });
}
void Relay::plug() {
  network_->now([this] { network_->set_pulled(false); });
}
void Relay::stop() {
  network_->now([this] { network_->stop(); });
}
void Relay::start() {
  network_->now([this] { network_->listen(); });
}

}  // namespace vostel::test
