/*
 * Performs the transport's key exchanges, the first and the later ones. Each runs from
 * begin_key_exchange(), which queues our offer, through agree_on_secrets(), which computes the
 * shared secret and checks the server's signature, to change_keys(), called once per direction.
 * own_init_ and server_init_ record which side is still in the exchange. While own_init_ is set,
 * ordinary messages are held back, and release_held_messages() queues them under the new keys.
 */
#include "rt/threads.h"
#include "wire/ssh/transport_state.h"

namespace vostel::wire::ssh {
namespace {

// The messages of the exchanges themselves (RFC 4253, 5656 and 4419 give the numbers their meanings).
constexpr uint8_t share_number = 30, reply_number = 31;
constexpr uint8_t group_request_number = 34, group_number = 31, group_share_number = 32,
                  group_reply_number = 33;

/// Names in the list of key exchange algorithms that announce extensions instead of an algorithm.
constexpr std::string_view client_signs[] = {"ext-info-c", "kex-strict-c-v00@openssh.com"};
constexpr std::string_view strict_server_sign = "kex-strict-s-v00@openssh.com";

/// Runs a step of the key agreement, on another thread if it takes long. The step must own all that it uses.
template <class Step>
Task<std::invoke_result_t<Step>> compute(const KeyAgreement& agreement, Step step) {
  if (agreement.takes_long()) co_return co_await rt::run_blocking(std::move(step));
  co_return step();
}

}  // namespace

void Transport::State::renew_keys() {
  // Our half ends before the server's: own_init_ is cleared while server_init_ still waits for the
  // server's new keys. Testing just one would allow a second exchange in that gap.
  if (own_init_.empty() && server_init_.empty()) begin_key_exchange();
}

void Transport::State::begin_key_exchange() {
  KeyExchangeInit init = offer_;
  // The session id is empty until the first exchange, the one in which these names are sent.
  // offer_ stays without them, so agree() doesn't see them as algorithms.
  if (session_id.empty())
    init.key_exchanges.insert(init.key_exchanges.end(), std::begin(client_signs), std::end(client_signs));
  own_init_ = init.write();
  keys_asked_for_ = Clock::now();
  send_own(own_init_);
}

Task<Result<>> Transport::State::first_key_exchange() {
  server_init_ = to_bytes(CO_TRY(co_await receive_own(KeyExchangeInit::number)));
  auto server = CO_TRY(KeyExchangeInit::read(server_init_));
  strict_ = std::ranges::count(server.key_exchanges, strict_server_sign) > 0;
  // 1 means that the KeyExchangeInit was the first packet. receive_own() let ignorable messages
  // pass, as strict_ wasn't known yet; one of them makes this 2.
  if (strict_ && reader_.sequence() != 1)
    co_return fail(Error::Kind::protocol, "The server sent data before the key exchange");
  co_return co_await exchange_keys();
}

Task<Result<>> Transport::State::exchange_keys() {
  if (!exchanging_keys()) begin_key_exchange();
  auto agreed = CO_TRY(agree(offer_, CO_TRY(KeyExchangeInit::read(server_init_))));
  if (agreed.server_guessed_wrong) CO_TRY(co_await receive_own(std::nullopt));

  Secrets secrets = CO_TRY(co_await agree_on_secrets(agreed));
  if (session_id.empty()) session_id = secrets.exchange_hash;

  constexpr uint8_t new_keys[] = {new_keys_number};
  // Must be the last message under the old keys, so it is queued before the writer changes over.
  send_own(new_keys);
  change_keys(writer_, agreed.out, secrets, Direction::out);
  own_init_.clear();
  release_held_messages();

  CO_TRY(co_await receive_own(new_keys_number));
  change_keys(reader_, agreed.in, secrets, Direction::in);
  // While this is set, next() leaves packets alone, so it is cleared after the reader has its new
  // keys.
  server_init_.clear();
  keys_made_ = Clock::now();
  co_return Result<>();
}

Task<Result<Transport::State::Secrets>> Transport::State::agree_on_secrets(const Agreement& agreed) {
  uint8_t share_message = share_number, reply_message = reply_number;
  std::shared_ptr<KeyAgreement> agreement;
  Bytes group;  // an additional part of the exchange hash, if the server chose the group
  if (agreed.key_exchange->make) {
    agreement = agreed.key_exchange->make();
  } else {
    GroupSizes sizes;
    BlobWriter(group).u32(sizes.least).u32(sizes.preferred).u32(sizes.most);
    Bytes request{group_request_number};
    append(request, group);
    send_own(request);
    BlobReader in(CO_TRY(co_await receive_own(group_number)).subspan(1));
    ByteView prime = in.string(), generator = in.string();
    // The hash needs the three sizes, the prime and the generator in this order. Copying them also
    // keeps them beyond the next read.
    BlobWriter(group).string(prime).string(generator);
    agreement = CO_TRY(make_group_agreement(prime, generator, sizes));
    share_message = group_share_number;
    reply_message = group_reply_number;
  }

  // The step shares ownership of the agreement, since it may run on another thread.
  Bytes own_share = co_await compute(*agreement, [agreement] { return agreement->share(); });
  Bytes message{share_message};
  BlobWriter(message).string(own_share);
  send_own(message);

  BlobReader in(CO_TRY(co_await receive_own(reply_message)).subspan(1));
  // These views point into the reader's buffer and are used until the signature is checked, so
  // nothing may read from the stream before then.
  ByteView key_blob = in.string(), server_share = in.string(), signature = in.string();
  if (!in.ok()) co_return fail(Error::Kind::protocol, "The server's key exchange reply is too short");
  auto key = PublicKey::from_blob(key_blob);
  if (!key) co_return fail(Error::Kind::protocol, "The server's host key is not valid: " + key.error().text);
  if (host_key && *key != *host_key)
    co_return fail(Error::Kind::host_key_changed, "The server changed its host key during the connection");

  SecretBytes secret = CO_TRY(co_await compute(
      *agreement, [agreement, share = to_bytes(server_share)] { return agreement->agree(share); }));
  Bytes hashed;
  BlobWriter(hashed)
      .string(options_.identification)
      .string(server_identification)
      .string(own_init_)
      .string(server_init_)
      .string(key_blob)
      .bytes(group)
      .string(own_share)
      .string(server_share);
  const char* digest = agreed.key_exchange->digest;
  Bytes exchange_hash = hash(digest, {hashed, secret});
  if (!key->verify(agreed.host_key, exchange_hash, signature))
    co_return fail(Error::Kind::bad_signature, "The server could not prove that it owns its host key");
  // Stored after the check, so host_key() gives a key whose ownership was proved.
  if (!host_key) host_key = std::move(*key);
  co_return Secrets{digest, std::move(secret), std::move(exchange_hash)};
}

template <class Half>
void Transport::State::change_keys(Half& half, const Agreement::OneWay& way, const Secrets& secrets,
                                   Direction direction) {
  auto keys = derive_keys(secrets.digest, secrets.secret, secrets.exchange_hash, session_id, direction,
                          *way.cipher, way.mac);
  half.change_keys(way.cipher->make(direction, keys, way.mac));
  if (strict_) half.restart_sequence();
  // Compression that waits for the sign-in gives now = false and later = true in the first
  // exchange, and signed_in() starts it. In an exchange after the sign-in, now is true and it
  // starts along with the keys.
  bool now = way.compression->compresses && (signed_in_ || !way.compression->after_sign_in);
  bool later = way.compression->compresses && !now;
  (direction == Direction::out ? compress_after_sign_in_ : decompress_after_sign_in_) = later;
  if (now) half.start_compression();
}

void Transport::State::release_held_messages() {
  Bytes held = std::exchange(held_, {});
  // Added directly: wake_writer() has already counted these bytes as held.
  for (BlobReader in(held); in.left() > 0;) writer_.add(in.string());
  something_to_write_.cancel();
}

}  // namespace vostel::wire::ssh
