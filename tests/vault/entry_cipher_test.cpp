/*
 * Tests how sealed entries are opened and how payloads are turned into text. An entry carries a
 * binding text that names its record, and opening it has to fail with a particular message once
 * the record, the binding or the key disagree. The cases start from entries sealed by the fixture
 * and spoil a copy. The payload tests need no vault: they read JSON, write it again and compare
 * the exact text.
 */
#include "vault/vault.h"

#include "base/encoding.h"
#include "vault/payload_text.h"

namespace vostel::vault {
namespace {

struct Cipher : Vault {
  // Returns an empty text if the entry opens, else the error's detail, so success and refusal can
  // be compared alike.
  std::string refusal(const EncryptedEntry& entry, EntryKind kind) {
    auto opened = EntryCipher(keys, teams()).open(entry, kind);
    return opened ? "" : static_cast<Error>(opened.error()).detail;
  }
};

TEST_F(Cipher, OpensOnlyEntriesBoundToTheirRecord) {
  auto personal = identity("i", "x"), of_team = identity("i", "x", "t1");
  EXPECT_EQ(refusal(personal, EntryKind::identity), "");
  EXPECT_EQ(refusal(of_team, EntryKind::identity), "");

  struct Case {
    const char* fault;
    EncryptedEntry entry;
    std::function<void(EncryptedEntry&)> change;
    EntryKind kind = EntryKind::identity;
  };
  auto short_nonce = to_base64(Bytes(11));
  // Some cases hold two faults to fix the order of the checks. The binding is checked before the
  // wrapped key is decoded, both nonces are decoded before a length is checked, and the length of
  // the key's nonce comes first. An addition to the binding passes the check and the unwrapping of
  // the key, and fails at the payload. The last case rewrites the binding to fit team t2, so that
  // the absent key is what remains.
  for (auto& [fault, entry, change, kind] : std::initializer_list<Case>{
           {"Crypto error: Entry metadata is not bound to this entry", personal,
            [](auto& e) { e.id = "other", e.encryptedCek = "?"; }},
           {"Crypto error: Entry names no personal workspace", personal,
            [](auto& e) { e.personalWorkspaceId.reset(); }},
           {"Crypto error: Entry is not bound to this personal workspace", personal,
            [](auto& e) { e.personalWorkspaceId = "w2"; }},
           {"Invalid vault payload: Invalid CEK nonce length: 11 (expected 12)", personal,
            [&](auto& e) { e.cekNonce = e.payloadNonce = short_nonce; }},
           {"Invalid vault payload: Invalid payload nonce Base64: Base64 decoding failed: not canonical "
            "base64",
            personal, [&](auto& e) { e.cekNonce = short_nonce, e.payloadNonce = "?"; }},
           {"Crypto error: Decryption failed: Authentication tag invalid or wrong key", personal,
            [&](auto& e) { e.encryptedCek = of_team.encryptedCek; }},
           {"Vault decryption failed: Decryption failed: Authentication tag invalid or wrong key", personal,
            [](auto& e) { e.payloadAad += "|note:x"; }},
           {"Crypto error: Entry metadata is not bound to this entry", of_team, [](auto&) {},
            EntryKind::ssh_key},
           {"Crypto error: Entry metadata is not bound to this team", of_team,
            [](auto& e) { e.teamId = "t2"; }},
           {"Crypto error: Team key not loaded: t2", of_team,
            [](auto& e) { e.teamId = "t2", e.payloadAad = "team_id:t2|entry_id:i|type:identity"; }},
       }) {
    // The elements of an initializer list are const, so the fault is applied to a copy.
    auto changed = entry;
    change(changed);
    EXPECT_EQ(refusal(changed, kind), fault);
  }
}

TEST_F(Cipher, TreatsAnEmptyTeamIdAsPersonalExceptForFolders) {
  auto entry = seal("f", json::object(), "folder");
  entry.teamId = "";
  // The same entry is opened twice and differs just in the kind asked for.
  EXPECT_EQ(refusal(entry, EntryKind::host), "");
  EXPECT_NE(refusal(entry, EntryKind::folder), "");
}

TEST(PayloadText, KeepsUnknownMembersAndBigIntegers) {
  std::string text = R"({"z":[{"b":9223372036854775807,"a":-1}],"é":18446744073709551615,"a":null,"Z":true})";
  auto payload = test::must(read_payload(as_bytes(text)));
  // Members are sorted by their bytes at both levels: "Z", "a", "z", then "é", whose UTF-8 form
  // starts above ASCII. The integers are 2^63 - 1 and 2^64 - 1, which would lose digits if they
  // passed through a double.
  EXPECT_EQ(write_payload(payload).view(),
            R"({"Z":true,"a":null,"z":[{"a":-1,"b":9223372036854775807}],"é":18446744073709551615})");
  std::string long_text(20'000, 'x');  // longer than the writer's buffer
  EXPECT_EQ(write_payload(json::string(long_text)).view(), '"' + long_text + '"');
}

}  // namespace
}  // namespace vostel::vault
