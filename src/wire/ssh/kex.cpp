/*
 * Implements the client's side of the key exchanges and derives the connection's keys from their
 * result. One exchange uses one KeyAgreement: share() gives the value to send, and agree() on the
 * same object combines the private key kept there with the server's value. The table offers a
 * factory for each algorithm whose group is fixed; otherwise make_group_agreement() builds the
 * object from the server's numbers. The secret comes back with its length in front, ready for
 * derive_keys().
 */
#include "wire/ssh/kex.h"

#include <sodium.h>

extern "C" {
#include <api.h>
}

#include <array>

#include "base/random.h"
#include "wire/keys/blob.h"
#include "wire/ssh/openssl.h"

namespace vostel::wire::ssh {
namespace {

std::unexpected<Error> bad_share() {
  return fail(Error::Kind::protocol, "The server sent an unusable value in the key exchange");
}

/// A secret with its length in front, the form from which all keys are derived.
SecretBytes as_field(const SecretBytes& secret) {
  Bytes field;
  // Room for the length and the secret, so that writing never reallocates and leaves a copy of the
  // secret in freed memory.
  field.reserve(4 + secret.size());
  BlobWriter(field).string(secret.view());
  return SecretBytes(std::move(field));
}

/// X25519 (RFC 8731). The private key is generated for each exchange and never leaves this object.
class X25519 {
 public:
  static constexpr size_t size = crypto_scalarmult_curve25519_BYTES;

  X25519() : private_(random_bytes(size)) {}

  std::array<uint8_t, size> share() const {
    std::array<uint8_t, size> point;
    crypto_scalarmult_curve25519_base(point.data(), private_.view().data());
    return point;
  }
  /// Returns nothing for points that would make the secret a constant.
  std::optional<SecretBytes> agree(ByteView point) const {
    SecretBytes secret{Bytes(size)};
    // The size is checked first because libsodium reads 32 bytes whatever the length of the view.
    if (point.size() != size ||
        crypto_scalarmult_curve25519(secret.data(), private_.view().data(), point.data()) != 0)
      return std::nullopt;
    return secret;
  }

 private:
  SecretBytes private_;
};

class Curve25519 : public KeyAgreement {
 public:
  Bytes share() override { return to_bytes(x25519_.share()); }

  Result<SecretBytes> agree(ByteView server_share) override {
    auto secret = x25519_.agree(server_share);
    if (!secret) return bad_share();
    Bytes field;
    // The extra byte is for the zero that an mpint gets if its top bit is set: a secret starting
    // with 0x80 takes 4 + 33 bytes, one starting with 0x7f takes 4 + 32.
    field.reserve(4 + 1 + X25519::size);
    BlobWriter(field).mpint(*secret);
    return SecretBytes(std::move(field));
  }

 private:
  X25519 x25519_;
};

/// ML-KEM-768 combined with X25519: the secret is safe as long as either of them is unbroken.
class MlKem768X25519 : public KeyAgreement {
 public:
  Bytes share() override {
    Bytes both(PQCLEAN_MLKEM768_CLEAN_CRYPTO_PUBLICKEYBYTES);
    // Creates the private key that agree() needs, so share() must come first, and a second call
    // would invalidate the value already sent.
    PQCLEAN_MLKEM768_CLEAN_crypto_kem_keypair(both.data(), private_.data());
    append(both, x25519_.share());
    return both;
  }

  Result<SecretBytes> agree(ByteView server_share) override {
    constexpr size_t sealed_size = PQCLEAN_MLKEM768_CLEAN_CRYPTO_CIPHERTEXTBYTES;
    // Covers both parts at once: the decapsulation below takes no length and relies on a full
    // ciphertext in front of the X25519 point.
    if (server_share.size() != sealed_size + X25519::size) return bad_share();
    auto classic = x25519_.agree(server_share.subspan(sealed_size));
    if (!classic) return bad_share();
    SecretBytes quantum_safe{Bytes(PQCLEAN_MLKEM768_CLEAN_CRYPTO_BYTES)};
    // ML-KEM reports no error for an altered ciphertext: it yields a different secret, and the two
    // sides' keys then don't match.
    PQCLEAN_MLKEM768_CLEAN_crypto_kem_dec(quantum_safe.data(), server_share.data(), private_.view().data());

    // The order of the two secrets is part of the algorithm. The hash is written as a string of
    // fixed length, not as an mpint, so leading zeros stay.
    return as_field(SecretBytes(hash("SHA256", {quantum_safe, *classic})));
  }

 private:
  SecretBytes private_{Bytes(PQCLEAN_MLKEM768_CLEAN_CRYPTO_SECRETKEYBYTES)};
  X25519 x25519_;
};

Number number(ByteView magnitude) {
  return Number(BN_bin2bn(magnitude.data(), int(magnitude.size()), nullptr));
}

/// An mpint's bytes, without the length in front.
Bytes mpint_body(const BIGNUM* value) {
  // Starts with a spare zero byte, which stays only if the number would otherwise look negative:
  // 0x7f gives 7f, 0x80 gives 00 80, and zero gives no bytes.
  Bytes body(BN_num_bytes(value) + 1);
  BN_bn2bin(value, body.data() + 1);
  if (body.size() == 1 || body[1] < 0x80) body.erase(body.begin());
  return body;
}

/// Diffie-Hellman over the numbers below a prime (RFC 4253, section 8).
class DiffieHellman : public KeyAgreement {
 public:
  DiffieHellman(Number prime, Number generator)
      : prime_(std::move(prime)),
        generator_(std::move(generator)),
        context_(BN_CTX_new()),
        private_(BN_new()) {
    // Twice the strength of the strongest keys made from this; a longer exponent only costs time.
    must(BN_priv_rand(private_.get(), 512, BN_RAND_TOP_ONE, BN_RAND_BOTTOM_ANY));
    // Makes OpenSSL choose an exponentiation whose timing doesn't depend on the private exponent.
    BN_set_flags(private_.get(), BN_FLG_CONSTTIME);
  }

  bool takes_long() const override { return true; }

  Bytes share() override { return mpint_body(power(generator_.get()).get()); }

  Result<SecretBytes> agree(ByteView server_share) override {
    Number theirs = number(server_share);
    Number last(BN_dup(prime_.get()));
    must(BN_sub_word(last.get(), 1));
    // number() reads bytes as unsigned, so a negative mpint has to be recognized by its top bit.
    // The value must also lie strictly between 1 and prime - 1, whose powers are predictable: for
    // a prime of 23, 2 to 21 pass. An empty share counts as 0 and is refused.
    bool negative = !server_share.empty() && server_share[0] >= 0x80;
    if (negative || BN_cmp(theirs.get(), BN_value_one()) <= 0 || BN_cmp(theirs.get(), last.get()) >= 0)
      return bad_share();
    return as_field(SecretBytes(mpint_body(power(theirs.get()).get())));
  }

 private:
  // Calls on one object must not overlap, because they share context_ as scratch space.
  Number power(const BIGNUM* base) {
    Number result(BN_new());
    must(BN_mod_exp(result.get(), base, private_.get(), prime_.get(), context_.get()));
    return result;
  }

  Number prime_;
  Number generator_;
  NumberContext context_;
  Number private_;
};

template <class Agreement>
std::unique_ptr<KeyAgreement> make() {
  return std::make_unique<Agreement>();
}

/// The groups of RFC 3526.
template <BIGNUM* prime(BIGNUM*)>
std::unique_ptr<KeyAgreement> make_group() {
  constexpr uint8_t two[] = {2};
  return std::make_unique<DiffieHellman>(Number(prime(nullptr)), number(two));
}

constexpr KeyExchangeAlgorithm key_exchanges[] = {
    {"mlkem768x25519-sha256", "SHA256", make<MlKem768X25519>},
    {"curve25519-sha256", "SHA256", make<Curve25519>},
    {"curve25519-sha256@libssh.org", "SHA256", make<Curve25519>},
    {"diffie-hellman-group-exchange-sha256", "SHA256", nullptr},
    {"diffie-hellman-group18-sha512", "SHA512", make_group<BN_get_rfc3526_prime_8192>},
    {"diffie-hellman-group17-sha512", "SHA512", make_group<BN_get_rfc3526_prime_6144>},
    {"diffie-hellman-group16-sha512", "SHA512", make_group<BN_get_rfc3526_prime_4096>},
    {"diffie-hellman-group15-sha512", "SHA512", make_group<BN_get_rfc3526_prime_3072>},
    {"diffie-hellman-group14-sha256", "SHA256", make_group<BN_get_rfc3526_prime_2048>},
};

}  // namespace

std::span<const KeyExchangeAlgorithm> key_exchange_algorithms() { return key_exchanges; }

Result<std::unique_ptr<KeyAgreement>> make_group_agreement(ByteView prime, ByteView generator,
                                                           GroupSizes allowed) {
  Number p = number(prime), g = number(generator);
  uint32_t bits = uint32_t(BN_num_bits(p.get()));
  // The upper limit bounds the cost of the exponentiation, and OpenSSL's constant-time method
  // needs an odd modulus.
  bool sound = bits >= allowed.least && bits <= allowed.most && BN_is_odd(p.get()) &&
               BN_cmp(g.get(), BN_value_one()) > 0 && BN_cmp(g.get(), p.get()) < 0;
  if (!sound) return fail(Error::Kind::protocol, "The server chose an unusable group for the key exchange");
  return std::make_unique<DiffieHellman>(std::move(p), std::move(g));
}

// Joins the pieces without separators or lengths, so variable-length pieces must bring their own
// length, as the secrets from agree() do.
Bytes hash(const char* digest, std::initializer_list<ByteView> pieces) {
  DigestContext context(EVP_MD_CTX_new());
  must(EVP_DigestInit_ex(context.get(), EVP_get_digestbyname(digest), nullptr));
  for (ByteView piece : pieces) must(EVP_DigestUpdate(context.get(), piece.data(), piece.size()));
  Bytes result(EVP_MAX_MD_SIZE);
  unsigned size;
  must(EVP_DigestFinal_ex(context.get(), result.data(), &size));
  result.resize(size);
  return result;
}

DirectionKeys derive_keys(const char* digest, ByteView secret, ByteView exchange_hash, ByteView session_id,
                          Direction direction, const CipherAlgorithm& cipher, const MacAlgorithm* mac) {
  // Outgoing keys use the letters A, C and E, incoming ones B, D and F. If one digest is too
  // short, further ones over all the bytes so far are appended: with SHA256, a 64-byte key takes
  // two rounds, and a 12-byte IV is cut from the first.
  auto derive = [&](uint8_t letter, size_t size) {
    if (direction == Direction::in) ++letter;
    SecretBytes key(hash(digest, {secret, exchange_hash, {&letter, 1}, session_id}));
    while (key.size() < size) {
      SecretBytes more(hash(digest, {secret, exchange_hash, key}));
      Bytes longer;
      // Builds the longer key in a new buffer of full size, so that no reallocation leaves key
      // bytes behind.
      longer.reserve(key.size() + more.size());
      append(longer, key);
      append(longer, more);
      key = SecretBytes(std::move(longer));
    }
    return SecretBytes::copy_of(key.view().first(size));
  };
  return {.iv = derive('A', cipher.iv_size),
          .key = derive('C', cipher.key_size),
          .mac = derive('E', mac ? mac->size : 0)};
}

}  // namespace vostel::wire::ssh
