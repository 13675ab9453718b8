/*
 * Turns a CryptoError into text by using its kind as the index into a table of format strings, one
 * for the log and one for the user.
 */
#include "crypto/error.h"

#include <fmt/format.h>

namespace vostel::crypto {
namespace {

// A new Kind needs a row at the same position; otherwise later kinds get the wrong text or read
// past the end.
struct Texts {
  const char* description;
  const char* user;
};

/// In the order of CryptoError::Kind.
constexpr Texts texts[] = {
    {"Encryption failed: {}", "Encryption failed."},
    {"Decryption failed: {}", "Decryption failed. The password may be incorrect."},
    {"Invalid key length: expected {}, got {}", "Invalid key length: expected {} bytes, got {}."},
    {"Key not found: {}", "Key '{}' not found."},
    {"Key not loaded: {}", "Key '{}' is not loaded. Please log in first."},
    {"Invalid key: {}", "Invalid key: {}"},
    {"Invalid nonce: {}", "Invalid nonce: {}"},
    {"Argon2 error: {}", "Password processing failed."},
    {"Key derivation failed: {}", "Key derivation failed."},
    {"Invalid ciphertext format: {}", "Invalid ciphertext format: {}"},
    {"Base64 decoding failed: {}", "Base64 decoding failed: {}"},
    {"Recovery key error: {}", "Recovery key operation failed."},
    {"Vault error: {}", "Vault operation failed."},
    {"Out of memory: {}", "There is not enough free memory to process the password. Close other programs."},
};

// Lengths 32 and 16 give "expected 32, got 16"; other kinds fill in the detail. fmt ignores an
// unused argument, so a user text without a placeholder leaves the detail out.
std::string fill(const char* text, const CryptoError& error) {
  if (error.kind == Kind::invalid_key_length)
    return fmt::format(fmt::runtime(text), error.expected, error.got);
  return fmt::format(fmt::runtime(text), error.detail);
}

}  // namespace

std::string CryptoError::user_text() const { return fill(texts[static_cast<size_t>(kind)].user, *this); }
std::string CryptoError::description() const {
  return fill(texts[static_cast<size_t>(kind)].description, *this);
}

}  // namespace vostel::crypto
