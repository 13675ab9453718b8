/*
 * Opens TCP connections and offers them as byte streams. connect_tcp() looks up the host, connects
 * and wraps the socket in a TcpStream. The stream's calls go through here() or dispatch() to reach
 * the socket's executor, and each holds its own share of the socket, so that it stays valid even
 * if the stream is destroyed first. System errors become a StreamError in failed().
 */
#include "wire/ssh/tcp_stream.h"

#include <netinet/tcp.h>

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/write.hpp>

#include "rt/connect.h"
#include "rt/race.h"

namespace vostel::wire {
namespace {

namespace asio = rt::asio;
using asio::ip::tcp;
using boost::system::error_code;

StreamError::Kind kind_of(error_code error) {
  using Kind = StreamError::Kind;
  using boost::system::errc::errc_t;
  // These must be tested first: the table below compares bare numbers, and those of other
  // categories aren't errno values.
  if (error == asio::error::eof) return Kind::closed;
  if (error.category() == asio::error::get_netdb_category() ||
      error.category() == asio::error::get_addrinfo_category())
    return Kind::name_not_found;
  static constexpr std::pair<int, Kind> kinds[] = {
      {ECONNREFUSED, Kind::refused},
      {EHOSTUNREACH, Kind::unreachable},
      {ENETUNREACH, Kind::unreachable},
      {ENETDOWN, Kind::unreachable},
      {ETIMEDOUT, Kind::timed_out},
      {ECONNRESET, Kind::reset},
      {ECONNABORTED, Kind::reset},
      {ENOTCONN, Kind::reset},
      {EPIPE, Kind::reset},
      {ECANCELED, Kind::closed},
      {EBADF, Kind::closed},
  };
  auto kind = std::ranges::find(kinds, error.value(), &std::pair<int, Kind>::first);
  return kind == std::end(kinds) ? Kind::other : kind->second;
}

std::unexpected<StreamError> failed(error_code error) {
  if (error == asio::error::host_not_found)
    return std::unexpected(
        StreamError{StreamError::Kind::name_not_found, "The host name could not be resolved"});
  return std::unexpected(StreamError{kind_of(error), error.message()});
}

/// Acknowledges received bytes immediately. Servers turn off Nagle's algorithm only for terminals. On other
/// connections they hold a small packet back, such as a window adjustment, until the one before it is
/// acknowledged. Our system delays that by 40 ms if it has no data to send. The option lasts for one
/// acknowledgement.
void acknowledge(tcp::socket& socket) {
  using QuickAck = asio::detail::socket_option::boolean<IPPROTO_TCP, TCP_QUICKACK>;
  // A failure costs only speed, so it isn't reported.
  error_code ignored;
  socket.set_option(QuickAck(true), ignored);
}

/// Uses the socket only on the socket's own executor, whichever thread calls.
class TcpStream : public ByteStream {
 public:
  explicit TcpStream(tcp::socket socket) : socket_(std::make_shared<tcp::socket>(std::move(socket))) {}
  // The socket may outlive this object, held by pending calls, so it has to be closed explicitly
  // to end them.
  ~TcpStream() override { close(); }

  Task<Result<size_t, StreamError>> read_some(std::span<uint8_t> into) override {
    return here(read(socket_, into));
  }
  Task<Result<void, StreamError>> write(ByteView bytes) override { return here(write_all(socket_, bytes)); }

  Task<> finish_writing() override {
    // The socket is a parameter, not a capture: the lambda is destroyed at the end of this
    // statement, but the coroutine's frame keeps its parameters.
    return here([](Socket socket) -> Task<> {
      error_code ignored;
      socket->shutdown(tcp::socket::shutdown_send, ignored);
      co_return;
    }(socket_));
  }

  void close() override {
    // Runs at once if already on the socket's executor, otherwise later; the copied pointer keeps
    // the socket until then. Closing again does no harm, as errors are ignored.
    asio::dispatch(socket_->get_executor(), [socket = socket_] {
      error_code ignored;
      socket->close(ignored);
    });
  }

 private:
  using Socket = std::shared_ptr<tcp::socket>;

  template <class T>
  Task<T> here(Task<T> task) {
    // The last use of the stream itself; from here on only `executor` and `task` are needed.
    auto executor = socket_->get_executor();
    if (co_await asio::this_coro::executor == executor) co_return co_await std::move(task);
    co_return co_await rt::on(executor, std::move(task));
  }

  static Task<Result<size_t, StreamError>> read(Socket socket, std::span<uint8_t> into) {
    auto [error, count] =
        co_await socket->async_read_some(asio::buffer(into.data(), into.size()), rt::as_result);
    // The end of the stream isn't an error here: `count` is then 0, which is how read_some()
    // reports it.
    if (error && error != asio::error::eof) co_return failed(error);
    acknowledge(*socket);
    co_return count;
  }
  static Task<Result<void, StreamError>> write_all(Socket socket, ByteView bytes) {
    // Continues after partial writes, so without an error all bytes were taken and `count` isn't
    // needed.
    auto [error, count] =
        co_await asio::async_write(*socket, asio::buffer(bytes.data(), bytes.size()), rt::as_result);
    if (error) co_return failed(error);
    co_return Result<void, StreamError>();
  }

  Socket socket_;
};

}  // namespace

Task<Result<std::unique_ptr<ByteStream>, StreamError>> connect_tcp(std::string host, uint16_t port,
                                                                   std::chrono::seconds limit) {
  // `who` brings its own trailing space, so that both texts read well: "No answer from the name
  // server within 10 seconds" and "No answer within 10 seconds".
  auto silent = [&](std::string_view who) {
    return StreamError{StreamError::Kind::timed_out,
                       fmt::format("No answer {}within {} seconds", who, limit.count())};
  };
  auto found = co_await rt::within(limit, rt::look_up(std::move(host), port));
  // The outer result is empty if time ran out; the inner one holds the lookup's own error.
  if (!found) co_return std::unexpected(silent("from the name server "));
  if (!*found) co_return failed(found->error());

  // Gets the full limit again, however long the lookup took.
  auto socket = co_await rt::connect(std::move(**found), limit);
  if (!socket && socket.error() == asio::error::timed_out) co_return std::unexpected(silent(""));
  if (!socket) co_return failed(socket.error());
  error_code ignored;
  socket->set_option(tcp::no_delay(true), ignored);  // a key press must not wait for the last one's ACK
  co_return std::make_unique<TcpStream>(std::move(*socket));
}

}  // namespace vostel::wire
