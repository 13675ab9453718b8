/*
 * Decrypts a complete buffer in one pass through OpenSSL, after checking the sizes that OpenSSL
 * would otherwise take on trust from bare pointers.
 */
#include "wire/keys/cipher.h"

#include "wire/keys/openssl.h"

namespace vostel::wire {

std::optional<SecretBytes> decrypt(const EVP_CIPHER* cipher, ByteView key, ByteView iv, ByteView data,
                                   ByteView tag) {
  if (key.size() < size_t(EVP_CIPHER_get_key_length(cipher)) ||
      iv.size() < size_t(EVP_CIPHER_get_iv_length(cipher)) ||
      data.size() % size_t(EVP_CIPHER_get_block_size(cipher)) != 0 || data.empty() ||
      data.size() > INT_MAX / 2)
    return {};

  CipherContext context(EVP_CIPHER_CTX_new());
  SecretBytes plain{Bytes(data.size())};
  int size = 0, last = 0;
  // Padding stays in the output for the caller to check. A tag must be set before the final call,
  // which compares it. Without one, as with CBC, a wrong key yields wrong bytes rather than
  // nothing.
  if (EVP_DecryptInit_ex(context.get(), cipher, nullptr, key.data(), iv.data()) != 1 ||
      EVP_CIPHER_CTX_set_padding(context.get(), 0) != 1 ||
      (!tag.empty() && EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_SET_TAG, int(tag.size()),
                                           const_cast<uint8_t*>(tag.data())) != 1) ||
      EVP_DecryptUpdate(context.get(), plain.data(), &size, data.data(), int(data.size())) != 1 ||
      EVP_DecryptFinal_ex(context.get(), plain.data() + size, &last) != 1)
    return {};
  return plain;
}

}  // namespace vostel::wire
