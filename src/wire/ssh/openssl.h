#pragma once

#include <openssl/evp.h>

#include <stdexcept>

#include "wire/keys/openssl.h"

namespace vostel::wire::ssh {

using MacContext = std::unique_ptr<EVP_MAC_CTX, FreedBy<EVP_MAC_CTX_free>>;

/// Checks calls of OpenSSL that fail only if the memory is exhausted or the library lacks a feature that it
/// had at build time.
inline void must(int result) {
  if (result != 1) throw std::runtime_error("This version of OpenSSL lacks a required feature");
}

}  // namespace vostel::wire::ssh
