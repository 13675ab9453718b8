#pragma once

#include <string>

#include "base/result.h"

namespace vostel::crypto {

/// Why a cryptographic operation failed. Commands return `user_text()`; the log gets `description()`. Neither
/// ever contains key material.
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
    out_of_memory,  ///< for processing a password
  };

  Kind kind;
  std::string detail;            ///< a key's name, for kinds that concern one key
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
