#pragma once

#include <string_view>

#include "base/secret.h"

namespace vostel::wire {

/// The derivation that protects OpenSSH's private key files: PBKDF2 with a bcrypt variant (Blowfish and
/// SHA-512) as its hash. Returns `size` bytes, at most 64; each round costs a few milliseconds.
SecretBytes bcrypt_pbkdf(std::string_view passphrase, ByteView salt, uint32_t rounds, size_t size);

}  // namespace vostel::wire
