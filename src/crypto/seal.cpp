/*
 * Encrypts and decrypts values with libsodium's ChaCha20-Poly1305, and converts the results to and
 * from base64 texts. The seal without a nonce parameter draws a random one and passes it to the
 * other, so both produce the same format. The nonce isn't secret and travels beside the
 * ciphertext, because opening needs it again.
 */
#include "crypto/seal.h"

#include <sodium.h>

#include "base/encoding.h"
#include "base/random.h"

namespace vostel::crypto {
namespace {

// Runs during static initialization. The value is never read; the call is what matters.
[[maybe_unused]] const int ready = sodium_init();  // selects the fastest code for this processor

constexpr size_t tag_length = crypto_aead_chacha20poly1305_ietf_ABYTES;

}  // namespace

Sealed seal(ByteView plain, const Key32& key, std::string_view bound_to) {
  auto nonce = random_array<std::tuple_size_v<Nonce>>();
  return {seal(plain, key, bound_to, nonce), nonce};
}

Bytes seal(ByteView plain, const Key32& key, std::string_view bound_to, const Nonce& fresh) {
  // The tag follows the ciphertext, so a 32-byte key becomes 48 bytes.
  Bytes sealed(plain.size() + tag_length);
  // The null pointers stand for the output length, which is known already, and for a secret nonce,
  // which this cipher doesn't use.
  crypto_aead_chacha20poly1305_ietf_encrypt(sealed.data(), nullptr, plain.data(), plain.size(),
                                            as_bytes(bound_to).data(), bound_to.size(), nullptr, fresh.data(),
                                            key.view().data());
  return sealed;
}

Result<SecretBytes, CryptoError> open(const Sealed& sealed, const Key32& key, std::string_view bound_to) {
  // Shorter input can't hold a tag, and the unsigned subtraction below would wrap around: 15 - 16
  // becomes a huge size. Exactly 16 bytes are valid and open to an empty value.
  if (sealed.bytes.size() >= tag_length) {
    SecretBytes plain(Bytes(sealed.bytes.size() - tag_length));
    // The result is 0 if the tag matches; otherwise the buffer is dropped and no plaintext gets
    // out.
    if (crypto_aead_chacha20poly1305_ietf_decrypt(
            plain.data(), nullptr, nullptr, sealed.bytes.data(), sealed.bytes.size(),
            as_bytes(bound_to).data(), bound_to.size(), sealed.nonce.data(), key.view().data()) == 0)
      return plain;
  }
  return refuse(Kind::decryption_failed, "Authentication tag invalid or wrong key");
}

Result<Key32, CryptoError> open_key(const Sealed& sealed, const Key32& key, std::string_view bound_to) {
  return Key32::from(TRY(open(sealed, key, bound_to)));
}

SealedText to_text(const Sealed& sealed) { return {to_base64(sealed.bytes), to_base64(sealed.nonce)}; }

// Both texts are decoded before the nonce's length is checked, so with several faults the
// ciphertext's encoding is reported first.
Result<Sealed, SealedTextFault> from_text(const SealedText& text) {
  auto bytes = from_base64(text.ciphertext);
  if (!bytes) return std::unexpected(SealedTextFault::ciphertext_encoding);
  auto nonce_bytes = from_base64(text.nonce);
  if (!nonce_bytes) return std::unexpected(SealedTextFault::nonce_encoding);
  auto nonce = nonce_from(*nonce_bytes);
  if (!nonce) return std::unexpected(SealedTextFault::nonce_length);
  return Sealed{std::move(*bytes), *nonce};
}

Result<Bytes, CryptoError> decode_base64(std::string_view text) {
  auto bytes = from_base64(text);
  if (!bytes) return refuse(Kind::base64_decode, std::string(base64_fault));
  return std::move(*bytes);
}

std::optional<Nonce> nonce_from(ByteView bytes) {
  Nonce nonce;
  if (bytes.size() != nonce.size()) return {};
  std::ranges::copy(bytes, nonce.begin());
  return nonce;
}

}  // namespace vostel::crypto
