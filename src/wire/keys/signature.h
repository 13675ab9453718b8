#pragma once

#include <openssl/types.h>

#include <string_view>

#include "base/bytes.h"

namespace vostel::wire {

/// Signs by one of SSH's algorithms and gives the signature blob; empty when the key and the algorithm don't
/// go together.
Bytes sign(EVP_PKEY* key, std::string_view algorithm, ByteView data);

/// Checks what stands behind the name in a signature blob. Good for security keys too, given what they sign.
bool verify(EVP_PKEY* key, std::string_view algorithm, ByteView data, ByteView signature);

}  // namespace vostel::wire
