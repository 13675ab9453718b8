/*
 * Plays an SSH server message by message, so that a test can send what a real one wouldn't.
 * Outgoing messages pass through writer_ and incoming bytes through fill into reader_, and each of
 * the two switches to new keys on its own. open runs greet, send_init and exchange_keys in this
 * order, because the later steps hash the identification lines and first messages that the earlier
 * ones stored. The public switches are read during these steps and must be set before them.
 */
#pragma once

#include <sodium.h>

extern "C" {
#include <api.h>
}

#include "support/must.h"
#include "wire/keys/private_key.h"
#include "wire/ssh/algorithms.h"
#include "wire/ssh/packet.h"

namespace vostel::wire::ssh {

/// The server's side of a transport. The test decides which messages it sends and when, valid or not.
class ScriptedServer {
 public:
  explicit ScriptedServer(std::unique_ptr<ByteStream> stream) : stream_(std::move(stream)) {}

  PrivateKey host_key = PrivateKey::generate_ed25519();
  bool strict = true;
  bool signs_wrongly = false;
  Bytes before_new_keys;  ///< an unexpected message, sent before the new keys

  Task<> send_raw(ByteView bytes) { test::must(co_await stream_->write(bytes)); }

  Task<> send(ByteView message) {
    writer_.add(message);
    auto packets = writer_.take();
    test::must(co_await stream_->write(packets));
  }

  // The bit is flipped after the packet is finished, so the writer's state moves on as if it had
  // been sent intact, and later packets still follow in sequence.
  Task<> send_damaged(ByteView message) {
    writer_.add(message);
    auto packets = writer_.take();
    packets.back() ^= 1;
    test::must(co_await stream_->write(packets));
  }

  // Reads without ever answering. The loop has no exit of its own: it ends by cancellation or when
  // a read fails or finds the client gone.
  Task<> stay_silent() {
    for (;;) co_await fill();
  }

  /// The client's next message.
  Task<Bytes> receive() {
    for (;;) {
      if (auto message = test::must(reader_.next())) co_return to_bytes(*message);
      co_await fill();
    }
  }

  Task<> greet() {
    // SSH allows a server to send other lines before its identification, and the client must skip
    // them. The exchange hash covers the identification without its line end.
    co_await send_raw(as_bytes("Welcome\r\n" + identification + "\r\n"));
    for (;;) {
      auto line = test::must(reader_.next_line(255));
      if (line) client_identification_ = *line;
      if (line) break;
      co_await fill();
    }
  }

  /// Sends the first message of a key exchange, which offers all supported algorithms.
  Task<> send_init() {
    auto init = KeyExchangeInit::offering({});
    if (strict) init.key_exchanges.push_back("kex-strict-s-v00@openssh.com");
    // The bytes are kept as sent because the client hashes exactly what it received.
    own_init_ = init.write();
    co_await send(own_init_);
  }

  /// The key exchange from the client's first message on, with mlkem768x25519-sha256.
  Task<> exchange_keys() {
    Bytes client_init = co_await receive();
    Bytes request = co_await receive();
    // Skips the message number, one byte, and the length of the string, four bytes. The share is
    // 1184 bytes of ML-KEM key followed by 32 of X25519.
    ByteView client_share = ByteView(request).subspan(5);
    constexpr size_t kem_key_size = PQCLEAN_MLKEM768_CLEAN_CRYPTO_PUBLICKEYBYTES;
    constexpr size_t sealed_size = PQCLEAN_MLKEM768_CLEAN_CRYPTO_CIPHERTEXTBYTES;
    EXPECT_EQ(client_share.size(), kem_key_size + 32);

    // The reply mirrors that layout with 1088 + 32 = 1120 bytes. The first half of secrets comes
    // from ML-KEM, the second from X25519; the fixed scalar will do for a test.
    Bytes share(sealed_size + 32), secrets(64), scalar(32, 7);
    PQCLEAN_MLKEM768_CLEAN_crypto_kem_enc(share.data(), secrets.data(), client_share.data());
    crypto_scalarmult_base(share.data() + sealed_size, scalar.data());
    EXPECT_EQ(crypto_scalarmult(secrets.data() + 32, scalar.data(), client_share.data() + kem_key_size), 0);
    Bytes secret;
    // The hybrid exchange hashes both secrets together and encodes the result as a string, not as
    // a number.
    BlobWriter(secret).string(hash("SHA256", {secrets}));

    Bytes hashed;
    BlobWriter(hashed)
        .string(client_identification_)
        .string(identification)
        .string(client_init)
        .string(own_init_);
    // The secret already carries its length, so it is appended as plain bytes; string would add a
    // second one.
    BlobWriter(hashed).string(host_key.public_key().blob()).string(client_share).string(share).bytes(secret);
    Bytes exchange_hash = hash("SHA256", {hashed});
    // The session ID is the hash of the first exchange and stays the same when keys are exchanged
    // again.
    if (session_id_.empty()) session_id_ = exchange_hash;

    Bytes signature = test::must(host_key.sign("ssh-ed25519", exchange_hash));
    // The hash and the keys remain right, so the signature is the one thing at which the client
    // can stumble.
    if (signs_wrongly) signature.back() ^= 1;
    Bytes reply;
    BlobWriter(reply).u8(31).string(host_key.public_key().blob()).string(share).string(signature);
    co_await send(reply);
    if (!before_new_keys.empty()) co_await send(before_new_keys);
    co_await send(Bytes{21});
    // The message just sent still went out under the old keys. The reading side has to wait until
    // the client has sent the same message, as packets before it use the old keys too.
    change_keys(writer_, Direction::out, secret, exchange_hash);

    EXPECT_EQ(co_await receive(), Bytes{21});
    change_keys(reader_, Direction::in, secret, exchange_hash);
  }

  /// Everything before sign-in.
  Task<> open() {
    co_await greet();
    co_await send_init();
    co_await exchange_keys();
  }

  /// Confirms the sign-in, and compresses all that follows.
  Task<> confirm_sign_in() {
    // Must leave before compression starts, since the client begins to decompress after it. The
    // reading side isn't changed.
    co_await send(Bytes{52});
    writer_.start_compression();
  }

  const std::string identification = "SSH-2.0-Scripted";

 private:
  Task<> fill() {
    size_t count = test::must(co_await stream_->read_some(reader_.room()));
    // A closed stream would otherwise keep receive and stay_silent looping forever.
    if (count == 0) throw std::runtime_error("The client has gone");
    reader_.filled(count);
  }

  void change_keys(auto& half, Direction direction, ByteView secret, ByteView exchange_hash) {
    // Keys are derived from the client's point of view: what the server sends is what the client
    // receives, so the direction is swapped for derive_keys but not for the cipher.
    auto clients = direction == Direction::out ? Direction::in : Direction::out;
    const CipherAlgorithm& cipher = cipher_algorithms().front();
    auto keys = derive_keys("SHA256", secret, exchange_hash, session_id_, clients, cipher, nullptr);
    half.change_keys(cipher.make(direction, keys, nullptr));
    // Under strict key exchange, packet numbers start from zero with each new set of keys. Both
    // sides must do this at the same message, or the next packet can't be verified.
    if (strict) half.restart_sequence();
  }

  std::unique_ptr<ByteStream> stream_;
  PacketReader reader_;
  PacketWriter writer_;
  std::string client_identification_;
  Bytes own_init_, session_id_;
};

}  // namespace vostel::wire::ssh
