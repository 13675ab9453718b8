/*
 * Checks VRF proofs on the edwards25519 curve, with which the log shows that a label has its one
 * proper place in the tree. The published example fixes the mapping to the curve and the output,
 * and changed or forged proofs must give no output.
 */
#include "people/transparency/vrf.h"

#include <gtest/gtest.h>

#include "base/encoding.h"

namespace vostel::people {
namespace {

TEST(Vrf, MatchesTheVectorOfRfc9381) {
  auto bytes = [](std::string_view hex) { return from_hex(hex).value(); };
  auto key = exactly<32>(bytes("d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a")).value();
  EXPECT_EQ(to_hex(vrf_encode_to_curve(key, {}).value()),
            "91bbed02a99461df1ad4c6564a5f5d829d0b90cfc7903e7a5797bd658abf3318");

  const auto proof = bytes(
      "8657106690b5526245a92b003bb079ccd1a92130477671f6fc01ad16f26f723f26f8a57ccaed74ee1b190bed1f479d9727d2d0"
      "f9"
      "b005a6e456a35d4fb0daab1268a1b0db10836d9826a528ca76567805");
  EXPECT_EQ(to_hex(vrf_verify(key, {}, proof).value()),
            "90cf1df3b703cce59e2a35b925d411164068269d7b2d29f3301c03dd757876ff66b71dda49d2de59d03450451af02679"
            "8e8f81cd"
            "2e333de5cdf4f3e140fdd8ae");

  EXPECT_FALSE(vrf_verify(key, as_bytes("a"), proof));
  // A proof has 80 bytes: the point Gamma in 0 to 31, the challenge in 32 to 47 and the scalar in
  // 48 to 79. The positions are the first and last byte of each part.
  for (size_t at : {0, 31, 32, 47, 48, 79}) {
    auto changed = proof;
    changed[at] ^= 1;
    EXPECT_FALSE(vrf_verify(key, {}, changed)) << at;
  }
}

TEST(Vrf, RejectsPointsThatProveNothing) {
  // With the identity as key and Gamma, an attacker could choose a challenge that is valid for every label.
  crypto::PublicKey identity{1};
  Bytes forged(80);
  // A 1 followed by zeros encodes the identity point, so Gamma equals the key, and challenge and
  // scalar stay zero.
  forged[0] = 1;
  EXPECT_FALSE(vrf_verify(identity, as_bytes("uid:a"), forged));
}

}  // namespace
}  // namespace vostel::people
