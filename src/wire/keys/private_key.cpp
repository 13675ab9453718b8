/*
 * Builds private keys from the parts that a file format or OpenSSL supplies, generates new ones,
 * and signs. Where there is a secret, `join` rebuilds an OpenSSL key from it and the fields of the
 * public blob, and refuses a secret that doesn't fit. `from` first writes a public blob out of an
 * OpenSSL key and then takes the same path, and both generators end there too.
 */
#include "wire/keys/private_key.h"

#include <openssl/core_names.h>
#include <openssl/rsa.h>

#include <algorithm>

#include "base/random.h"
#include "wire/keys/blob.h"
#include "wire/keys/private_key_parts.h"
#include "wire/keys/signature.h"

namespace vostel::wire {
namespace {

Bytes ed25519_point(EVP_PKEY* key) {
  Bytes point(32);
  size_t size = point.size();
  EVP_PKEY_get_raw_public_key(key, point.data(), &size);
  return point;
}

/// The public point in uncompressed form, regardless of the form in which it was read.
Bytes ecdsa_point(EVP_PKEY* key, const KeyKind& kind) {
  // In bytes, rounded up: 521 bits give 66. Each coordinate must fill that width, so a 31-byte
  // number on P-256 gets one zero in front.
  size_t size = (kind.bits + 7) / 8;
  Bytes point{4};
  for (auto name : {OSSL_PKEY_PARAM_EC_PUB_X, OSSL_PKEY_PARAM_EC_PUB_Y}) {
    SecretBytes number = number_in(key, name);
    point.resize(point.size() + size - std::min(size, number.size()));
    append(point, number);
  }
  return point;
}

const KeyKind* ecdsa_kind(EVP_PKEY* key) {
  char curve[64] = "";
  EVP_PKEY_get_group_name(key, curve, sizeof curve, nullptr);
  for (KeyType type : {KeyType::ecdsa_p256, KeyType::ecdsa_p384, KeyType::ecdsa_p521})
    if (std::string_view(kind_of(type).openssl_curve) == curve) return &kind_of(type);
  return nullptr;
}

}  // namespace

Result<PrivateKey, KeyError> PrivateKeyParts::join(PublicKey public_key, const Secret& secret) {
  const KeyKind& kind = kind_of(public_key.type());
  // Types on security keys must be turned away before the branches below, the last of which would
  // take them for ordinary ECDSA keys.
  if (kind.on_security_key())
    return fail(
        KeyError::Kind::unsupported,
        "This key works only with the security key it was created on. The file alone cannot sign in.");
  if (kind.type == KeyType::dsa)
    return fail(KeyError::Kind::unsupported, "Private keys of this type are not supported.");

  BlobReader reader(public_key.blob());
  reader.string();  // the type
  EvpKey key;
  if (kind.type == KeyType::rsa) {
    ByteView e = reader.mpint(), n = reader.mpint();
    RsaSecret numbers{secret.d, secret.p, secret.q};
    key = rsa_key(n, e, &numbers);
  } else if (kind.type == KeyType::ed25519) {
    key = ed25519_private_key(secret.d);
    // The seed alone determines the point, so comparing it with the one in the public blob shows
    // whether the two belong together.
    if (key && !std::ranges::equal(ed25519_point(key.get()), reader.string())) key = {};
  } else if (!secret.d.empty()) {
    reader.string();  // the curve
    key = ecdsa_key(kind, reader.string(), secret.d);
  }
  // An empty ECDSA secret ends up here as well, since no key was built for it.
  if (!key) return fail(KeyError::Kind::malformed, "The private key does not belong to its public key.");
  return PrivateKey(std::move(public_key), std::move(key));
}

PrivateKey PrivateKeyParts::join(PublicKey public_key, SecurityKeyHandle handle) {
  return PrivateKey(std::move(public_key), {}, std::move(handle));
}

// Only reads `key`, which stays the caller's: `join` builds a new one from the numbers. `d`, `p`
// and `q` must live until then, because `Secret` holds views.
Result<PrivateKey, KeyError> PrivateKeyParts::from(EVP_PKEY* key, std::string comment) {
  Bytes blob;
  BlobWriter writer(blob);
  SecretBytes d, p, q;
  if (EVP_PKEY_get_base_id(key) == EVP_PKEY_RSA) {
    writer.string(kind_of(KeyType::rsa).algorithm);
    writer.mpint(number_in(key, OSSL_PKEY_PARAM_RSA_E)).mpint(number_in(key, OSSL_PKEY_PARAM_RSA_N));
    d = number_in(key, OSSL_PKEY_PARAM_RSA_D);
    p = number_in(key, OSSL_PKEY_PARAM_RSA_FACTOR1);
    q = number_in(key, OSSL_PKEY_PARAM_RSA_FACTOR2);
  } else if (const KeyKind* kind = ecdsa_kind(key)) {
    writer.string(kind->algorithm).string(kind->curve).string(ecdsa_point(key, *kind));
    d = number_in(key, OSSL_PKEY_PARAM_PRIV_KEY);
  } else {
    return fail(KeyError::Kind::unsupported, "Keys on this elliptic curve are not supported.");
  }
  return join(TRY(PublicKey::from_blob(blob, std::move(comment))), {d, p, q});
}

PrivateKey PrivateKey::generate_ed25519(std::string comment) {
  SecretBytes seed(random_bytes(32));
  Bytes blob;
  BlobWriter(blob)
      .string(kind_of(KeyType::ed25519).algorithm)
      .string(ed25519_point(ed25519_private_key(seed).get()));
  // Both halves come from the same seed, so `join` finds them matching.
  return PrivateKeyParts::join(PublicKey::from_blob(blob, std::move(comment)).value(), {seed}).value();
}

PrivateKey PrivateKey::generate_rsa(unsigned bits, std::string comment) {
  return PrivateKeyParts::from(own(EVP_RSA_gen(bits)).get(), std::move(comment)).value();
}

Result<Bytes, KeyError> PrivateKey::sign(std::string_view algorithm, ByteView data) const {
  // Without a secret, which is then on a security key, the blob stays empty and leads to the same
  // error as an unsuitable algorithm.
  Bytes blob = secret_ ? wire::sign(secret_.get(), algorithm, data) : Bytes();
  if (blob.empty())
    return fail(KeyError::Kind::unsupported, "This key does not support the requested signature algorithm.");
  return blob;
}

}  // namespace vostel::wire
