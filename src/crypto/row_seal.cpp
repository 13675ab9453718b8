/*
 * Protects values in database rows in two ways: a MAC over a row's fields reveals changes, and
 * sealed columns hide their text as well. Writing and checking must use the same key, label or
 * binding text, and fields, or the value is reported as tampered. The e-mail hash uses the same
 * keyed function, with its own label.
 */
#include "crypto/row_seal.h"

#include <fmt/format.h>

#include "base/encoding.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "crypto/labels.h"

namespace vostel::crypto {
namespace {

std::unexpected<Tampered> tampered(std::string detail) {
  return std::unexpected(Tampered{std::move(detail)});
}

}  // namespace

std::string row_mac(const Key32& key, std::string_view label, const RowFields& fields) {
  return to_base64(hmac_sha256(key, {as_bytes(label), fields.bytes()}));
}

Result<void, Tampered> verify_row_mac(const Key32& key, std::string_view label, const RowFields& fields,
                                      std::string_view mac) {
  auto stored = from_base64(mac);
  if (!stored) return tampered(fmt::format("Invalid MAC encoding for {}: {}", label, base64_fault));
  // The MAC is computed again from the row's present fields. The comparison takes constant time,
  // so its duration doesn't tell how much of a wrong MAC matches.
  if (!equal_in_constant_time(*stored, hmac_sha256(key, {as_bytes(label), fields.bytes()})))
    return tampered(fmt::format("MAC verification failed for {}", label));
  return {};
}

std::string email_lookup_hash(const Key32& key, std::string_view email) {
  std::string address(trimmed(email));
  // Outer white space and the case of ASCII letters don't change the hash. Changing this
  // normalization would make stored hashes unfindable.
  std::ranges::transform(address, address.begin(), ascii_lower);
  return to_base64(hmac_sha256(key, {as_bytes(label::email_lookup), as_bytes(address)}));
}

SealedText seal_column(std::string_view plain, const Key32& key, std::string_view bound_to) {
  return to_text(seal(as_bytes(plain), key, bound_to));
}

Result<SecureString, Tampered> open_column(const SealedText& column, const Key32& key,
                                           std::string_view bound_to) {
  auto sealed = from_text(column);
  if (!sealed) {
    // Each case returns, because the code below reads the value of `sealed`, which doesn't exist
    // after a fault.
    switch (sealed.error()) {
      case SealedTextFault::ciphertext_encoding:
        return tampered(fmt::format("Invalid ciphertext encoding: {}", base64_fault));
      case SealedTextFault::nonce_encoding:
        return tampered(fmt::format("Invalid nonce encoding: {}", base64_fault));
      case SealedTextFault::nonce_length:
        return tampered("Invalid nonce length");
    }
  }
  auto plain = open(*sealed, key, bound_to);
  if (!plain) return tampered(plain.error().description());
  // Decryption proves who sealed the bytes, not that they are text, so this is checked before they
  // are handed out as a string.
  if (!is_utf8(*plain)) return tampered("Invalid UTF-8 payload: not UTF-8 text");
  return SecureString::copy_of(as_text(*plain));
}

}  // namespace vostel::crypto
