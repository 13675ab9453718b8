#pragma once

#include <array>
#include <optional>

#include "base/secret.h"
#include "crypto/key32.h"

namespace vostel::crypto {

using Nonce = std::array<uint8_t, 12>;

/// An encrypted value: the ciphertext with its 16-byte tag, and the nonce.
struct Sealed {
  Bytes bytes;
  Nonce nonce;
};

/// Encrypts with ChaCha20-Poly1305 (RFC 8439) and a new random nonce. `bound_to` is the associated data:
/// decrypting requires the same text.
Sealed seal(ByteView plain, const Key32& key, std::string_view bound_to);

/// For formats whose associated data contains the nonce. Use a new random nonce for every call: using one
/// twice with the same key reveals the key stream.
Bytes seal(ByteView plain, const Key32& key, std::string_view bound_to, const Nonce& fresh);

/// Decrypts a value. A wrong key, another `bound_to` and changed bytes all cause the same error.
Result<SecretBytes, CryptoError> open(const Sealed& sealed, const Key32& key, std::string_view bound_to);

/// Decrypts a key; fails unless it has 32 bytes.
Result<Key32, CryptoError> open_key(const Sealed& sealed, const Key32& key, std::string_view bound_to);

/// An encrypted value in the form that records and rows store: two texts in standard base64.
struct SealedText {
  std::string ciphertext, nonce;
};
SealedText to_text(const Sealed& sealed);

/// What is wrong with the two texts; callers have their own error texts.
enum class SealedTextFault { ciphertext_encoding, nonce_encoding, nonce_length };
Result<Sealed, SealedTextFault> from_text(const SealedText& text);

/// The same in single steps, for records whose readers must decode all texts before they check lengths.
Result<Bytes, CryptoError> decode_base64(std::string_view text);
std::optional<Nonce> nonce_from(ByteView bytes);  ///< returns nothing unless there are 12 bytes

/// The reason in error texts about invalid base64.
inline constexpr std::string_view base64_fault = "not canonical base64";

}  // namespace vostel::crypto
