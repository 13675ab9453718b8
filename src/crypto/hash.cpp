/*
 * Wraps libsodium's SHA-256 and HMAC-SHA256, and derives keys with two chained HMAC calls.
 */
#include "crypto/hash.h"

#include <sodium.h>

#include "base/encoding.h"

namespace vostel::crypto {

Digest sha256(ByteView bytes) {
  Digest digest;
  crypto_hash_sha256(digest.data(), bytes.data(), bytes.size());
  return digest;
}

std::string sha256_hex(ByteView bytes) { return to_hex(sha256(bytes)); }

Digest hmac_sha256(ByteView key, std::initializer_list<ByteView> parts) {
  Digest digest;
  crypto_auth_hmacsha256_state state;
  crypto_auth_hmacsha256_init(&state, key.data(), key.size());
  // Part boundaries leave no trace: "ab", "c" and "a", "bc" give the same digest.
  for (auto part : parts) crypto_auth_hmacsha256_update(&state, part.data(), part.size());
  crypto_auth_hmacsha256_final(&state, digest.data());
  sodium_memzero(&state, sizeof state);
  return digest;
}

Key32 derive_key(ByteView secret, std::string_view purpose, ByteView salt) {
  constexpr uint8_t first_block[] = {1};  // 32 bytes need only one block
  // The salt is the HMAC key and the secret the message; the result then keys the second call.
  Key32 extracted(hmac_sha256(salt, {secret}));
  return Key32(hmac_sha256(extracted, {as_bytes(purpose), first_block}));
}

}  // namespace vostel::crypto
