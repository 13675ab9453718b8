#pragma once

#include <openssl/types.h>

#include <optional>

#include "base/secret.h"

namespace vostel::wire {

/// Decrypts all of `data`, padding included. Returns nothing if the data isn't a whole number of blocks, the
/// key or the initialization vector is too short, or the tag of an authenticated cipher is wrong.
std::optional<SecretBytes> decrypt(const EVP_CIPHER* cipher, ByteView key, ByteView iv, ByteView data,
                                   ByteView tag = {});

}  // namespace vostel::wire
