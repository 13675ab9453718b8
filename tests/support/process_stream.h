#pragma once

#include <sys/types.h>

#include <boost/asio/local/stream_protocol.hpp>

#include "wire/ssh/stream.h"

namespace vostel::test {

/// A connected local socket as a byte stream.
class SocketStream : public wire::ByteStream {
 public:
  /// Takes ownership of the descriptor.
  explicit SocketStream(int socket);
  ~SocketStream() override;

  Task<Result<size_t, wire::StreamError>> read_some(std::span<uint8_t> into) override;
  Task<Result<void, wire::StreamError>> write(ByteView bytes) override;
  Task<> finish_writing() override;
  void close() override;

 private:
  struct Socket;
  std::shared_ptr<Socket> socket_;
};

/// Returns the two ends of a connection.
std::array<std::unique_ptr<SocketStream>, 2> connected_streams();

/// Starts a program whose standard input and output are the stream. Closing the stream ends the program, if
/// it stops at the end of its input, as servers do.
class ProcessStream : public SocketStream {
 public:
  explicit ProcessStream(std::vector<std::string> command);
  ~ProcessStream() override;

  pid_t process() const { return process_; }

 private:
  explicit ProcessStream(std::pair<int, pid_t> started);
  pid_t process_;
};

}  // namespace vostel::test
