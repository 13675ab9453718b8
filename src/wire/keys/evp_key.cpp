/*
 * Builds OpenSSL key objects from the raw numbers found in SSH keys, and reads numbers back out of
 * them. Ed25519 keys are made directly from their bytes, while ECDSA and RSA keys are collected in
 * a parameter builder that `build` turns into a key. Private ECDSA and RSA keys are returned only
 * if their secret part matches the public one. Unsuitable input gives an empty key.
 */
#include "wire/keys/evp_key.h"

#include <openssl/core_names.h>

namespace vostel::wire {
namespace {

/// Creates a number for secrets: OpenSSL wipes it and its copies, and computes with it in constant time.
Number secret_number() {
  Number number(BN_secure_new());
  BN_set_flags(number.get(), BN_FLG_CONSTTIME);
  return number;
}

Number secret_number(ByteView magnitude) {
  Number number = secret_number();
  BN_bin2bn(magnitude.data(), int(magnitude.size()), number.get());
  return number;
}

Number public_number(ByteView magnitude) {
  return Number(BN_bin2bn(magnitude.data(), int(magnitude.size()), nullptr));
}

// `selection` tells OpenSSL whether to import the public part or the whole pair. The builder
// refers to the pushed numbers until it is converted here, so callers must keep them alive until
// this returns.
EvpKey build(const char* type, OSSL_PARAM_BLD* builder, int selection) {
  Params params(OSSL_PARAM_BLD_to_param(builder));
  KeyContext context(EVP_PKEY_CTX_new_from_name(nullptr, type, nullptr));
  EVP_PKEY* key = nullptr;
  if (!params || EVP_PKEY_fromdata_init(context.get()) != 1 ||
      EVP_PKEY_fromdata(context.get(), &key, selection, params.get()) != 1)
    return {};
  return own(key);
}

/// The rest of an RSA private key, computed from its defining numbers.
struct RsaNumbers {
  // `d_p` and `d_q` are d modulo p - 1 and q - 1, and `inverse` is that of q modulo p. For p = 61,
  // q = 53 and d = 2753 they are 53, 49 and 38.
  Number d, p, q, d_p = secret_number(), d_q = secret_number(), inverse = secret_number();

  explicit RsaNumbers(const RsaSecret& secret)
      : d(secret_number(secret.d)), p(secret_number(secret.p)), q(secret_number(secret.q)) {}

  /// Computes them, and returns whether they belong to the public numbers. If they don't, a signature could
  /// reveal the secret.
  bool complete(const BIGNUM* n, const BIGNUM* e) {
    NumberContext context(BN_CTX_secure_new());
    Number product = secret_number(), less = secret_number();
    if (BN_mul(product.get(), p.get(), q.get(), context.get()) != 1 || BN_cmp(product.get(), n) != 0)
      return false;

    // Checks that e undoes the reduced exponent: with e = 17 and p = 61, 53 * 17 = 901, which is 1
    // modulo 60. A prime of 1 is refused first, since it would lead to a division by zero. `less`
    // and `product` are scratch space that both calls overwrite.
    auto reduce = [&](const Number& prime, Number& reduced) {
      return BN_sub(less.get(), prime.get(), BN_value_one()) == 1 && !BN_is_zero(less.get()) &&
             BN_mod(reduced.get(), d.get(), less.get(), context.get()) == 1 &&
             BN_mod_mul(product.get(), reduced.get(), e, less.get(), context.get()) == 1 &&
             BN_is_one(product.get());
    };
    return reduce(p, d_p) && reduce(q, d_q) && BN_mod_inverse(inverse.get(), q.get(), p.get(), context.get());
  }
};

}  // namespace

EvpKey ed25519_public_key(ByteView point) {
  return own(EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, point.data(), point.size()));
}

EvpKey ed25519_private_key(ByteView seed) {
  return own(EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, seed.data(), seed.size()));
}

EvpKey ecdsa_key(const KeyKind& kind, ByteView point, ByteView secret) {
  // OpenSSL also accepts compressed points and the point at infinity, which SSH doesn't allow.
  if (point.size() != 1 + 2 * size_t((kind.bits + 7) / 8) || point[0] != 4) return {};

  ParamBuilder builder(OSSL_PARAM_BLD_new());
  OSSL_PARAM_BLD_push_utf8_string(builder.get(), OSSL_PKEY_PARAM_GROUP_NAME, kind.openssl_curve, 0);
  OSSL_PARAM_BLD_push_octet_string(builder.get(), OSSL_PKEY_PARAM_PUB_KEY, point.data(), point.size());
  if (secret.empty()) return build("EC", builder.get(), EVP_PKEY_PUBLIC_KEY);

  Number number = secret_number(secret);
  OSSL_PARAM_BLD_push_BN(builder.get(), OSSL_PKEY_PARAM_PRIV_KEY, number.get());
  EvpKey key = build("EC", builder.get(), EVP_PKEY_KEYPAIR);
  // The first check wants the secret within the curve's range, the second that it produces this
  // very public point. If `build` failed, the context stays null and the result is empty.
  KeyContext context(key ? EVP_PKEY_CTX_new(key.get(), nullptr) : nullptr);
  if (!context || EVP_PKEY_private_check(context.get()) != 1 || EVP_PKEY_pairwise_check(context.get()) != 1)
    return {};
  return key;
}

EvpKey rsa_key(ByteView n, ByteView e, const RsaSecret* secret) {
  Number modulus = public_number(n), exponent = public_number(e);
  int bits = BN_num_bits(modulus.get());
  // An odd exponent other than 1 is at least 3, and it must be below the modulus. The upper limit
  // on bits also bounds what an operation with a foreign key can cost.
  if (bits < 1024 || bits > 16384 || !BN_is_odd(modulus.get()) || !BN_is_odd(exponent.get()) ||
      BN_is_one(exponent.get()) || BN_cmp(exponent.get(), modulus.get()) >= 0)
    return {};

  ParamBuilder builder(OSSL_PARAM_BLD_new());
  OSSL_PARAM_BLD_push_BN(builder.get(), OSSL_PKEY_PARAM_RSA_N, modulus.get());
  OSSL_PARAM_BLD_push_BN(builder.get(), OSSL_PKEY_PARAM_RSA_E, exponent.get());
  if (!secret) return build("RSA", builder.get(), EVP_PKEY_PUBLIC_KEY);

  // No secret number may take more bytes than the modulus, which keeps the arithmetic in
  // `complete` bounded as well.
  if (secret->d.size() > n.size() || secret->p.size() > n.size() || secret->q.size() > n.size()) return {};
  RsaNumbers numbers(*secret);
  if (!numbers.complete(modulus.get(), exponent.get())) return {};
  for (auto [name, number] : {std::pair{OSSL_PKEY_PARAM_RSA_D, &numbers.d},
                              {OSSL_PKEY_PARAM_RSA_FACTOR1, &numbers.p},
                              {OSSL_PKEY_PARAM_RSA_FACTOR2, &numbers.q},
                              {OSSL_PKEY_PARAM_RSA_EXPONENT1, &numbers.d_p},
                              {OSSL_PKEY_PARAM_RSA_EXPONENT2, &numbers.d_q},
                              {OSSL_PKEY_PARAM_RSA_COEFFICIENT1, &numbers.inverse}})
    OSSL_PARAM_BLD_push_BN(builder.get(), name, number->get());
  return build("RSA", builder.get(), EVP_PKEY_KEYPAIR);
}

// OpenSSL allocates the number because `found` starts as null, and `Number` takes ownership of it.
// A missing parameter gives an empty result. Leading zeros are lost: a 32-byte secret that starts
// with one zero byte comes back as 31 bytes, so a caller that needs a fixed width must pad it.
SecretBytes number_in(EVP_PKEY* key, const char* name) {
  BIGNUM* found = nullptr;
  EVP_PKEY_get_bn_param(key, name, &found);
  Number number(found);
  SecretBytes magnitude{Bytes(size_t(found ? BN_num_bytes(found) : 0))};
  if (found) BN_bn2bin(found, magnitude.data());
  return magnitude;
}

}  // namespace vostel::wire
