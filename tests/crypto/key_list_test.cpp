/*
 * Checks that a signed list of an account's public keys is accepted only in the exact form in
 * which it is written. The keys are fixed, and sign() gives any altered text a valid signature, so
 * that a refusal there must come from the text itself. The second test keeps to the signature:
 * wrong message, wrong length, and forms that a lenient check of Ed25519 would let through.
 */
#include <gtest/gtest.h>

#include "base/encoding.h"
#include "crypto/account_keys.h"
#include "crypto/labels.h"
#include "filled.h"
#include "support/must.h"

namespace vostel::crypto {
namespace {

const SigningKey signing(filled(0x11));
const ExchangeKey exchange(filled(0x22));

SignedKeyList list_of(std::string_view user_id) {
  return test::must(sign_key_list(signing, exchange, user_id, 1));
}

/// Any text, signed by the account.
SignedKeyList sign(std::string data) {
  // The label is signed but not stored, so a signature over the data alone does not count.
  auto signature = signing.sign(as_bytes(std::string(label::key_list) + data));
  return {std::move(data), to_base64(signature)};
}

// Changes the first match only. The text must contain it, or replace() throws std::out_of_range.
std::string replaced(std::string text, std::string_view what, std::string_view with) {
  return text.replace(text.find(what), what.size(), with);
}

TEST(KeyList, AcceptsOnlyTheExactTextThatWeWrite) {
  for (auto id : {"u1", "a \"b\" \\ / \x01 \xc3\xa4"}) {
    auto checked = parse_signed_key_list(list_of(id), id);
    ASSERT_TRUE(checked) << id;
    EXPECT_EQ(checked->signing_key, signing.public_key());
    EXPECT_EQ(checked->exchange_key, exchange.public_key());
    EXPECT_EQ(checked->created_at, 1);
  }
  const std::string data = list_of("u1").data;
  // The largest unsigned 64-bit number is still a valid time.
  EXPECT_TRUE(parse_signed_key_list(sign(replaced(data, ":1}", ":18446744073709551615}")), "u1"));
  EXPECT_FALSE(parse_signed_key_list(list_of("u1"), "U1"));

  // Most of these would still parse as JSON with the same meaning, yet each must be refused. ":1,"
  // finds the version, ":1}" the time at the end.
  const std::pair<std::string_view, std::string_view> changes[] = {
      {":1,", ": 1,"},
      {":1,", ":2,"},
      {"\"flags\":0", "\"flags\":1"},
      {"\"flags\":0,", ""},
      {"\"flags\":0", "\"flags\":0,\"more\":0"},
      {"\"v\":1,\"userId\":\"u1\"", "\"userId\":\"u1\",\"v\":1"},
      {"\"u1\"", "\"\\u0075\\u0031\""},
      {"=\"", "\""},
      {":1}", ":1}\n"},
      {":1}", ":1.0}"},
  };
  for (auto& [what, with] : changes)
    EXPECT_FALSE(parse_signed_key_list(sign(replaced(data, what, with)), "u1")) << with;
}

TEST(KeyList, RejectsOtherAndMalleableSignatures) {
  auto list = list_of("u1");
  EXPECT_FALSE(parse_signed_key_list({list.data, to_base64(signing.sign(as_bytes(list.data)))}, "u1"));
  // Four base64 characters are three bytes, which leaves 61 of the 64.
  EXPECT_FALSE(parse_signed_key_list({list.data, list.signature.substr(4)}, "u1"));

  // The same signature with the order of the group added to its second half.
  auto order = from_hex("edd3f55c1a631258d69cf7a2def9de1400000000000000000000000000000010").value();
  auto signature = from_base64(list.signature).value();
  // Adds from the lowest byte up, as the number is little-endian. The second half is below the
  // order, so the sum fits into 32 bytes and no carry is lost.
  for (int i = 0, carry = 0; i < 32; ++i) {
    carry += signature[32 + i] + order[i];
    signature[32 + i] = static_cast<uint8_t>(carry);
    carry >>= 8;
  }
  EXPECT_FALSE(parse_signed_key_list({list.data, to_base64(signature)}, "u1"));

  // With the identity as key and R, and zero behind them, the equation holds for every message.
  PublicKey identity{1};
  Bytes forged(64);
  forged[0] = 1;
  auto data = replaced(list.data, to_base64(signing.public_key()), to_base64(identity));
  EXPECT_FALSE(parse_signed_key_list({data, to_base64(forged)}, "u1"));
  // Asks verify() directly too, as the list could also be refused for another reason.
  EXPECT_FALSE(verify(forged, as_bytes("any message"), identity));
}

}  // namespace
}  // namespace vostel::crypto
