/*
 * Wraps libsodium's Ed25519 signatures and X25519 key agreement. Both key classes compute the
 * public key once, in the constructor, and keep the secret in a Key32. Signing rebuilds
 * libsodium's longer secret key for each call and wipes it on return.
 */
#include "crypto/key_pairs.h"

#include <sodium.h>

#include "base/encoding.h"

namespace vostel::crypto {
namespace {

/// libsodium's form of a secret key: the seed, followed by the public key.
struct ExpandedKey {
  uint8_t bytes[crypto_sign_SECRETKEYBYTES];
  ~ExpandedKey() { sodium_memzero(bytes, sizeof bytes); }
};

}  // namespace

SigningKey::SigningKey(Key32 seed) : seed_(std::move(seed)) {
  ExpandedKey expanded;
  crypto_sign_seed_keypair(public_key_.data(), expanded.bytes, seed_.view().data());
}

Signature SigningKey::sign(ByteView message) const {
  ExpandedKey expanded;
  // The inner copy fills bytes 0 to 31 with the seed and returns the position where the public key
  // must follow.
  std::ranges::copy(public_key_, std::ranges::copy(seed_.view(), expanded.bytes).out);
  Signature signature;
  crypto_sign_detached(signature.data(), nullptr, message.data(), message.size(), expanded.bytes);
  return signature;
}

bool verify(ByteView signature, ByteView message, const PublicKey& signer) {
  // The length is tested first because libsodium reads 64 bytes whatever the view's size.
  return signature.size() == crypto_sign_BYTES &&
         crypto_sign_verify_detached(signature.data(), message.data(), message.size(), signer.data()) == 0;
}

bool verify_text(std::string_view signature, ByteView message, std::string_view signer) {
  auto key = from_base64(signer).and_then(exactly<32>);
  auto bytes = from_base64(signature);
  return key && bytes && verify(*bytes, message, *key);
}

bool is_signing_public_key(const PublicKey& bytes) {
  return crypto_core_ed25519_is_valid_point(bytes.data());
}

ExchangeKey::ExchangeKey(Key32 secret) : secret_(std::move(secret)) {
  crypto_scalarmult_base(public_key_.data(), secret_.view().data());
}

Result<Key32, CryptoError> ExchangeKey::agree(const PublicKey& peer) const {
  std::array<uint8_t, Key32::length> shared;
  // libsodium reports failure when the shared secret is all zeros, as it is for small-order peer
  // keys.
  if (crypto_scalarmult(shared.data(), secret_.view().data(), peer.data()) != 0)
    return refuse(Kind::key_derivation_failed, "Peer public key is not contributory (small-order point)");
  return Key32(std::move(shared));
}

}  // namespace vostel::crypto
