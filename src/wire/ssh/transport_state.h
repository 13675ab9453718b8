#pragma once

#include <boost/asio/steady_timer.hpp>

#include "rt/signal.h"
#include "wire/ssh/messages.h"
#include "wire/ssh/packet.h"
#include "wire/ssh/transport.h"

namespace vostel::wire::ssh {

// The messages that both sides may send at any time (RFC 4253, section 11; RFC 8308).
struct Disconnect {
  static constexpr uint8_t number = 1;
  uint32_t reason;
  std::string_view description;
  std::string_view language;
};
BOOST_DESCRIBE_STRUCT(Disconnect, (), (reason, description, language))

struct Unimplemented {
  static constexpr uint8_t number = 3;
  uint32_t sequence;
};
BOOST_DESCRIBE_STRUCT(Unimplemented, (), (sequence))

struct ExtensionInfo {  ///< followed by this many pairs of name and value
  static constexpr uint8_t number = 7;
  uint32_t extensions;
};
BOOST_DESCRIBE_STRUCT(ExtensionInfo, (), (extensions))

constexpr uint8_t ignore_number = 2, debug_number = 4;
constexpr uint8_t new_keys_number = 21, last_key_exchange_number = 49;

/// All of a transport's state, shared with the writing task and with pending calls.
class Transport::State : public std::enable_shared_from_this<State> {
 public:
  State(rt::Executor executor, std::unique_ptr<ByteStream> stream, TransportOptions options);

  /// Sends the queued messages, batch after batch, until the transport ends.
  static Task<> write(std::shared_ptr<State> self);

  /// Exchanges identification strings, and sends the algorithms that we offer.
  Task<Result<>> greet();
  /// The first line that the server sent in place of its identification; empty once it has identified itself.
  const std::string& greeting() const { return greeting_; }
  Task<Result<>> first_key_exchange();

  Task<Result<ByteView>> receive();
  Result<ByteView> next();

  BlobWriter begin_message();
  void finish_message(ByteView data);
  void reject_message();

  bool congested() const;
  Task<Result<>> writable();
  Task<Result<>> disconnect(uint32_t reason, std::string text, std::string language);

  /// Ends the transport; the first error stays.
  std::unexpected<Error> end(Error error);

  std::optional<PublicKey> host_key;
  Bytes session_id;
  std::string server_identification;
  std::vector<std::string> signature_algorithms;
  using Clock = std::chrono::steady_clock;
  Clock::time_point last_heard;

 private:
  /// Waits for more bytes.
  Task<Result<>> fill();

  void wake_writer();
  /// Queues a message even during a key exchange.
  void send_own(ByteView message);
  template <class Message>
    requires requires { Message::number; }
  void send_own(const Message& message) {
    Bytes bytes;
    BlobWriter out(bytes);
    ssh::write(out, message);
    send_own(bytes);
  }
  /// Waits for the key exchange message with this number, or for any of them. Before it, only messages
  /// without effect may arrive, and in later exchanges what the server sends until it has our half: next()
  /// returns that after the exchange.
  Task<Result<ByteView>> receive_own(std::optional<uint8_t> number);
  Error disconnected(ByteView message) const;
  void learn_extensions(ByteView message);
  void signed_in();

  // The key exchange, in transport_keys.cpp.
  struct Secrets {
    const char* digest;
    SecretBytes secret;
    Bytes exchange_hash;
  };
  /// Starts a key exchange unless one is running.
  void renew_keys();
  void begin_key_exchange();
  Task<Result<>> exchange_keys();
  Task<Result<Secrets>> agree_on_secrets(const Agreement& agreed);
  template <class Half>
  void change_keys(Half& half, const Agreement::OneWay& way, const Secrets& secrets, Direction direction);
  void release_held_messages();
  bool exchanging_keys() const { return !own_init_.empty(); }

  std::unique_ptr<ByteStream> stream_;
  std::string greeting_;
  TransportOptions options_;
  std::optional<Error> ended_;

  PacketReader reader_;
  PacketWriter writer_;
  Bytes message_;         ///< the message being written
  bool writing_ = false;  ///< a batch is being sent
  rt::asio::steady_timer something_to_write_;
  rt::Signal progress_;  ///< something was sent, or the transport ended

  KeyExchangeInit offer_;
  Bytes own_init_;     ///< set from our first message of a key exchange to our last
  Bytes server_init_;  ///< set from the server's first message of a key exchange to its last
  Bytes held_;         ///< messages that wait for new keys, each as a string
  Bytes early_;        ///< messages that arrived during a key exchange, each as a string
  size_t early_read_ = 0;
  Clock::time_point keys_asked_for_;
  Clock::time_point keys_made_;  ///< unset until the first key exchange is complete
  bool strict_ = false;
  bool signed_in_ = false;
  bool compress_after_sign_in_ = false, decompress_after_sign_in_ = false;
};

}  // namespace vostel::wire::ssh
