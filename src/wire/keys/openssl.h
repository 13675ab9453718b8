/*
 * Gives OpenSSL's C objects owners that free them. Most have a single owner; an EvpKey is shared,
 * so copies refer to the same key and the last one frees it.
 */
#pragma once

#include <openssl/bn.h>
#include <openssl/ecdsa.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>

#include <memory>

namespace vostel::wire {

// The function to call is part of the type, so the pointer needn't store it.
template <auto Free>
struct FreedBy {
  template <class T>
  void operator()(T* object) const {
    Free(object);
  }
};

/// OpenSSL's objects, freed (and wiped, if they hold secrets) when they go out of scope.
using Number = std::unique_ptr<BIGNUM, FreedBy<BN_clear_free>>;
using NumberContext = std::unique_ptr<BN_CTX, FreedBy<BN_CTX_free>>;
using CipherContext = std::unique_ptr<EVP_CIPHER_CTX, FreedBy<EVP_CIPHER_CTX_free>>;
using DigestContext = std::unique_ptr<EVP_MD_CTX, FreedBy<EVP_MD_CTX_free>>;
using EcdsaSignature = std::unique_ptr<ECDSA_SIG, FreedBy<ECDSA_SIG_free>>;
using KeyContext = std::unique_ptr<EVP_PKEY_CTX, FreedBy<EVP_PKEY_CTX_free>>;
using ParamBuilder = std::unique_ptr<OSSL_PARAM_BLD, FreedBy<OSSL_PARAM_BLD_free>>;
using Params = std::unique_ptr<OSSL_PARAM, FreedBy<OSSL_PARAM_free>>;

using EvpKey = std::shared_ptr<EVP_PKEY>;
// Takes over the caller's reference, which the caller must not free. Null, OpenSSL's sign of
// failure, gives an empty key.
inline EvpKey own(EVP_PKEY* key) { return key ? EvpKey(key, EVP_PKEY_free) : EvpKey(); }

}  // namespace vostel::wire
