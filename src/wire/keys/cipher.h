#pragma once

#include <openssl/types.h>

#include <optional>

#include "base/secret.h"

namespace vostel::wire {

/// Decrypts all of `data`, padding included. Nothing comes of data that isn't whole blocks, a key or a
/// starting vector too short, or, where the cipher has one, a wrong tag.
std::optional<SecretBytes> decrypt(const EVP_CIPHER* cipher, ByteView key, ByteView iv, ByteView data,
                                   ByteView tag = {});

}  // namespace vostel::wire
