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

/// False for a signature of another length and for public keys that aren't sound points, too.
bool verify(ByteView signature, ByteView message, const PublicKey& signer);

/// The same for a public key and a signature in standard base64; a text that isn't counts as not signed.
bool verify_text(std::string_view signature, ByteView message, std::string_view signer);

/// Whether the bytes are a point that an Ed25519 key can have.
bool is_signing_public_key(const PublicKey& bytes);

/// An X25519 key (RFC 7748).
class ExchangeKey {
 public:
  explicit ExchangeKey(Key32 secret);
  const PublicKey& public_key() const { return public_key_; }
  const Key32& secret() const { return secret_; }
  /// The secret shared with the peer: derive keys from it, don't use it as one. Refuses the few public keys
  /// that would give everybody the same secret.
  Result<Key32, CryptoError> agree(const PublicKey& peer) const;

 private:
  Key32 secret_;
  PublicKey public_key_;
};

}  // namespace vostel::crypto
