/*
 * Compares hashes, derived keys, locks, signatures and recovery words with fixed results. Where
 * the result depends only on the input, as for hashes and Ed25519 signatures, the test computes it
 * and compares. Sealing draws a new nonce each time, so those vectors run the other way: a fixed
 * ciphertext is opened and must give the known key. Inputs come from counting(), counting_bytes()
 * and filled(), so that they can be rebuilt elsewhere.
 */
#include <gtest/gtest.h>

#include <numeric>

#include "base/encoding.h"
#include "crypto/account_keys.h"
#include "crypto/data_key.h"
#include "crypto/entry_seal.h"
#include "crypto/hash.h"
#include "crypto/host_lookup.h"
#include "crypto/labels.h"
#include "crypto/offline_permit.h"
#include "crypto/recovery.h"
#include "crypto/recovery_words.h"
#include "crypto/row_seal.h"
#include "filled.h"

// Known values, computed with independent libraries. They make sure that data written today can be read on
// every device and after every update.
namespace vostel::crypto {
namespace {

// The bytes run from 0 to 31. Unlike in filled(), no two are equal, so a wrong order or offset
// shows in the result.
Key32 counting() {
  std::array<uint8_t, 32> bytes;
  std::iota(bytes.begin(), bytes.end(), 0);
  return Key32(std::move(bytes));
}

template <size_t N>
std::array<uint8_t, N> counting_bytes() {
  std::array<uint8_t, N> bytes;
  std::iota(bytes.begin(), bytes.end(), 0);
  return bytes;
}

// Pairs a stored ciphertext with its nonce, in the shape that the opening functions take.
Sealed sealed(std::string_view base64, Nonce nonce) { return {from_base64(base64).value(), nonce}; }

constexpr Nonce sevens{7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7};

struct DeviceStateRow {
  std::optional<std::string> activeUserId;
  int64_t updatedAt, revision;
  std::string mac;
};
// Lets add_members_of walk the row's members without a list of them in the test.
BOOST_DESCRIBE_STRUCT(DeviceStateRow, (), (activeUserId, updatedAt, revision, mac))

TEST(Vectors, MatchForRowMacs) {
  DeviceStateRow row{"u", 1, 2, "not covered"};
  EXPECT_EQ(row_mac(counting(), label::device_state_row, RowFields().add_members_of(row)),
            "cDr+LH/0t5R/HwqnOhJF2CjcAsgFVrunSO8XqrBFw3M=");
  EXPECT_EQ(email_lookup_hash(counting(), "a@b.c"), "lBVe5hxAd4ICnihi3PrkO5GM+IH8l+MvsDKNZR5KQTo=");
  // Blanks around an address, the no-break space included, and capitals must not change its hash,
  // or the same address would not be found again.
  EXPECT_EQ(email_lookup_hash(counting(), "\u00a0 A@B.c\n"), email_lookup_hash(counting(), "a@b.c"));
}

TEST(Vectors, MatchForHostLookups) {
  EXPECT_EQ(host_lookup_hash(counting(), "box-7", 22),
            "6674e1890a45a9208af566386b13fcedce01a1a0349d000f680c0770063d4098");
  // The same host and port hash differently within a team.
  EXPECT_EQ(host_lookup_hash(counting(), "box-7", 22, "t1"),
            "52905bfe8cc8f1849a40aa3830881cdbf89e5849969684be7041f073a1359271");
}

TEST(Vectors, MatchForWrappedKeys) {
  auto nonce = counting_bytes<12>();
  EXPECT_EQ(EntryOwner::personal(counting(), "e1")
                .unwrap(sealed("y7lKQmtV5wL1wX2x2l9MIYsy8KUTNu/7pNVthzeC5H6sLp12dX9EtwZ0x4F9Hhk8", nonce)),
            filled(0x42));
  EXPECT_EQ(to_hex(derive_key(counting(), label::vault_kek)),
            "2116e6aa3181ef4725b39d4966e6889fd0ed1cb01689c5f493cbbfe1e2c84f91");
  // The account and the version, u1 and 3, are part of what opens this key. The ciphertext has 48
  // bytes: 32 for the key and 16 for the tag.
  EXPECT_EQ(unwrap_data_key(sealed("ADMP+FBh2ViuWRn9RJVAg1azQc3bBwoinKnVn7PjRqlR0FvqLt7TMnEOvQGrf9vn", nonce),
                            counting(), "u1", 3),
            filled(0x42));
}

TEST(Vectors, MatchForLocalVaults) {
  auto salt = counting_bytes<16>();
  // Both vectors with a password use new_password_cost, so raising that cost breaks them. Vaults
  // already locked are not affected, as each lock carries the cost it was made with.
  EXPECT_EQ(to_hex(derive_from_password("password", salt, new_password_cost).value()),
            "de798f9ab1bd19b572b64b7633fd543fb5e5174646cc0a2647542a39eaa118bb");

  PasswordLock password{sealed("Waswvxi3XN3uG4oO8rmo/DkmwzGjKXBbLj84ntZc0TylS7PUbnd32ykagbwLhp41", sevens),
                        salt, new_password_cost};
  EXPECT_EQ(unlock_vault(std::move(password), SecureString::copy_of("password"), "u1", filled(0x33)).value(),
            counting());
  DeviceLock device{sealed("xIPwlPrfYd10fU/zWZuDrVFgfP4zVpxwL6BhKwf22jZkxOgw8z6gq6uTfzMiXJy9", sevens)};
  EXPECT_EQ(unlock_vault(std::move(device), {}, "u1", filled(0x33)).value(), counting());
}

TEST(Vectors, MatchForRecoveryKeys) {
  // The recovery key goes in as words, so this covers reading them back as well as opening the
  // seal.
  EXPECT_EQ(
      open_recovery_key(to_words(filled(0)),
                        sealed("To7t991tUDbaSY1wOb9xp3mhRGxjv6fmRxycJBARMkYpkuX+ADHQon3MvapPLS+v", sevens)),
      counting());
  EXPECT_EQ(to_base64(recovery_proof_key(counting(), "u1").public_key()),
            "YBVqo4IvRKDfyPWmOnE0PVHuw0ojEuV5IOm/g+Q0PFA=");
}

TEST(Vectors, MatchForSignatures) {
  EntryToSign entry{"e1", "u1", "1", "AA==", "AA==", "AA==", "AA==", "e1"};
  SigningKey writer(counting());
  auto signature = to_base64(sign_entry(writer, entry));
  EXPECT_EQ(signature,
            "JsBVEJZ/WWJYgHrW4JBvOnjN3/03gxpoQSguwvuviBpx7F4mJ7FZ/5fHn2TvSWUwlMOwMYRnVMPTmIiEt1uiCQ==");
  EXPECT_TRUE(is_signed_by(to_base64(writer.public_key()), entry, signature));
  // The values stay the same and only change places, so the refusal shows that the signature also
  // covers which field holds which value.
  std::swap(entry.userId, entry.cekVersion);
  EXPECT_FALSE(is_signed_by(to_base64(writer.public_key()), entry, signature));

  auto list = sign_key_list(SigningKey(filled(0x11)), ExchangeKey(filled(0x22)), "u1", 1).value();
  // Start and end are compared apart from the signature, so that a change in the order of members
  // can be told from a change in signing.
  EXPECT_TRUE(list.data.starts_with(R"({"v":1,"userId":"u1","signingPublicKey":")")) << list.data;
  EXPECT_TRUE(list.data.ends_with(R"(=","flags":0,"createdAt":1})")) << list.data;
  EXPECT_EQ(list.signature,
            "KPibZZFYy4Ft7uO0aJ9plYBWozdLPgJB9I3xyqYnansvTJJmiZzIF5D9lT3tyIKGyH1ephAXtv3rcdEgHmDVDQ==");

  // User, device and session have different letters, so exchanging two of them would change the
  // expected bytes.
  OfflinePermitRecord permit{.version = 1,
                             .userId = "u",
                             .deviceId = "d",
                             .sessionId = "s",
                             .issuedAt = 1,
                             .expiresAt = 2,
                             .dekVersion = 3};
  EXPECT_EQ(to_hex(permit_signed_bytes(permit)),
            "010000000100000000000000750100000000000000640200000000000000030000000100000000000000730100000000"
            "000000");
}

TEST(Vectors, MatchForRecoveryWords) {
  // Makes 23 equal words and a last one. 24 words of 11 bits hold 264 bits: 256 of the key and 8
  // of checksum, which is why the last word differs from the others.
  auto repeated = [](std::string_view word, std::string_view last) {
    std::string words;
    for (int i = 0; i < 23; ++i) words += std::string(word) + ' ';
    return words += last;
  };
  EXPECT_EQ(to_words(filled(0)).view(), repeated("abandon", "art"));
  EXPECT_EQ(to_words(filled(0xff)).view(), repeated("zoo", "vote"));
  EXPECT_EQ(from_words(repeated("  Zoo\n", "\u3000vote ")),
            filled(0xff));  // as a user types it, or an input method for Asian languages

  // All 24 words are known, so only the checksum can fail.
  EXPECT_EQ(from_words(repeated("zoo", "zoo")).error().detail, "Invalid recovery key: wrong checksum");
  EXPECT_EQ(from_words(repeated("zoo", "vot")).error().detail, "Invalid recovery key: unknown word");
  // The last argument holds two words, which makes 25.
  EXPECT_EQ(from_words(repeated("zoo", "vote vote")).error().detail, "Invalid recovery key: too many words");
  // Neither "vot" nor "zo" is a word of the list; the first one is returned.
  EXPECT_EQ(find_unknown_word(" Zoo\n vot zo ")->view(), "vot");
  EXPECT_EQ(find_unknown_word(" Zoo vote "), std::nullopt);
  EXPECT_EQ(from_words("").error().detail, "Invalid recovery key: wrong number of words");
  // These twelve words are valid with a correct checksum, but hold 16 bytes instead of 32. The
  // error is therefore about the length, not the words.
  EXPECT_EQ(from_words("zoo zoo zoo zoo zoo zoo zoo zoo zoo zoo zoo wrong").error().detail,
            "Invalid recovery key length");
}

}  // namespace
}  // namespace vostel::crypto
