/*
 * Checks the texts that tie an encrypted entry to its record, team and workspace, and the signed
 * permits for offline use. A binding is a row of name:value fields joined by "|"; the tests build
 * such texts, or write them out by hand, and compare the reason for a refusal. The permit test
 * signs records with one of two keys, so that each refusal can be traced to a single cause.
 */
#include <gtest/gtest.h>

#include "base/encoding.h"
#include "crypto/entry_binding.h"
#include "crypto/key_pairs.h"
#include "crypto/offline_permit.h"
#include "filled.h"

namespace vostel::crypto {
namespace {

constexpr std::string_view not_entry = "Entry metadata is not bound to this entry";
constexpr std::string_view not_team = "Entry metadata is not bound to this team";

// Turns success into the word "bound", so that one comparison covers both outcomes and a failure
// prints the reason.
std::string_view reason(const Result<void, NotBound>& result) {
  return result ? std::string_view("bound") : std::string_view(result.error().reason);
}

TEST(EntryBinding, RejectsTextsThatNameAnotherRecordOrTeam) {
  struct Case {
    std::string_view text, record;
    std::optional<std::string_view> team;
    // A default initializer may use an earlier member, so only the rows where the two checks
    // disagree spell as_record out.
    std::string_view expected,
        as_record = expected;  ///< as_record: for check_record_binding, without the team
  };
  // A text is refused for what it names, not for what it leaves out: without entry_id it passes
  // for any record, unless it has the form "h1:ssh-host" for another host. An entry_id field
  // outranks that form. A field given twice is refused even if both values agree, and " entry_id"
  // with a leading blank is not taken for the field.
  for (auto& c : std::initializer_list<Case>{
           {"user_id:u1|entry_id:e1|type:ssh-key|version:1", "e1", {}, "bound"},
           {"user_id:u1|entry_id:e1|type:ssh-key|version:1", "e2", {}, not_entry},
           {"entry_id:e1|entry_id:e1", "e1", {}, not_entry},
           {"entry_id:e1|team_id:t1|team_id:t1", "e1", {}, not_entry},
           {"entry_id:a:b", "a:b", {}, "bound"},
           {" entry_id:e1", "e2", {}, "bound"},
           {"user_id:u1|type:ssh-key|version:1", "e2", {}, "bound"},
           {"e1", "e1", {}, "bound"},
           {"e1", "e2", {}, "bound", not_entry},
           {"", "", {}, "bound"},
           {"h1:ssh-host", "h1", {}, "bound"},
           {"h1:ssh-host|personal_workspace_id:w", "h1", {}, "bound"},
           {"h1:ssh-host", "h2", {}, not_entry},
           {"h1:ssh-host|entry_id:h2", "h2", {}, "bound"},
           {"h1:ssh-hostx", "h2", {}, "bound"},
           {"team_id:t1|entry_id:e1", "e1", "t1", "bound"},
           {"team_id:t1|entry_id:e1", "e1", "t2", not_team, "bound"},
           {"entry_id:e1", "e1", "t2", "bound"},
       }) {
    EXPECT_EQ(reason(check_binding(c.text, c.record, c.team)), c.expected) << c.text << " in " << c.record;
    // The checks part in two rows. A bare "e1" passes check_binding for e2 but fails here, and a
    // wrong team fails only where a team is passed.
    EXPECT_EQ(reason(check_record_binding(c.text, c.record)), c.as_record) << c.text << " in " << c.record;
  }
}

TEST(EntryBinding, RequiresRecordTeamAndTypeForTeamEntries) {
  auto text = team_binding("t1", "e1", "identity").value();
  EXPECT_EQ(text, "team_id:t1|entry_id:e1|type:identity|version:1");
  EXPECT_EQ(reason(check_team_binding(text, "e1", "t1", "identity")), "bound");
  // An empty type is not compared, while a wrong one is refused with the same reason as a wrong
  // record.
  EXPECT_EQ(reason(check_team_binding(text, "e1", "t1", {})), "bound");
  EXPECT_EQ(reason(check_team_binding(text, "e1", "t1", "ssh-key")), not_entry);
  // Here a missing field is a refusal, unlike in check_binding: "entry_id:e1" names the right
  // record but no team.
  for (std::string_view other : {"e1", "entry_id:e1", "e1:ssh-host|team_id:t1", "user_id:u1|type:identity"})
    EXPECT_EQ(reason(check_team_binding(other, "e1", "t1", {})), not_entry) << other;
}

TEST(EntryBinding, RejectsIdsThatBreakItsSyntax) {
  EXPECT_EQ(personal_binding("u1", "e1", "ssh-host").value(),
            "user_id:u1|entry_id:e1|type:unknown|version:1");
  // The bar divides fields, so an id that contains one would read as the start of another field.
  EXPECT_FALSE(personal_binding("u1", "e|1", "identity"));
  EXPECT_FALSE(personal_host_binding("h|1"));
  // Both ids are unusable here, and the team id is reported first.
  EXPECT_EQ(team_binding("t:1", "", "identity").error().detail, "A team entry needs a plain team id");
  EXPECT_EQ(team_binding("t1", "", "identity").error().detail, "A team entry needs a plain entry id");
}

TEST(EntryBinding, RejectsTextsThatNameAnotherWorkspace) {
  EXPECT_EQ(bind_personal_workspace("h1:ssh-host", "ws-1").value(), "h1:ssh-host|personal_workspace_id:ws-1");
  // An empty workspace id leaves the text as it was.
  EXPECT_EQ(bind_personal_workspace("h1", "").value(), "h1");
  // An id of 128 characters is the longest that passes; 129 are refused below.
  EXPECT_TRUE(bind_personal_workspace("h1", std::string(128, 'w')));
  // The last two rows already hold the field. With a value the entry counts as bound, with an
  // empty value as ambiguous.
  for (auto [text, id, error] :
       {std::tuple{"h1", std::string(129, 'w'), "Invalid personal workspace id"},
        {"h1", "a.b", "Invalid personal workspace id"},
        {"personal_workspace_id:ssh-host", "w", "Entry is already bound to a personal workspace"},
        {"personal_workspace_id:", "w", "Crypto error: Entry names its personal workspace ambiguously"}})
    EXPECT_EQ(bind_personal_workspace(text, id).error().text, error);

  constexpr std::string_view bound = "h1:ssh-host|personal_workspace_id:w1";
  EXPECT_EQ(reason(check_personal_workspace(bound, "h1", "w1", "u1")), "bound");
  // An entry that names no workspace belongs to the one whose id equals the user's: here both are
  // u1. An entry bound to w1 does not pass for it.
  EXPECT_EQ(reason(check_personal_workspace("h1:ssh-host", "h1", "u1", "u1")), "bound");
  EXPECT_EQ(reason(check_personal_workspace(bound, "h1", "u1", "u1")),
            "Entry is not bound to this personal workspace");
  EXPECT_EQ(reason(check_personal_workspace(bound, "h1", "", "u1")), "Entry names no personal workspace");
  EXPECT_EQ(
      reason(check_personal_workspace("personal_workspace_id:a|personal_workspace_id:a", "h1", "a", "u1")),
      "Entry names its personal workspace ambiguously");
}

TEST(OfflinePermit, IsRejectedWhenAnyFieldIsWrong) {
  SigningKey server(filled(1)), stranger(filled(2));
  PermitExpectation expected{"u", "d", 1000, 3, to_base64(server.public_key())};
  // The change is made before signing, so the signature stays valid and only the changed field can
  // cause the refusal.
  auto issue = [](const SigningKey& issuer, auto change) {
    OfflinePermitRecord permit{1, "ed25519", "u", "d", "s", 1, 1000, 3, to_base64(issuer.public_key())};
    change(permit);
    permit.signature = to_base64(issuer.sign(permit_signed_bytes(permit)));
    return permit;
  };
  auto unchanged = [](auto&) {};
  auto sound = issue(server, unchanged);
  EXPECT_TRUE(check_permit(sound, expected, 999));
  // The permit ends at its expiry: 999 is still in time, 1000 is not.
  EXPECT_TRUE(check_permit(sound, expected, 1000).error().expired);

  auto refusal = [&](const OfflinePermitRecord& permit) {
    auto error = check_permit(permit, expected, 999).error();
    EXPECT_FALSE(error.expired);
    return error.detail;
  };
  EXPECT_EQ(refusal(issue(server, [](auto& p) { p.version = 2; })), "Unsupported offline permit version: 2");
  EXPECT_EQ(refusal(issue(server, [](auto& p) { p.algorithm = "Ed25519"; })),
            "Unsupported offline permit algorithm: Ed25519");
  EXPECT_EQ(refusal(issue(server, [](auto& p) { p.userId = "v"; })), "Offline permit user mismatch");
  EXPECT_EQ(refusal(issue(server, [](auto& p) { p.deviceId = "e"; })), "Offline permit device mismatch");
  EXPECT_EQ(refusal(issue(server, [](auto& p) { p.expiresAt = 2000; })), "Offline permit expiry mismatch");
  EXPECT_EQ(refusal(issue(server, [](auto& p) { p.dekVersion = 4; })), "Offline permit DEK version mismatch");
  // A session id of blanks counts as missing.
  EXPECT_EQ(refusal(issue(server, [](auto& p) { p.sessionId = "   "; })),
            "Offline permit session ID missing");
  // The stranger's signature fits the key in the permit, so only the comparison with the expected
  // server key can refuse it.
  EXPECT_EQ(refusal(issue(stranger, unchanged)), "Offline permit not issued by this account's server");

  auto forged = sound;
  // Changed after signing. The expectation holds no issue time, so only the signature can give
  // this away.
  forged.issuedAt = 2;
  EXPECT_EQ(refusal(forged), "Offline permit verification failed");
  // Without an expected server key the issuer is not compared.
  expected.serverKey.reset();
  EXPECT_TRUE(check_permit(issue(stranger, unchanged), expected, 999));
}

}  // namespace
}  // namespace vostel::crypto
