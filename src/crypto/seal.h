#pragma once

#include <array>
#include <optional>

#include "base/secret.h"
#include "crypto/key32.h"

namespace vostel::crypto {

using Nonce = std::array<uint8_t, 12>;

/// What a seal gives: the ciphertext with its 16-byte tag, and the nonce that it was made with.
struct Sealed {
  Bytes bytes;
  Nonce nonce;
};

/// ChaCha20-Poly1305 (RFC 8439) under a fresh random nonce. `bound_to` is the associated data: the seal opens
/// only for who names the same text.
Sealed seal(ByteView plain, const Key32& key, std::string_view bound_to);

/// For formats whose associated data names the nonce. Draw a new one for every seal: a second use under the
/// same key gives the key stream away.
Bytes seal(ByteView plain, const Key32& key, std::string_view bound_to, const Nonce& fresh);

/// A wrong key, another `bound_to` and changed bytes all give the same error.
Result<SecretBytes, CryptoError> open(const Sealed& sealed, const Key32& key, std::string_view bound_to);

/// Opens a sealed key; one that isn't 32 bytes is refused.
Result<Key32, CryptoError> open_key(const Sealed& sealed, const Key32& key, std::string_view bound_to);

/// A sealed value as records and rows carry it: two texts in standard base64.
struct SealedText {
  std::string ciphertext, nonce;
};
SealedText to_text(const Sealed& sealed);

/// What is wrong with the two texts; each record has its own words for it.
enum class SealedTextFault { ciphertext_encoding, nonce_encoding, nonce_length };
Result<Sealed, SealedTextFault> from_text(const SealedText& text);

/// The same in single steps, for records whose readers look at all texts before they look at lengths.
Result<Bytes, CryptoError> decode_base64(std::string_view text);
std::optional<Nonce> nonce_from(ByteView bytes);  ///< nothing unless it is 12 bytes

/// What the texts about bad base64 say after their colon.
inline constexpr std::string_view base64_fault = "not canonical base64";

}  // namespace vostel::crypto
