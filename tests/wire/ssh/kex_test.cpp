/*
 * Tests the key agreement code at its edges: fixed inputs through ML-KEM-768, public values from a
 * peer that must be refused, and limits on Diffie-Hellman groups. The known-answer test calls the
 * PQClean functions directly, while the other two go through the project's own interface.
 */
#include "wire/ssh/kex.h"

#include <gmock/gmock.h>

extern "C" {
#include <kem.h>
}

#include "base/encoding.h"

namespace vostel::wire::ssh {
namespace {

// The expected values come from another implementation of FIPS 203.
TEST(MlKem768, MatchesKnownAnswers) {
  // The variants ending in derand take their randomness as an argument, which makes the results
  // repeatable. The seed counts 0 to 63, the entropy 255 down to 224.
  Bytes seed(64), entropy(32);
  for (size_t i = 0; i < seed.size(); ++i) seed[i] = uint8_t(i);
  for (size_t i = 0; i < entropy.size(); ++i) entropy[i] = uint8_t(255 - i);

  Bytes public_key(PQCLEAN_MLKEM768_CLEAN_CRYPTO_PUBLICKEYBYTES),
      key(PQCLEAN_MLKEM768_CLEAN_CRYPTO_SECRETKEYBYTES);
  PQCLEAN_MLKEM768_CLEAN_crypto_kem_keypair_derand(public_key.data(), key.data(), seed.data());
  EXPECT_EQ(to_hex(hash("SHA256", {public_key})),
            "0b7934c83125c788995e2ba6bd761e33046b3e40571be53e023309a29f398cc9");

  Bytes sealed(PQCLEAN_MLKEM768_CLEAN_CRYPTO_CIPHERTEXTBYTES), secret(32);
  PQCLEAN_MLKEM768_CLEAN_crypto_kem_enc_derand(sealed.data(), secret.data(), public_key.data(),
                                               entropy.data());
  EXPECT_EQ(to_hex(hash("SHA256", {sealed})),
            "090f7fa36cc47927b54f906d60ae5adb6b1b6a033b566ec9cb866edba8dfc9a1");

  Bytes opened(32);
  PQCLEAN_MLKEM768_CLEAN_crypto_kem_dec(opened.data(), sealed.data(), key.data());
  EXPECT_EQ(to_hex(opened), "f2c2678a3be8ba85e9053a0eaffc557661d15f2742caaf272cd93770062b53ca");
  // Decapsulating a changed ciphertext doesn't report a failure in ML-KEM: it yields another
  // secret, derived from the key and the ciphertext. That value is repeatable too and so has its
  // own expected answer.
  sealed[0] ^= 1;
  PQCLEAN_MLKEM768_CLEAN_crypto_kem_dec(opened.data(), sealed.data(), key.data());
  EXPECT_EQ(to_hex(opened), "21c1e6b315b5a2020c7634e4f0e2c33384a7b55e045aa02cb6b84ef25bfff6a4");
}

TEST(KeyAgreement, RejectsPublicValuesThatMakeTheSecretPredictable) {
  constexpr size_t sealed_size = PQCLEAN_MLKEM768_CLEAN_CRYPTO_CIPHERTEXTBYTES;
  // The shares go to each algorithm regardless of its kind, so some have the wrong length and
  // others the right length with a bad value. The all-zero share of sealed_size + 32 bytes, for
  // instance, fits the hybrid exchange of a ciphertext and an X25519 point.
  const Bytes zero_point(32), one{1}, negative(384, 0xff);
  for (const auto& algorithm : key_exchange_algorithms()) {
    if (!algorithm.make) continue;
    SCOPED_TRACE(algorithm.name);
    for (const Bytes& share : {Bytes(), zero_point, Bytes(sealed_size + 32), one, negative})
      EXPECT_FALSE(algorithm.make()->agree(share));
  }
}

TEST(KeyAgreement, RejectsGroupsOutsideTheAllowedSizes) {
  // 256 bytes are 2048 bits and 512 bytes are 4096. The values differ from the accepted pair in
  // one respect each: size, a last byte that makes the modulus even, or a generator of 1.
  Bytes small(256, 0xff), even(512, 0xff), sound(512, 0xff), two{2}, one{1};
  even.back() = 0xfe;
  EXPECT_FALSE(make_group_agreement(small, two, {}));
  EXPECT_FALSE(make_group_agreement(even, two, {}));
  EXPECT_FALSE(make_group_agreement(sound, one, {}));
  EXPECT_FALSE(make_group_agreement({}, {}, {}));
  EXPECT_TRUE(make_group_agreement(sound, two, {}));
}

}  // namespace
}  // namespace vostel::wire::ssh
