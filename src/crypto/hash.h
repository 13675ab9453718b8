#pragma once

#include <array>
#include <initializer_list>
#include <string>

#include "crypto/key32.h"

namespace vostel::crypto {

using Digest = std::array<uint8_t, 32>;

Digest sha256(ByteView bytes);
std::string sha256_hex(ByteView bytes);  ///< lower case

/// HMAC-SHA256 (RFC 2104) over the parts as if they were one text.
Digest hmac_sha256(ByteView key, std::initializer_list<ByteView> parts);

/// What HKDF takes when there is no salt.
inline constexpr std::array<uint8_t, 32> no_salt{};

/// HKDF-SHA256 (RFC 5869) to 32 bytes. `purpose` is the info text: one of crypto/labels.h, with what the key
/// is bound to behind it.
Key32 derive_key(ByteView secret, std::string_view purpose, ByteView salt = no_salt);

}  // namespace vostel::crypto
