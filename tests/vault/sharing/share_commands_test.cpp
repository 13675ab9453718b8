/*
 * Plays an owner's and a recipient's device against each other through the sharing commands, with
 * the test standing in for the server and the key log. `entry` and `list` hold what the server
 * would have now, and the helpers build each input from them at the time of the call. A test
 * therefore has to store a newly signed list before the next command, and keep an old message
 * before it seals the entry again. Results of one device go into the input of the other, changed
 * where a refusal is expected.
 */
#include <gmock/gmock.h>

#include "crypto/entry_binding.h"
#include "device.h"
#include "vault/sharing/entry_share.h"
#include "vault/sharing/share_list.h"

namespace vostel::vault {
namespace {

using people::Person, people::PersonCheck, test::must, testing::ElementsAre, testing::HasSubstr;

using Standing = people::KeyConfirmation::Kind;

std::string text_of(const json::value& value) { return std::string(value.as_string()); }

/// Anna shares a host with Ben.
class Sharing : public test::CommandTest {
 protected:
  // Leaves Anna with a signed list number 1 that names Ben by the hash of his address, as his
  // account is not known yet. Signing and noting are separate steps; the noted number is what
  // later lists are measured against.
  Sharing() {
    seal_entry(
        "e1",
        R"({"name":"box","host":"10.0.0.1","port":22,"username":"root","authType":"none","createdAt":7})");
    // The hash ties the list to this wrapped entry key, so the entry has to be sealed first.
    auto first = fmt::format(
        R"({{"v":1,"ownerId":"user-a","entryId":"e1","seq":1,"generation":1,"ownerWrapHash":"{}",)"
        R"("recipients":[{{"invitationId":"i1","addressHash":"{}"}}]}})",
        owner_wrap_hash(entry.encryptedCek, entry.cekNonce), share_address_hash("ben@example.org"));
    list = call(annas, "share_sign_list", {{"expectedUserId", "user-a"}, {"list", first}});
    call(annas, "share_note_list", {{"expectedUserId", "user-a"}, {"list", list}});
  }

  // A failure is recorded with the command's name and the test goes on with null.
  json::value call(Device& device, std::string name, json::object input) {
    auto answer = run(device.commands.call({"main"}, name, json::object{{"input", std::move(input)}}));
    if (answer) return json::parse(*answer);
    ADD_FAILURE() << name << ": " << answer.error().text;
    return nullptr;
  }
  std::string error_of(Device& device, std::string name, json::object input) {
    auto answer = run(device.commands.call({"main"}, name, json::object{{"input", std::move(input)}}));
    return answer ? "no error" : answer.error().text;
  }

  /// Seals the entry as the owner's page does.
  void seal_entry(std::string id, std::string_view payload) {
    EncryptedEntry fresh{{.payloadAad = must(crypto::personal_host_binding(id))}, id};
    fresh.personalWorkspaceId = "user-a";
    EntryCipher cipher(annas.keys, annas.get<people::TeamKeyManagerState>());
    // Sealing again under the same id gives a new entry key, so `list` then names the hash of the
    // old one until a rewrap signs a new list.
    entry = must(cipher.seal(std::move(fresh), as_bytes(payload)));
  }

  json::object of_owner() {
    auto key = Device::sealed(anna.exchange.secret(), anna, "x25519_private_key");
    return {{"expectedUserId", "user-a"},
            {"entryId", entry.id},
            {"entryType", "host"},
            {"encryptedCek", entry.encryptedCek},
            {"cekNonce", entry.cekNonce},
            {"ownerEncryptedPrivateKey", key.ciphertext},
            {"ownerPrivateKeyNonce", key.nonce},
            {"currentList", list},
            {"liveInvitationIds", {"i1"}}};
  }
  // The address has blanks and capitals that the listed one lacks. Both must give the same hash,
  // or Ben's invitation would not be found.
  json::object for_ben() {
    auto input = of_owner();
    input.insert({{"recipientUserId", "user-b"},
                  {"invitationId", "i1"},
                  {"recipientEmail", " Ben@Example.org "},
                  {"recipientPublicKey", ben.exchange_key()}});
    return input;
  }

  /// What Ben gets from the server about a share.
  json::object received(const json::value& share, uint32_t generation) {
    crypto::EntryToSign state{entry.id,           "user-a",        "1",
                              entry.encryptedCek, entry.cekNonce,  entry.encryptedPayload,
                              entry.payloadNonce, entry.payloadAad};
    auto signed_state = record::to_json(state).as_object();
    // The signature below is made over the state with its user id, while the sent entry leaves it
    // out and `ownerId` names the owner.
    signed_state.erase("userId");
    signed_state["signature"] = to_base64(crypto::sign_entry(anna.signing, state));
    auto key = Device::sealed(ben.exchange.secret(), ben, "x25519_private_key");
    return {{"expectedUserId", "user-b"},
            {"ownerId", "user-a"},
            {"entryId", entry.id},
            {"entryType", "host"},
            {"generation", generation},
            {"wrappedCek", share.at("wrappedCek")},
            {"wrappedCekNonce", share.at("wrappedCekNonce")},
            {"recipientEncryptedPrivateKey", key.ciphertext},
            {"recipientPrivateKeyNonce", key.nonce},
            {"ownerPublicKey", anna.exchange_key()},
            {"ownerSigningPublicKey", anna.signing_key()},
            {"shareList", list},
            {"entry", signed_state}};
  }
  // The wrapped key comes from `share_open_received`, which sealed it anew for Ben's account, but
  // the payload is still the owner's text. That is why the workspace is the owner's too.
  json::object to_load(const json::value& key, uint32_t generation) {
    return {{"expectedUserId", "user-b"},
            {"ownerId", "user-a"},
            {"entryId", entry.id},
            {"entryType", "host"},
            {"generation", generation},
            {"encryptedCek", key.at("encryptedCek")},
            {"cekNonce", key.at("cekNonce")},
            {"encryptedPayload", entry.encryptedPayload},
            {"payloadNonce", entry.payloadNonce},
            {"payloadAad", entry.payloadAad},
            {"personalWorkspaceId", "user-a"}};
  }
  // Stores the new list, which the following commands take as the current one.
  json::value share_with_ben() {
    auto share = call(annas, "share_seal_for_recipient", for_ben());
    list = share.at("shareList");
    return share;
  }

  // Read by the log at each question, so a test can change the outcome between two commands.
  Standing answer = Standing::kept;
  std::vector<std::string> asked;
  PersonCheck log{[this](std::string account, people::ServedPerson person,
                         people::ServedKey) -> Task<Result<people::KeyConfirmation>> {
    asked.push_back(account + " about " + person.userId);
    co_return people::KeyConfirmation{answer};
  }};
  Person anna{"user-a", 7}, ben{"user-b", 8};
  // Both devices are built from the people and the log, so those are declared before them.
  Device annas{context.get_executor(), anna, log}, bens{context.get_executor(), ben, log};
  EncryptedEntry entry;
  json::value list;
};

TEST_F(Sharing, OpensAnEntryOnTheRecipientsDevice) {
  auto share = share_with_ben();
  // Sharing does not change the entry key, so the generation stays 1, while the list goes from
  // number 1 to 2 because Ben's account now stands in place of his address.
  EXPECT_EQ(share.at("generation"), 1);
  auto named = must(ShareList::parse(text_of(list.at("list"))));
  EXPECT_EQ(must(named.seq()), 2);
  EXPECT_THAT(named.recipients(), ElementsAre("user-b"));

  auto key = call(bens, "share_open_received", received(share, 1));
  auto summary = call(bens, "share_load_entry", to_load(key, 1));
  EXPECT_EQ(summary.at("host"), "10.0.0.1");
  EXPECT_EQ(bens.get<HostManagerState>().find("e1")->teamId, "shared:user-a");
  // Loading the same share again is allowed; the id is refused further down, when it belongs to
  // another vault.
  call(bens, "share_load_entry", to_load(key, 1));
  // Anna's device asks once, when it seals for Ben. Ben's two questions belong to the opening,
  // which gets an exchange and a signing key; the loads carry no public key and add none.
  EXPECT_THAT(asked, ElementsAre("user-a about user-b", "user-b about user-a", "user-b about user-a"));

  // A shared entry must not replace the recipient's own one.
  SshHost own = *bens.get<HostManagerState>().find("e1");
  // Without its team id the copied host counts as Ben's own, under the id that the share also
  // uses.
  own.teamId.reset();
  must(bens.get<HostManagerState>().load_host("e1", own));
  EXPECT_EQ(error_of(bens, "share_load_entry", to_load(key, 1)),
            "An entry with this id is already loaded from another vault");
}

TEST_F(Sharing, RejectsWhatTheOwnerHasNotSigned) {
  auto share = share_with_ben();
  // Starts from a good message each time and spoils one field, so the text of the error shows
  // which check caught it.
  auto change = [&](auto lie) {
    auto input = received(share, 1);
    lie(input);
    return error_of(bens, "share_open_received", std::move(input));
  };
  EXPECT_EQ(change([](auto& input) { input["shareList"].as_object()["list"] = "{}"; }),
            "The share list is not the owner's");
  EXPECT_EQ(change([](auto& input) { input["generation"] = 2; }),
            "The owner's share list does not name this account");
  EXPECT_EQ(change([](auto& input) { input["entryId"] = "e2"; }),
            "The owner's share list does not name this account");
  // This change breaks the entry's signature as well, but the comparison with the hash in the list
  // comes first.
  EXPECT_EQ(change([](auto& input) { input["entry"].as_object()["cekNonce"] = "AAAA"; }),
            "The shared entry is not the one the owner's list names");
  // The hash in the list covers the wrapped key and its nonce, not the payload, so here the
  // signature has to catch the change.
  EXPECT_EQ(change([](auto& input) { input["entry"].as_object()["encryptedPayload"] = "AAAA"; }),
            "The shared entry is not signed by its owner");
  EXPECT_EQ(change([](auto& input) { input["entryType"] = "folder"; }),
            "Invalid key: Not an entry kind that is shared");
  EXPECT_EQ(change([](auto& input) { input["ownerId"] = "a:b"; }), "Not a plain id");
  EXPECT_THAT(change([](auto& input) { input["teamId"] = "t1"; }), HasSubstr("unknown field `teamId`"));

  auto key = call(bens, "share_open_received", received(share, 1));
  auto input = to_load(key, 1);
  // The load input has no signature to check. A payload changed after the opening is stopped by
  // the decryption instead.
  input["encryptedPayload"] = "AAAA";
  EXPECT_EQ(error_of(bens, "share_load_entry", input), "Decryption failed. The password may be incorrect.");
  input = to_load(key, 1);
  input["personalWorkspaceId"] = nullptr;
  EXPECT_EQ(error_of(bens, "share_load_entry", input), "Crypto error: Entry names no personal workspace");
}

TEST_F(Sharing, RequiresKeysConfirmedByTheLog) {
  auto share = share_with_ben();
  // An open question counts as a no on both sides: neither sealing nor opening goes on with keys
  // that the log has not confirmed.
  for (auto unsure : {Standing::not_checked, Standing::no_list_yet}) {
    answer = unsure;
    EXPECT_THAT(error_of(annas, "share_seal_for_recipient", for_ben()),
                HasSubstr("could not confirm this person's keys"));
    EXPECT_THAT(error_of(bens, "share_open_received", received(share, 1)),
                HasSubstr("could not confirm this person's keys"));
  }
}

TEST_F(Sharing, SealsANewEntryKeyForTheListedRecipients) {
  auto first = share_with_ben();
  // User-c is not in the signed list, so of these two recipients one gets a wrap. The function
  // builds its input at each call, from the latest entry and list.
  auto rewrap = [&] {
    auto input = of_owner();
    input["recipients"] = {{{"shareId", "s1"}, {"userId", "user-b"}, {"publicKey", ben.exchange_key()}},
                           {{"shareId", "s2"}, {"userId", "user-c"}, {"publicKey", ben.exchange_key()}}};
    return input;
  };
  // The entry key has not changed since it was shared. Wrapping it again would give a new
  // generation without a new key.
  EXPECT_EQ(error_of(annas, "share_rewrap", rewrap()),
            "This key of the entry was shared before; it is not wrapped again");

  // Taken before the entry is sealed again, because `received` reads the current entry and list.
  auto old = received(first, 1);
  seal_entry("e1", "{}");
  auto result = call(annas, "share_rewrap", rewrap());
  // This is the generation being replaced; the wraps themselves belong to generation 2.
  EXPECT_EQ(result.at("expectedGeneration"), 1);
  ASSERT_EQ(result.at("wraps").as_array().size(), 1);
  list = result.at("shareList");
  // Opening generation 2 makes Ben's account remember it. The kept message of generation 1 still
  // has valid signatures, but is refused from then on.
  call(bens, "share_open_received", received(result.at("wraps").at(0), 2));
  EXPECT_EQ(error_of(bens, "share_open_received", old),
            "An older key of a shared entry than this account saw");

  // A recipient without a usable key is left waiting; the others get the new one.
  for (std::string key : {std::string(43, 'A') + "=", std::string("AAAA")}) {
    // Each round needs a new entry key, or the rewrap would be refused as a repeated one. The
    // first public key has the right length and fails later than the short one.
    seal_entry("e1", "{}");
    auto input = rewrap();
    input["recipients"].at(0).at("publicKey") = key;
    result = call(annas, "share_rewrap", input);
    EXPECT_TRUE(result.at("wraps").as_array().empty());
    // The list moves on even if no wrap was made, and the next round has to build on it.
    list = result.at("shareList");
  }

  // So is one whose key can't be confirmed now.
  answer = Standing::no_list_yet;
  seal_entry("e1", "{}");
  result = call(annas, "share_rewrap", rewrap());
  EXPECT_TRUE(result.at("wraps").as_array().empty());
  // Ben gets no wrap but stays in the signed list, so a later rewrap can serve him.
  EXPECT_THAT(must(ShareList::parse(text_of(result.at("shareList").at("list")))).recipients(),
              ElementsAre("user-b"));
}

TEST_F(Sharing, RejectsListsOlderThanTheLatest) {
  auto sign = [&](std::string_view text, json::value previous = nullptr) {
    return error_of(annas, "share_sign_list",
                    {{"expectedUserId", "user-a"}, {"list", text}, {"previous", std::move(previous)}});
  };
  auto numbered = [](int seq) {
    return fmt::format(R"({{"v":1,"ownerId":"user-a","entryId":"e1","seq":{}}})", seq);
  };
  // Number 1 was noted in the constructor, so another list with that number is not newer.
  EXPECT_EQ(sign(numbered(1)), "An older share list than this account saw");
  // The current list is number 1, so its follower must be number 2; a gap is refused like a step
  // back.
  EXPECT_EQ(sign(numbered(3), list), "The share list does not follow the previous one");
  EXPECT_EQ(sign(numbered(2), list), "no error");
  EXPECT_EQ(sign(R"({"v":1,"ownerId":"user-b","entryId":"e1","seq":2})"), "A share list of another account");
  EXPECT_EQ(sign(R"({"v":1,"ownerId":"user-a","seq":2})"), "A share list names its entry");
  auto forged = list;
  forged.as_object()["signature"] = "AAAA";
  EXPECT_EQ(sign(numbered(2), forged), "The previous share list is not this account's");

  // Number 2 was signed above but never noted, so sharing can still start from list 1 and sign its
  // own number 2.
  auto fresh = share_with_ben();
  call(annas, "share_note_list", {{"expectedUserId", "user-a"}, {"list", list}});
  list = fresh.at("shareList");
  // A current list with the noted number is accepted; being equal is not being older. Ben is now
  // listed by account, and sealing for him again still works.
  EXPECT_EQ(error_of(annas, "share_seal_for_recipient", for_ben()), "no error");
  // Noting is for an account's own lists, so Ben's device turns down the one that Anna signed.
  EXPECT_EQ(error_of(bens, "share_note_list", {{"expectedUserId", "user-b"}, {"list", list}}),
            "The share list is not this account's");
}

}  // namespace
}  // namespace vostel::vault
