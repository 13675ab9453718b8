#pragma once

#include <array>

#include "crypto/key32.h"

namespace vostel::crypto {

using Salt = std::array<uint8_t, 16>;

struct Argon2Cost {
  uint32_t memory_kib, passes, lanes;
  bool operator==(const Argon2Cost&) const = default;
};

/// Argon2id (RFC 9106). Takes up to some seconds, and `memory_kib` of memory: run it on the blocking pool,
/// one at a time. The caller must limit a cost that comes from an untrusted source.
Result<Key32, CryptoError> derive_from_password(std::string_view password, const Salt& salt, Argon2Cost cost);

}  // namespace vostel::crypto
