/*
 * Checks the sharing functions directly, without devices or commands: how an entry key is sealed
 * for a recipient, how share lists are parsed, changed and signed, and how database keys are built
 * from ids. Fixed people and a fixed share make the results comparable with stored values. The
 * refusals compare the full error text, which shows the check that failed and, where an input has
 * two faults, which check runs first.
 */
#include <gmock/gmock.h>

#include "people/teams/team.h"
#include "vault/sharing/entry_share.h"
#include "vault/sharing/share_list.h"

namespace vostel::vault {
namespace {

using people::Person, people::counting_key, test::must, testing::ElementsAre;

// Turns the error types of the different functions into `Error`, so that one helper can compare
// their texts.
template <class T, class E>
std::string error_of(const std::expected<T, E>& result) {
  return result ? "no error" : Error(result.error()).text;
}

// The stored values below were made with these people, ids and generation; another value here
// would break them.
struct EntryShare : testing::Test {
  Person anna{"user-a", 7}, ben{"user-b", 8}, cleo{"user-c", 9};
  ShareDescriptor share{"user-a", "user-b", "e1", "host", 3};
  std::string nonce = "BwcHBwcHBwcHBwcH";
};

// Made with an independent library.
TEST_F(EntryShare, MatchesVectorsOfAnIndependentLibrary) {
  crypto::SealedText sealed{"rk2A5qd4cKBxMND0pZAzNy33lM3m7t0xVGq0UWKji9UkrLnkCrwd6Cetz0LSh5u6", nonce};
  // Sealing chooses its own nonce, so its ciphertext can't be compared with a stored one. The
  // stored ciphertext is opened instead, and from sealing the hash of the recipient's key is
  // compared.
  EXPECT_EQ(must(open_entry_share(sealed, ben.exchange, anna.exchange_key(), share)), counting_key());
  EXPECT_EQ(must(seal_entry_share(counting_key(), anna.exchange, ben.exchange_key(), share)).recipientKeyHash,
            "04492a4f535db3a16c6d3c6781fcd0054f333fdd609fe79f921f6ecda7e4bdf7");

  // The hash of payload, nonce and binding is part of what the received key is opened with, so the
  // key works only together with that state of the entry.
  auto state = received_key_state("payload", "nonce", "aad");
  EXPECT_EQ(state, "7f8ad5c78ac3b41654fde43ff639431f779075f83b5c47cca765e4e222daa8dd");
  auto received =
      crypto::from_text({"2ZeGzJV51ZHbbDUBQCZmuPGzZxIXw6iKz0rkVjk6bBcS1yV/KsNRfaPyNKbpgZeQ", nonce}).value();
  EXPECT_EQ(must(open_received_key(received, ben.data_key, {"user-a", "e1", 3, state})), counting_key());

  EXPECT_EQ(owner_wrap_hash("cek", "nonce"),
            "17430f3507d37074462f897f4672190a49c25acdf84dc4c79290c9c4f4baf30d");
  // The address has a no-break space, a line break and a capital sigma at the end of a word, where
  // lowercasing depends on the position. Owner and recipient must treat all of these alike to get
  // the same hash.
  EXPECT_EQ(share_address_hash("\u00a0 ΟΔΟΣ@Example.org\n"),
            "eb9822958adcab3dc92d8b59c5c414dd8c148734b13cd053722a5f91a18928a8");
  // Ed25519 signatures are deterministic, so the whole signature can be compared.
  EXPECT_EQ(sign_share_list(anna.signing, R"({"v":1})"),
            "aibtyq/TCCgpcojdAcIx4EIgYx1i51+zaRNbsuSmiNJzAKoH9xv3bBt2aJlwbJdcAdFxYvYAiPEawhGPpO6RCg==");
}

TEST_F(EntryShare, OpensOnlyForItsRecipientOwnerAndEntry) {
  auto sealed = must(seal_entry_share(counting_key(), anna.exchange, ben.exchange_key(), share));
  auto open = [&](const Person& recipient, const Person& owner, const ShareDescriptor& as) {
    return open_entry_share({sealed.wrappedCek, sealed.wrappedCekNonce}, recipient.exchange,
                            owner.exchange_key(), as);
  };
  EXPECT_EQ(must(open(ben, anna, share)), counting_key());
  EXPECT_FALSE(open(cleo, anna, share));
  // The right recipient still fails with another owner's public key: both key pairs go into the
  // shared secret, so opening also shows who sealed.
  EXPECT_FALSE(open(ben, cleo, share));
  // Changes one part of the description at a time, such as generation 3 to 4. The keys stay right,
  // so each failure shows that the part is bound to the ciphertext.
  for (auto change : std::initializer_list<void (*)(ShareDescriptor&)>{
           [](auto& it) { it.owner_id = "user-c"; }, [](auto& it) { it.recipient_id = "user-c"; },
           [](auto& it) { it.entry_id = "e2"; }, [](auto& it) { it.entry_type = "identity"; },
           [](auto& it) { it.generation = 4; }}) {
    auto other = share;
    change(other);
    EXPECT_FALSE(open(ben, anna, other));
  }

  auto seal = [&](std::string_view recipient, const ShareDescriptor& as) {
    return error_of(seal_entry_share(counting_key(), anna.exchange, recipient, as));
  };
  EXPECT_EQ(seal("AAAA", share), "Invalid key: A share needs a 32-byte X25519 key");
  // This key has the right length, so it passes the size check and is refused when the secret is
  // derived.
  EXPECT_EQ(seal(to_base64(crypto::PublicKey{}), share), "Key derivation failed.");
  auto wrong = share;
  wrong.entry_type = "Host";
  // Kinds are compared exactly, so a capital letter is enough for a refusal.
  EXPECT_EQ(seal(ben.exchange_key(), wrong), "Invalid key: Not an entry kind that is shared");
  wrong = share;
  // A colon is no part of a plain id.
  wrong.owner_id = "user:a";
  EXPECT_EQ(seal(ben.exchange_key(), wrong),
            "Invalid key: A share names its entry and accounts by plain ids");
}

// Puts the text into both members unquoted, so a case can also be a fraction, a string or null.
std::string list_with(std::string_view seq) {
  return fmt::format(R"({{"v":1,"seq":{0},"generation":{0}}})", seq);
}

TEST(ShareList, AcceptsOnlyWholeNumbersInRange) {
  // The upper limit is one below the largest signed 32-bit number, so the number after an accepted
  // one still fits.
  for (auto text : {"1", "2147483646"})
    EXPECT_EQ(std::to_string(must(must(ShareList::parse(list_with(text))).seq())), text);
  for (auto text : {"0", "-1", "2147483647", "1.5", "1.0", "1e3", "\"1\"", "null"}) {
    // Parsing succeeds with a bad number; the error comes when the number is read. `1.0` and `1e3`
    // are whole in value but are refused for how they are written.
    auto list = must(ShareList::parse(list_with(text)));
    EXPECT_EQ(error_of(list.seq()), "A share list's number is out of range");
    EXPECT_EQ(error_of(list.generation()), "A share list's generation is out of range");
  }
  // The version has to be the integer 1, and a missing one counts as unknown. Text that is no JSON
  // gets the other message.
  for (auto text : {R"({"v":1.0})", R"({"v":2})", R"({"v":"1"})", "[]", "{}"})
    EXPECT_EQ(error_of(ShareList::parse(text)), "Unknown share list format");
  EXPECT_EQ(error_of(ShareList::parse(R"({"v":1)")), "Malformed share list");
}

TEST(ShareList, ReplacesAnAddressByTheAccountThatAccepted) {
  auto list = must(ShareList::parse(R"({"v":1,"new":[1,{"b":0,"a":0}],"recipients":[
      {"invitationId":"i1","addressHash":"h1"}, {"invitationId":"i2","userId":"u2"}, {"invitationId":"old","userId":"u3"},
      {"invitationId":"i4","userId":null,"addressHash":"h4","since":7}, {"userId":"u5"}, 7]})"));
  // Drops the entry with the id `old`, the one without an invitation id and the bare 7. Of the
  // three that stay, i2 alone has an account, hence the single recipient.
  list.keep_invitations({"i1", "i2", "i4"});
  EXPECT_THAT(list.recipients(), ElementsAre("u2"));

  auto unknown = "The owner's share list does not name this person";
  // The three refusals differ in cause: i1 has another address hash, i2 already belongs to another
  // account, and `old` was dropped above.
  EXPECT_EQ(error_of(list.name_recipient("i1", "u1", "h2")), unknown);
  EXPECT_EQ(error_of(list.name_recipient("i2", "u1", "h1")), unknown);
  EXPECT_EQ(error_of(list.name_recipient("old", "u3", "h3")), unknown);
  // The hash fits and no account is set, so u4 takes the place of the address, which becomes null.
  EXPECT_TRUE(list.name_recipient("i4", "u4", "h4"));
  // Naming the same account again succeeds whatever the hash is, so the step can be repeated after
  // an interruption.
  EXPECT_TRUE(list.name_recipient("i2", "u2", "anything"));
  // Members that these functions don't use, such as `new` and `since`, survive. Names are sorted
  // at every depth, which gives equal lists the same text to sign.
  EXPECT_EQ(list.to_text(),
            R"({"new":[1,{"a":0,"b":0}],"recipients":[{"addressHash":"h1","invitationId":"i1"},)"
            R"({"addressHash":null,"invitationId":"i2","userId":"u2"},)"
            R"({"addressHash":null,"invitationId":"i4","since":7,"userId":"u4"}],"v":1})");

  auto without = must(ShareList::parse(R"({"v":1})"));
  // Without a recipients member there is nothing to keep, and this passes quietly; naming somebody
  // then fails.
  without.keep_invitations({});
  EXPECT_EQ(error_of(without.name_recipient("i1", "u1", "h1")), "Malformed share list");
}

TEST(ShareList, IsAcceptedOnlyWithItsOwnersSignature) {
  Person anna("user-a", 7), ben("user-b", 8);
  std::string text = R"({"v":1,"ownerId":"user-a","entryId":"e1"})";
  SignedList list{text, sign_share_list(anna.signing, text)};
  auto read = [&](const Person& owner, std::string_view entry) {
    return error_of(read_own_list(list, owner.signing_key(), owner.id, entry));
  };
  EXPECT_EQ(read(anna, "e1"), "no error");
  // The signature is good here. The entry is compared too, so that a list can't be used for
  // another entry of the same owner.
  EXPECT_EQ(read(anna, "e2"), "The share list names another entry");
  EXPECT_EQ(read(ben, "e1"), "The share list is not this account's");
  // A blank at the end leaves the JSON's meaning alone, but the signature covers the exact text.
  list.list.push_back(' ');
  EXPECT_EQ(read(anna, "e1"), "The share list is not this account's");

  // If a key of small order were accepted, this signature would be valid for every text.
  auto forger = to_base64(std::array<uint8_t, 32>{1});
  EXPECT_FALSE(verify_share_list_signature(forger, {text, to_base64(std::array<uint8_t, 64>{1})}));
}

TEST(ShareRows, RejectIdsThatMakeTheirKeysAmbiguous) {
  // The parts are joined by colons. With a colon inside an id, `a:b` and `c` would give the same
  // key as `a` and `b:c`.
  EXPECT_EQ(must(share_generation_key("u1", "u2", "E-3")), "share_generation:u1:u2:E-3");
  EXPECT_EQ(must(share_wrap_listed_key("u1", "e1", std::string(64, 'A'))),
            "share_wrap_listed:u1:e1:" + std::string(64, 'A'));
  // 128 characters is the longest id allowed; the list below starts with one of 129.
  EXPECT_TRUE(share_seq_key(std::string(128, 'a'), "e1"));
  for (auto& id :
       {std::string(129, 'a'), std::string(), std::string("a_b"), std::string("a:b"), std::string("é")})
    EXPECT_EQ(error_of(share_seq_key("u1", id)), "Not a plain id");
  // Both arguments are bad here, and the message shows that the hash is checked before the id.
  EXPECT_EQ(error_of(share_wrap_listed_key("u1", "a:b", std::string(63, 'a'))), "Not a wrap hash");
}

}  // namespace
}  // namespace vostel::vault
