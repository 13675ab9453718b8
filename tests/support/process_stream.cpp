/*
 * Provides byte streams over local socket pairs, either between two ends in this process or to a
 * child program's standard input and output. The public methods hold no socket themselves: they
 * send coroutines to the strand of a shared Socket, which does the reading and writing there. Each
 * of these coroutines owns a share of the Socket, so an operation that is still running survives
 * the stream object. Closing goes through the same strand, and a child process is reaped on the
 * blocking pool.
 */
#include "support/process_stream.h"

#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/write.hpp>
#include <system_error>

#include "rt/threads.h"

namespace vostel::test {
namespace {

using rt::asio::as_tuple;
using rt::asio::use_awaitable;
using wire::StreamError;

// Both ends are close-on-exec, so programs started elsewhere don't inherit them and keep the
// connection open.
std::array<int, 2> socket_pair() {
  std::array<int, 2> ends;
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.data()) != 0)
    throw std::system_error(errno, std::generic_category(), "socketpair");
  for (int end : ends)
    for (int buffer : {SO_SNDBUF, SO_RCVBUF}) {
      int size = 1024 * 1024;
      // The result is not checked, since the size is only a wish: the system may grant less, and
      // the stream works with that too.
      setsockopt(end, SOL_SOCKET, buffer, &size, sizeof size);
    }
  return ends;
}

std::pair<int, pid_t> start(std::vector<std::string> command) {
  auto [ours, theirs] = socket_pair();
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  // The copies made as descriptors 0 and 1 are not close-on-exec, so they survive in the new
  // program while the originals vanish. Our copy of this end is closed below, or we would never
  // read an end after the program exits.
  posix_spawn_file_actions_adddup2(&actions, theirs, 0);
  posix_spawn_file_actions_adddup2(&actions, theirs, 1);
  std::vector<char*> arguments;
  for (std::string& argument : command) arguments.push_back(argument.data());
  arguments.push_back(nullptr);
  pid_t process;
  int error = posix_spawnp(&process, arguments[0], &actions, nullptr, arguments.data(), environ);
  posix_spawn_file_actions_destroy(&actions);
  ::close(theirs);
  // posix_spawnp returns its error and does not report it through errno.
  if (error) throw std::system_error(error, std::generic_category(), command[0]);
  return {ours, process};
}

// An operation that was cancelled or came after close() counts as closed by us, and every other
// error as a reset.
StreamError stream_error(const boost::system::error_code& error) {
  bool closed = error == rt::asio::error::operation_aborted || error == rt::asio::error::bad_descriptor;
  return {closed ? StreamError::Kind::closed : StreamError::Kind::reset, error.message()};
}

}  // namespace

struct SocketStream::Socket {
  rt::Executor strand = rt::new_wire_strand();
  rt::asio::local::stream_protocol::socket socket{strand};

  static Task<Result<size_t, StreamError>> read(std::shared_ptr<Socket> self, std::span<uint8_t> into) {
    auto [error, count] = co_await self->socket.async_read_some(rt::asio::buffer(into.data(), into.size()),
                                                                as_tuple(use_awaitable));
    // The end of input is no error here: it is returned as a count of 0.
    if (error && error != rt::asio::error::eof) co_return std::unexpected(stream_error(error));
    co_return count;
  }
  static Task<Result<void, StreamError>> write(std::shared_ptr<Socket> self, ByteView bytes) {
    auto [error, count] = co_await rt::asio::async_write(
        self->socket, rt::asio::buffer(bytes.data(), bytes.size()), as_tuple(use_awaitable));
    if (error) co_return std::unexpected(stream_error(error));
    co_return Result<void, StreamError>();
  }
  static Task<> finish(std::shared_ptr<Socket> self) {
    boost::system::error_code ignored;
    // Only the sending half ends. The peer reads the end of its input, and its remaining output
    // can still be read.
    self->socket.shutdown(self->socket.shutdown_send, ignored);
    co_return;
  }
};

SocketStream::SocketStream(int socket) : socket_(std::make_shared<Socket>()) {
  socket_->socket.assign({}, socket);
}
SocketStream::~SocketStream() { SocketStream::close(); }

Task<Result<size_t, StreamError>> SocketStream::read_some(std::span<uint8_t> into) {
  return rt::on(socket_->strand, Socket::read(socket_, into));
}
Task<Result<void, StreamError>> SocketStream::write(ByteView bytes) {
  return rt::on(socket_->strand, Socket::write(socket_, bytes));
}
Task<> SocketStream::finish_writing() { return rt::on(socket_->strand, Socket::finish(socket_)); }

void SocketStream::close() {
  // The lambda holds the Socket and not the stream, because the destructor calls this too and the
  // work may run after it. Closing aborts pending reads and writes, which then report closed.
  rt::asio::dispatch(socket_->strand, [socket = socket_] {
    boost::system::error_code ignored;
    socket->socket.close(ignored);
  });
}

std::array<std::unique_ptr<SocketStream>, 2> connected_streams() {
  auto [one, other] = socket_pair();
  return {std::make_unique<SocketStream>(one), std::make_unique<SocketStream>(other)};
}

ProcessStream::ProcessStream(std::vector<std::string> command) : ProcessStream(start(std::move(command))) {}
ProcessStream::ProcessStream(std::pair<int, pid_t> started)
    : SocketStream(started.first), process_(started.second) {}

ProcessStream::~ProcessStream() {
  // The program must see the end of its input before anyone waits for its exit. waitpid() blocks
  // until then, so it runs on the blocking pool and not in the destructor.
  SocketStream::close();
  rt::asio::post(rt::blocking_pool(), [process = process_] { waitpid(process, nullptr, 0); });
}

}  // namespace vostel::test
