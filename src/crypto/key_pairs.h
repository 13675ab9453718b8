#pragma once

#include <array>

#include "crypto/key32.h"

namespace vostel::crypto {

using PublicKey = std::array<uint8_t, 32>;
using Signature = std::array<uint8_t, 64>;

/// An Ed25519 key (RFC 8032). Only its seed is ever stored.
class SigningKey {
 public:
  explicit SigningKey(Key32 seed);
  const PublicKey& public_key() const { return public_key_; }
  const Key32& secret() const { return seed_; }  ///< the seed
  Signature sign(ByteView message) const;

 private:
  Key32 seed_;
  PublicKey public_key_;
};

/// Also returns false for a signature of the wrong length, and for an invalid public key.
bool verify(ByteView signature, ByteView message, const PublicKey& signer);

/// The same for a public key and a signature in standard base64; returns false for other texts.
bool verify_text(std::string_view signature, ByteView message, std::string_view signer);

/// Whether the bytes are a valid Ed25519 public key.
bool is_signing_public_key(const PublicKey& bytes);

/// An X25519 key (RFC 7748).
class ExchangeKey {
 public:
  explicit ExchangeKey(Key32 secret);
  const PublicKey& public_key() const { return public_key_; }
  const Key32& secret() const { return secret_; }
  /// Returns the secret shared with the peer. Derive keys from it instead of using it as a key. Rejects the
  /// few public keys for which the secret would always be the same.
  Result<Key32, CryptoError> agree(const PublicKey& peer) const;

 private:
  Key32 secret_;
  PublicKey public_key_;
};

}  // namespace vostel::crypto
