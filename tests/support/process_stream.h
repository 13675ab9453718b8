#pragma once

#include <sys/types.h>

#include <boost/asio/local/stream_protocol.hpp>

#include "wire/ssh/stream.h"

namespace vostel::test {

/// A connected socket of this machine as a byte stream.
class SocketStream : public wire::ByteStream {
 public:
  /// Takes the descriptor over.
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

/// Two ends of one connection.
std::array<std::unique_ptr<SocketStream>, 2> connected_streams();

/// Starts a program whose standard input and output are the stream. Closing the stream ends it, if it reads
/// its input to the end as servers do.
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
