/*
 * Plays an SFTP server over a socket pair: the client gets one end as a stream, and a thread reads
 * requests from the other. Each request is read as a four-byte length and then that many bytes,
 * and goes to the script with its type and id already taken off. A lock in `send_raw` keeps
 * packets from several threads apart.
 */
#include "scripted_server.h"

#include <sys/socket.h>
#include <unistd.h>

namespace vostel::wire::sftp {

ScriptedServer::ScriptedServer(Script script) : script_(std::move(script)) {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0) throw std::system_error(errno, std::generic_category());
  stream_ = std::make_unique<test::SocketStream>(ends[0]);
  socket_ = ends[1];
  thread_ = std::thread([this] { run(); });
}

ScriptedServer::~ScriptedServer() {
  stream_.reset();
  // Wakes the thread if it waits in `recv`, so that `join` returns. The socket is closed after
  // that, since the thread uses it until then.
  shutdown(socket_, SHUT_RDWR);
  thread_.join();
  close(socket_);
}

void ScriptedServer::send_raw(ByteView bytes) {
  std::lock_guard lock(writing_);
  while (!bytes.empty()) {
    ssize_t sent = send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (sent <= 0) return;  // the client is gone
    bytes = bytes.subspan(size_t(sent));
  }
}

bool ScriptedServer::more_waits() const {
  uint8_t next;
  // Peeks, so the byte stays there for `run`.
  return recv(socket_, &next, 1, MSG_PEEK | MSG_DONTWAIT) == 1;
}

void ScriptedServer::run() {
  auto receive = [&](size_t count) {
    Bytes bytes(count);
    bool whole = recv(socket_, bytes.data(), count, MSG_WAITALL) == ssize_t(count);
    return whole ? bytes : Bytes();
  };
  while (true) {
    Bytes length = receive(4);
    if (length.empty()) return;
    Bytes bytes = receive(BlobReader(length).u32());
    if (bytes.empty()) return;
    BlobReader in(bytes);
    auto type = Type(in.u8());
    uint32_t id = in.u32();
    script_(*this, {type, id, in});
  }
}

}  // namespace vostel::wire::sftp
