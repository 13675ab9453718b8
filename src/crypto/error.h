#pragma once

#include <string>

#include "base/result.h"

namespace vostel::crypto {

/// Why a key, a seal or a derivation failed, told twice: `user_text()` is what a command answers,
/// `description()` what the log may know. Neither ever holds key material.
struct CryptoError {
  enum class Kind {
    encryption_failed,
    decryption_failed,
    invalid_key_length,
    key_not_found,
    key_not_loaded,
    invalid_key,
    invalid_nonce,
    argon2,
    key_derivation_failed,
    invalid_ciphertext,
    base64_decode,
    recovery_key,
    vault,
  };

  Kind kind;
  std::string detail;            ///< a key's name for the kinds that speak of one
  size_t expected = 0, got = 0;  ///< bytes, for invalid_key_length

  std::string user_text() const;
  std::string description() const;
  operator Error() const { return {user_text(), description()}; }
};

/// `return refuse(Kind::invalid_nonce, "…");`
using Kind = CryptoError::Kind;
inline std::unexpected<CryptoError> refuse(Kind kind, std::string detail) {
  return std::unexpected(CryptoError{kind, std::move(detail)});
}

}  // namespace vostel::crypto
