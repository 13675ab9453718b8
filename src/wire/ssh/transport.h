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
  std::chrono::seconds identification_limit{30};  ///< for the server's identification string
  std::chrono::seconds key_exchange_limit{60};    ///< for each key exchange, the later ones too

  /// New keys are exchanged after this many bytes in either direction, or after this time.
  uint64_t rekey_bytes = 1 << 30;
  std::chrono::seconds rekey_time{3600};
};

/// The SSH transport layer: sends and receives messages, encrypted, over any byte stream.
///
/// A transport runs on the executor on which open() was awaited: make every call there, and destroy it there.
/// One task must always be receiving, since receive() also exchanges new keys. Any number of tasks may send.
/// The first failure ends the transport: it closes the stream, and every later call fails with that error.
class Transport {
 public:
  /// Exchanges identifications and keys and verifies that the server owns its host key. The caller must
  /// decide whether that key is the right one before it signs in.
  static Task<Result<std::unique_ptr<Transport>>> open(std::unique_ptr<ByteStream> stream,
                                                       TransportOptions options = {});
  ~Transport();

  const PublicKey& host_key() const;  ///< its line() is "type base64"
  ByteView session_id() const;
  const std::string& server_identification() const;  ///< as "SSH-2.0-OpenSSH_9.2p1"

  /// The signature algorithms that the server accepts for user keys; empty if it named none. The list is
  /// complete once the server has accepted the service "ssh-userauth".
  const std::vector<std::string>& server_signature_algorithms() const;

  /// When the server last sent anything at all.
  std::chrono::steady_clock::time_point last_heard() const;

  /// Waits for the next message that isn't the transport's own. It begins with the message's number, and is
  /// valid until the next call of receive() or next().
  Task<Result<ByteView>> receive();

  /// The same without waiting: returns an empty view if no message has arrived. A busy reader calls this
  /// until it is empty, and then receive().
  Result<ByteView> next();

  /// Tells the server that the last received message isn't supported.
  void reject_message();

  /// Sends one message: what `write` writes (the message's number first), followed by `data`, which is
  /// encrypted directly from the caller's memory. Never blocks: messages are queued and sent together, in
  /// order. During a key exchange they are held back. After the transport has ended they are dropped.
  ///
  ///     transport.send([&](BlobWriter& out) { out.u8(94).u32(channel).u32(data.size()); }, data);
  template <std::invocable<BlobWriter&> Write>
  void send(Write&& write, ByteView data = {}) {
    BlobWriter message = begin_message();
    write(message);
    finish_message(data);
  }

  /// Whether so much is queued that a sender of bulk data should await writable() first.
  bool congested() const;
  /// Waits until the transport isn't congested.
  Task<Result<>> writable();

  /// Sends a disconnect message, waits until everything has been sent, and closes. The caller must set a time
  /// limit: the server may have stopped reading.
  Task<Result<>> disconnect(uint32_t reason, std::string text, std::string language);

  /// Closes the transport immediately. Pending calls of other tasks fail as `cancelled`.
  void close();

 private:
  class State;
  explicit Transport(std::shared_ptr<State> state);

  BlobWriter begin_message();
  void finish_message(ByteView data);

  std::shared_ptr<State> state_;
};

}  // namespace vostel::wire::ssh
