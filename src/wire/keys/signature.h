#pragma once

#include <openssl/types.h>

#include <string_view>

#include "base/bytes.h"

namespace vostel::wire {

/// Signs with one of SSH's algorithms and returns the signature blob; empty if the algorithm doesn't fit the
/// key.
Bytes sign(EVP_PKEY* key, std::string_view algorithm, ByteView data);

/// Checks the part of a signature blob that follows the algorithm's name. For security keys, `data` must be
/// what the device signed.
bool verify(EVP_PKEY* key, std::string_view algorithm, ByteView data, ByteView signature);

}  // namespace vostel::wire
