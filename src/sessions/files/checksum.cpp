/*
 * Hashes bytes piece by piece with OpenSSL: the constructor starts a SHA-256, add() feeds it and
 * finish() ends it.
 */
#include "sessions/files/checksum.h"

#include <openssl/evp.h>

namespace vostel::sessions {

Checksum::Checksum() : state_(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
  static const EVP_MD* sha256 = EVP_MD_fetch(nullptr, "SHA256", nullptr);  // once: the lookup is slow
  if (!EVP_DigestInit_ex2(state_.get(), sha256, nullptr)) throw std::runtime_error("OpenSSL has no SHA-256");
}

void Checksum::add(ByteView bytes) { EVP_DigestUpdate(state_.get(), bytes.data(), bytes.size()); }

// Ends the hash, so neither add() nor finish() may follow.
crypto::Digest Checksum::finish() {
  crypto::Digest digest;
  EVP_DigestFinal_ex(state_.get(), digest.data(), nullptr);
  return digest;
}

}  // namespace vostel::sessions
