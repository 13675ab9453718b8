#pragma once

#include <array>

#include "crypto/key32.h"

namespace vostel::crypto {

using Salt = std::array<uint8_t, 16>;

struct Argon2Cost {
  uint32_t memory_kib, passes, lanes;
  bool operator==(const Argon2Cost&) const = default;
};

/// The cost of deriving a key from a new password.
inline constexpr Argon2Cost new_password_cost{.memory_kib = 262144, .passes = 3, .lanes = 2};

/// Rejects a new password that is too short. Functions that seal with a new password do so too; call this
/// first if something slow precedes them. `name` is for the error.
Result<void> check_new_password(std::string_view password, std::string_view name = "A password");

/// Argon2id (RFC 9106). Takes up to some seconds, and `memory_kib` of memory: run it on the blocking pool,
/// one at a time. The caller must limit a cost that comes from an untrusted source.
Result<Key32, CryptoError> derive_from_password(std::string_view password, const Salt& salt, Argon2Cost cost);

}  // namespace vostel::crypto
