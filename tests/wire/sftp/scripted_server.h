#pragma once

#include <functional>
#include <mutex>
#include <thread>

#include "support/process_stream.h"
#include "wire/sftp/packet.h"

namespace vostel::wire::sftp {

struct Question {
  Type type;
  uint32_t id;
  BlobReader fields;
};

/// An SFTP server whose behavior the test defines, for cases that real servers don't produce. It runs on a
/// thread of its own until the client disconnects.
class ScriptedServer {
 public:
  using Script = std::function<void(ScriptedServer&, Question)>;

  /// The script gets every request, including the client's version packet; `greet` answers that one like a
  /// server without extensions.
  explicit ScriptedServer(Script script);
  ~ScriptedServer();

  /// The client's end.
  std::unique_ptr<ByteStream> stream() { return std::move(stream_); }

  // From any thread.
  void send_raw(ByteView bytes);
  template <class... Fields>
  void answer(uint32_t id, Type type, const Fields&... fields) {
    Bytes bytes = packet(type, fields...);
    seal(bytes, id);
    send_raw(bytes);
  }
  void refuse(uint32_t id, Status status, std::string_view message = "") {
    answer(id, Type::status, uint32_t(status), message, std::string_view());
  }
  void accept(uint32_t id) { refuse(id, Status::ok); }

  /// For the script: whether more bytes from the client have already arrived.
  bool more_waits() const;

 private:
  void run();

  Script script_;
  std::unique_ptr<ByteStream> stream_;
  int socket_;
  std::mutex writing_;
  std::thread thread_;
};

}  // namespace vostel::wire::sftp
