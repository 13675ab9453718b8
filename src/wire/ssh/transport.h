#pragma once

#include <chrono>
#include <concepts>
#include <memory>
#include <string>
#include <vector>

#include "wire/keys/blob.h"
#include "wire/keys/public_key.h"
#include "wire/ssh/algorithms.h"
#include "wire/ssh/error.h"
#include "wire/ssh/stream.h"

namespace vostel::wire::ssh {

struct TransportOptions {
  Algorithms algorithms;
  std::string identification = "SSH-2.0-vostelssh_1.0";
  std::chrono::seconds identification_limit{30};  ///< until the server has said who it is
  std::chrono::seconds key_exchange_limit{60};    ///< for each key exchange, the later ones too

  /// New keys are made after so many bytes in either direction, or so much time.
  uint64_t rekey_bytes = 1 << 30;
  std::chrono::seconds rekey_time{3600};
};

/// The lower half of an SSH connection: messages in, messages out, encrypted over any byte stream.
///
/// A transport lives on the executor on which open() was awaited: every call and the destructor run there.
/// One task receives; it must do so at all times, since new keys are exchanged inside of receive(). Any
/// number of tasks send. The first failure ends the transport for good: it closes the stream, and every call
/// fails with that error.
class Transport {
 public:
  /// Exchanges identifications and keys and verifies that the server owns its host key. Whether that key is
  /// the right one is for the caller to decide before it signs in.
  static Task<Result<std::unique_ptr<Transport>>> open(std::unique_ptr<ByteStream> stream,
                                                       TransportOptions options = {});
  ~Transport();

  const PublicKey& host_key() const;  ///< its line() is "type base64"
  ByteView session_id() const;
  const std::string& server_identification() const;  ///< as "SSH-2.0-OpenSSH_9.2p1"

  /// The signature algorithms that the server takes for keys of users; empty when it named none. They are
  /// complete when the service "ssh-userauth" has been accepted.
  const std::vector<std::string>& server_signature_algorithms() const;

  /// When the server last sent anything at all.
  std::chrono::steady_clock::time_point last_heard() const;

  /// The next message that isn't the transport's own, beginning with its number. The view holds until the
  /// next call of receive() or next().
  Task<Result<ByteView>> receive();

  /// The same without waiting: an empty view when the next message isn't here yet. Busy readers empty this
  /// first.
  Result<ByteView> next();

  /// Tells the peer that the message received last is of a kind unknown here.
  void reject_message();

  /// Sends one message: what `write` puts down (the message's number first), and behind it `data`, which is
  /// encrypted right from the caller's memory. Nothing waits: messages gather and go out together, in order.
  /// While keys are exchanged they are kept back. After the transport's end they are dropped.
  ///
  ///     transport.send([&](BlobWriter& out) { out.u8(94).u32(channel).u32(data.size()); }, data);
  template <std::invocable<BlobWriter&> Write>
  void send(Write&& write, ByteView data = {}) {
    BlobWriter message = begin_message();
    write(message);
    finish_message(data);
  }

  /// Whether so much waits to go out that bulk data should wait for writable() first.
  bool congested() const;
  /// Waits until the transport isn't congested.
  Task<Result<>> writable();

  /// Says goodbye, waits until everything has gone out, and closes. Limit it: the peer may have stopped
  /// reading.
  Task<Result<>> disconnect(uint32_t reason, std::string text, std::string language);

  /// Ends everything at once, also waits of other tasks, which fail as `cancelled`.
  void close();

 private:
  class Core;
  explicit Transport(std::shared_ptr<Core> core);

  BlobWriter begin_message();
  void finish_message(ByteView data);

  std::shared_ptr<Core> core_;
};

}  // namespace vostel::wire::ssh
