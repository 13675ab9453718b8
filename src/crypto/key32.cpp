/*
 * Makes keys from random bytes or from given ones, checking the length before taking a fixed
 * 32-byte span.
 */
#include "crypto/key32.h"

#include "base/random.h"

namespace vostel::crypto {

Key32 Key32::random() { return Key32(random_array<length>()); }

Result<Key32, CryptoError> Key32::from(ByteView bytes) {
  if (bytes.size() != length)
    return std::unexpected(CryptoError{Kind::invalid_key_length, {}, length, bytes.size()});
  return Key32(bytes.first<length>());
}

}  // namespace vostel::crypto
