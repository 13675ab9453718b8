/*
 * Signs and verifies with OpenSSL in the forms that SSH uses. A table maps an algorithm's name to
 * a key type and a digest, and both functions give up if the key doesn't fit it. For ECDSA, `sign`
 * turns OpenSSL's DER into two mpints and `verify` goes the other way; other signatures are passed
 * on as raw bytes.
 */
#include "wire/keys/signature.h"

#include <algorithm>

#include "wire/keys/blob.h"
#include "wire/keys/openssl.h"

namespace vostel::wire {
namespace {

struct SignatureAlgorithm {
  std::string_view name;
  int key_type;
  const EVP_MD* (*digest)();  ///< none for Ed25519, which has its own
};

// The names for security keys share key type and digest with the plain ones, because the device
// makes an ordinary signature over data of its own.
constexpr SignatureAlgorithm algorithms[] = {
    {"ssh-ed25519", EVP_PKEY_ED25519, nullptr},
    {"sk-ssh-ed25519@openssh.com", EVP_PKEY_ED25519, nullptr},
    {"rsa-sha2-512", EVP_PKEY_RSA, EVP_sha512},
    {"rsa-sha2-256", EVP_PKEY_RSA, EVP_sha256},
    {"ssh-rsa", EVP_PKEY_RSA, EVP_sha1},
    {"ecdsa-sha2-nistp256", EVP_PKEY_EC, EVP_sha256},
    {"ecdsa-sha2-nistp384", EVP_PKEY_EC, EVP_sha384},
    {"ecdsa-sha2-nistp521", EVP_PKEY_EC, EVP_sha512},
    {"sk-ecdsa-sha2-nistp256@openssh.com", EVP_PKEY_EC, EVP_sha256},
};

const SignatureAlgorithm* find(std::string_view name, EVP_PKEY* key) {
  auto found = std::ranges::find(algorithms, name, &SignatureAlgorithm::name);
  return found != std::end(algorithms) && EVP_PKEY_get_base_id(key) == found->key_type ? found : nullptr;
}

Number number(ByteView magnitude) {
  return Number(BN_bin2bn(magnitude.data(), int(magnitude.size()), nullptr));
}

Bytes magnitude(const BIGNUM* number) {
  Bytes bytes(size_t(BN_num_bytes(number)));
  BN_bn2bin(number, bytes.data());
  return bytes;
}

/// SSH writes the two numbers of an ECDSA signature as mpints, OpenSSL reads and writes them in DER.
Bytes ecdsa_from_der(ByteView der) {
  // A copy, because OpenSSL advances the pointer it is given. Input that isn't DER leaves `pair`
  // null and the result empty.
  const uint8_t* at = der.data();
  EcdsaSignature pair(d2i_ECDSA_SIG(nullptr, &at, long(der.size())));
  Bytes out;
  if (pair)
    BlobWriter(out)
        .mpint(magnitude(ECDSA_SIG_get0_r(pair.get())))
        .mpint(magnitude(ECDSA_SIG_get0_s(pair.get())));
  return out;
}

Bytes ecdsa_to_der(ByteView signature) {
  BlobReader reader(signature);
  ByteView r = reader.mpint(), s = reader.mpint();
  // 521 bits take 66 bytes. Longer numbers can't belong to a supported curve, and the empty result
  // then fails to verify.
  constexpr size_t largest = 66;  // of P-521
  if (!reader.at_end() || r.size() > largest || s.size() > largest) return {};

  EcdsaSignature pair(ECDSA_SIG_new());
  // `pair` takes ownership of both numbers, hence the `release`.
  ECDSA_SIG_set0(pair.get(), number(r).release(), number(s).release());
  Bytes der(size_t(i2d_ECDSA_SIG(pair.get(), nullptr)));
  uint8_t* at = der.data();
  i2d_ECDSA_SIG(pair.get(), &at);
  return der;
}

}  // namespace

Bytes sign(EVP_PKEY* key, std::string_view algorithm, ByteView data) {
  const SignatureAlgorithm* found = find(algorithm, key);
  if (!found) return {};

  DigestContext context(EVP_MD_CTX_new());
  // The largest possible size. ECDSA's DER varies in length, so the signature is cut to what was
  // written before it is converted.
  Bytes signature(size_t(EVP_PKEY_get_size(key)));
  size_t size = signature.size();
  if (EVP_DigestSignInit(context.get(), nullptr, found->digest ? found->digest() : nullptr, nullptr, key) !=
          1 ||
      EVP_DigestSign(context.get(), signature.data(), &size, data.data(), data.size()) != 1)
    return {};
  signature.resize(size);
  if (found->key_type == EVP_PKEY_EC) signature = ecdsa_from_der(signature);

  Bytes blob;
  BlobWriter(blob).string(algorithm).string(signature);
  return blob;
}

bool verify(EVP_PKEY* key, std::string_view algorithm, ByteView data, ByteView signature) {
  const SignatureAlgorithm* found = find(algorithm, key);
  if (!found) return false;

  // Holds the bytes that `signature` refers to after a conversion, so it must live until the last
  // call.
  Bytes converted;
  if (found->key_type == EVP_PKEY_EC) {
    signature = converted = ecdsa_to_der(signature);
  } else if (size_t size = size_t(EVP_PKEY_get_size(key));
             found->key_type == EVP_PKEY_RSA && signature.size() < size) {
    // Some servers leave out the zeros that an RSA signature may begin with.
    converted.resize(size - signature.size());
    // With a 2048-bit key, whose signatures have 256 bytes, one of 255 bytes gets a single zero in
    // front.
    append(converted, signature);
    signature = converted;
  }

  DigestContext context(EVP_MD_CTX_new());
  // Compared with 1 because OpenSSL reports some errors as negative numbers, which would count as
  // true.
  return EVP_DigestVerifyInit(context.get(), nullptr, found->digest ? found->digest() : nullptr, nullptr,
                              key) == 1 &&
         EVP_DigestVerify(context.get(), signature.data(), signature.size(), data.data(), data.size()) == 1;
}

}  // namespace vostel::wire
