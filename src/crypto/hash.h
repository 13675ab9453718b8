#pragma once

#include <array>
#include <initializer_list>
#include <string>

#include "crypto/key32.h"

namespace vostel::crypto {

using Digest = std::array<uint8_t, 32>;

Digest sha256(ByteView bytes);
std::string sha256_hex(ByteView bytes);  ///< lower case

/// HMAC-SHA256 (RFC 2104) over the concatenated parts.
Digest hmac_sha256(ByteView key, std::initializer_list<ByteView> parts);

/// HKDF's default salt.
inline constexpr std::array<uint8_t, 32> no_salt{};

/// HKDF-SHA256 (RFC 5869) with 32 bytes of output. `purpose` is the info text: a label of crypto/labels.h,
/// followed by what the key is bound to.
Key32 derive_key(ByteView secret, std::string_view purpose, ByteView salt = no_salt);

}  // namespace vostel::crypto
