/*
 * Reads the older PEM keys, whose armor may carry a header with cipher and initialization vector.
 * If it does, decrypt_body() derives a key from the passphrase and decrypts the body; OpenSSL then
 * parses the DER, and the result is converted to a PrivateKey.
 */
#include "wire/keys/pem_format.h"

#include <algorithm>

#include "base/encoding.h"
#include "wire/keys/cipher.h"
#include "wire/keys/private_key_parts.h"

namespace vostel::wire {
namespace {

using Kind = KeyError::Kind;

constexpr std::pair<std::string_view, const EVP_CIPHER* (*)()> pem_ciphers[] = {
    {"AES-128-CBC", EVP_aes_128_cbc},
    {"AES-192-CBC", EVP_aes_192_cbc},
    {"AES-256-CBC", EVP_aes_256_cbc},
    {"DES-EDE3-CBC", EVP_des_ede3_cbc},
};

Result<SecretBytes, KeyError> decrypt_body(const Armor& armor, std::string_view passphrase) {
  // The header has the form "AES-128-CBC,<hex digits>". Without a comma the vector is empty and
  // fails the size test below.
  size_t comma = std::min(armor.dek_info.find(','), armor.dek_info.size());
  auto cipher = std::ranges::find(pem_ciphers, armor.dek_info.substr(0, comma),
                                  &std::pair<std::string_view, const EVP_CIPHER* (*)()>::first);
  if (cipher == std::end(pem_ciphers))
    return fail(Kind::unsupported, "The key is encrypted in a way that is not supported.");
  auto iv = from_hex(armor.dek_info.substr(std::min(comma + 1, armor.dek_info.size())));
  // The size must be right before the derivation, which reads 8 bytes of the vector as its salt.
  if (!iv || iv->size() != size_t(EVP_CIPHER_get_iv_length(cipher->second()))) return damaged();

  // The first 8 bytes of the initialization vector are also the salt.
  SecretBytes key{Bytes(EVP_MAX_KEY_LENGTH)};
  // One round of MD5. No vector is derived, since the header gives it.
  EVP_BytesToKey(cipher->second(), EVP_md5(), iv->data(), as_bytes(passphrase).data(), int(passphrase.size()),
                 1, key.data(), nullptr);
  auto plain = decrypt(cipher->second(), key, *iv, armor.body);
  if (!plain) return damaged();
  return std::move(*plain);
}

}  // namespace

Result<PrivateKey, KeyError> read_pem_key(const Armor& armor, std::optional<std::string_view> passphrase) {
  // Every label that doesn't start with "RSA" counts as EC, so callers must refuse other kinds
  // first.
  int type = armor.label.starts_with("RSA") ? EVP_PKEY_RSA : EVP_PKEY_EC;
  bool encrypted = !armor.dek_info.empty();
  // Owns the bytes that `der` views, so it must outlive the parsing.
  SecretBytes decrypted;
  ByteView der = armor.body;
  if (encrypted) {
    if (!passphrase) return needs_passphrase();
    der = decrypted = TRY(decrypt_body(armor, *passphrase));
  }

  // Bytes after the key, such as the cipher's padding, are ignored.
  const uint8_t* at = der.data();
  EvpKey key = own(d2i_PrivateKey(type, nullptr, &at, long(der.size())));
  // A wrong passphrase leaves noise that hardly ever parses as a key of the expected type.
  if (!key || EVP_PKEY_get_base_id(key.get()) != type) return encrypted ? wrong_passphrase() : damaged();
  return PrivateKeyParts::from(key.get(), {});
}

}  // namespace vostel::wire
