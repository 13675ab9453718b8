/*
 * Checks the number that two people compare to verify each other, and the mark that stores the
 * outcome. safety_number turns two ids and signing keys into 60 digits that are the same on both
 * sides. A mark is written as flag, key and time with colons between, and check_safety_mark later
 * holds the served keys against it. A mark that does not read back is refused and not ignored.
 */
#include "people/transparency/safety.h"

#include <gtest/gtest.h>

#include "base/encoding.h"
#include "support/key_log.h"

namespace vostel::people {
namespace {

crypto::PublicKey filled(uint8_t byte) {
  crypto::PublicKey key;
  key.fill(byte);
  return key;
}

// Computed with an independent library: both sides must get the same digits.
TEST(SafetyNumber, MatchesVectorsOfAnIndependentLibrary) {
  auto ones = filled(1), twos = filled(2);
  const std::string number = "805506693261853090794371102094379685539670157232120519302636";
  // Swapping the arguments gives the same number, since each side puts itself first. The ids rank
  // differently by length ("zz" first) and by alphabet ("aaa" first), so the vector also settles
  // which order is used.
  EXPECT_EQ(safety_number({"zz", ones}, {"aaa", twos}), number);
  EXPECT_EQ(safety_number({"aaa", twos}, {"zz", ones}), number);
  // This number begins with two zeros, which a conversion that drops leading zeros would lose.
  EXPECT_EQ(safety_number({"a5", ones}, {"b5", twos}),
            "001275554456677224193360541687611474579261881257975822525394");
  // Two empty ids are equal, and that is reported before their being empty.
  EXPECT_EQ(safety_number({"", ones}, {"", twos}).error().text, "A safety number is between two accounts");
  EXPECT_EQ(safety_number({"a", ones}, {"", twos}).error().text, "A safety number needs both accounts' ids");
}

TEST(SafetyMark, IsReadOnlyInItsStoredForm) {
  auto key = to_base64(filled(1));
  for (auto& mark : {SafetyMark{"anna", key, true, 5}, SafetyMark{"anna", {}, false, 5}}) {
    auto read = parse_safety_mark("anna", write_safety_mark(mark));
    ASSERT_TRUE(read);
    EXPECT_EQ(record::to_text(*read), record::to_text(mark));
  }
  // The flag is 0 or 1 and the time is an unsigned 64-bit number: the last text has 2^64, one more
  // than fits.
  for (auto text :
       {"2:k:5", "true:k:5", "1:k:5:", "1:k", "1", "", "1:k:", "1:k:-5", "1:k:18446744073709551616"})
    EXPECT_FALSE(parse_safety_mark("anna", text)) << text;
  EXPECT_FALSE(parse_safety_mark("", "0::5"));

  EXPECT_FALSE((SafetyMark{"anna", {}, true, 5}).is_sound());
  // Base64 of 32 bytes has 44 characters, so 43 is a key cut short. It is refused even though the
  // mark says unverified.
  EXPECT_FALSE((SafetyMark{"anna", key.substr(0, 43), false, 5}).is_sound());
  EXPECT_FALSE((SafetyMark{"", key, true, 5}).is_sound());
  EXPECT_TRUE((SafetyMark{"anna", key, true, 5}).is_sound());
}

TEST(SafetyMark, RejectsKeysOtherThanTheComparedOne) {
  // Both have the id "anna", so nothing but their keys can tell them apart.
  test::Person anna("anna"), other("anna");
  ServedPerson person{"anna", anna.list(1), {}};
  ServedKey served{ServedKey::Kind::x25519, to_base64(anna.exchange.public_key())};
  auto reason = [&](const std::optional<std::string>& stored) {
    auto result = check_safety_mark(stored, person, served);
    return result ? "" : result.error().detail;
  };
  auto verified = write_safety_mark({"anna", to_base64(anna.signing.public_key()), true, 5});
  // No mark and a mark with flag 0 both let the keys pass, because the user has verified nothing
  // that they could contradict.
  EXPECT_EQ(reason({}), "");
  EXPECT_EQ(reason("0::5"), "");
  EXPECT_EQ(reason(verified), "");
  EXPECT_EQ(reason("1::5"), "the signing key changed");
  EXPECT_EQ(reason("1:damaged"), "the mark does not read back");

  served.key = to_base64(other.exchange.public_key());
  EXPECT_EQ(reason(verified), "the served key is not the listed one");
  // List and served key now both belong to the other person and agree with each other. Only the
  // verified key reveals the exchange.
  person.signedKeyList = other.list(1);
  EXPECT_EQ(reason(verified), "the signing key changed");
  person.signedKeyList->signature = "";
  EXPECT_EQ(reason(verified), "list");
  person.signedKeyList.reset();
  EXPECT_EQ(reason(verified), "no list");
}

}  // namespace
}  // namespace vostel::people
