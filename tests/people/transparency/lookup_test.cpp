/*
 * Checks verify_lookup_proof, which decides from the served person, the served key, what was seen
 * before and the log's context whether keys may be used. The fixture holds one honest set of these
 * four inputs, backed by a test log that can make real proofs. Tests alter the inputs and compare
 * the kind of confirmation or the exact reason of the refusal. The exact reason matters, since a
 * forged answer could otherwise be refused by a different check than the one under test.
 */
#include "people/transparency/lookup.h"

#include <gtest/gtest.h>

#include "base/encoding.h"
#include "support/key_log.h"

namespace vostel::people {
namespace {

using test::now, test::day;
using Kind = KeyConfirmation::Kind;

/// Anna's keys as the server sends them, and the log's response about them.
struct Lookup : testing::Test {
  // Bert's entry gives the tree a second account. Anna's two lists become revisions 0 and 1, so
  // there is an older revision that can be passed off as the newest.
  Lookup() {
    log.publish("bert", bert.list(100));
    log.publish("anna", anna.list(100));
    log.publish("anna", anna.list(200));
    person = log.served("anna", anna.list(200));
  }

  // An accepted answer yields a text such as "taken as 1", which matches no expected reason and
  // shows in the failure how it was taken.
  std::string reason() const {
    auto result = verify_lookup_proof(person, served, seen, context);
    return result ? fmt::format("taken as {}", static_cast<int>(result->kind)) : result.error().detail;
  }
  Kind kind() const {
    auto result = verify_lookup_proof(person, served, seen, context);
    EXPECT_TRUE(result) << result.error().detail;
    return result ? result->kind : Kind::not_checked;
  }

  // The order of these members matters, because they are initialised from top to bottom: served
  // reads anna's key, and context is made from log.
  test::KeyLog log{now};
  test::Person anna{"anna"}, bert{"bert"};
  ServedPerson person;
  ServedKey served{ServedKey::Kind::x25519, to_base64(anna.exchange.public_key())};
  PersonSeen seen;
  LogContext context = log.context();
};

TEST_F(Lookup, AcceptsKeysThatTheLogContains) {
  auto result = verify_lookup_proof(person, served, seen, context);
  ASSERT_TRUE(result);
  EXPECT_EQ(result->kind, Kind::kept);
  EXPECT_EQ(result->revision, 1);
  EXPECT_EQ(result->epoch_id, 1);
  // The served key may also be the signing key itself. Its kind decides which key of the list it
  // is compared with.
  served = {ServedKey::Kind::signing, to_base64(anna.signing.public_key())};
  EXPECT_EQ(kind(), Kind::kept);

  // Carl has no list, neither from the server nor in the log, and that is a result of its own and
  // not an error.
  person = log.served("carl", {});
  EXPECT_EQ(kind(), Kind::no_list_yet);
}

TEST_F(Lookup, AcceptsPromisedKeysForThreeDays) {
  person.signedKeyList = anna.list(300);
  person.keyTransparency->pending = true;
  EXPECT_EQ(kind(), Kind::waiting);
  // One second short of three days still waits, and exactly three days is too late.
  seen.promised_at = now - 3 * day + 1;
  EXPECT_EQ(kind(), Kind::waiting);
  seen.promised_at = now - 3 * day;
  EXPECT_EQ(reason(), "the log promised to include this list but has not done so");
}

TEST_F(Lookup, RejectsEveryForgedResponse) {
  // Refers into person, so a lie can change the response in place and the restore at the end of
  // the loop undoes it.
  auto& answer = *person.keyTransparency;
  const ServedPerson honest = person;
  const ServedKey honest_key = served;
  const LogContext honest_context = context;
  // Gives a genuine proof of the same log for another account, so just its link to the label is
  // wrong.
  auto another_place = [&](const std::string& account) { return log.lookup(account).vrfProof; };

  struct Lie {
    std::string_view reason;
    std::function<void()> tell;
  };
  const Lie lies[] = {
      {"list", [&] { person.signedKeyList->data.insert(1, " "); }},
      {"list", [&] { person.signedKeyList = bert.list(200); }},
      {"the served key is not the listed one", [&] { served.key = "x"; }},
      {"the served key is not the listed one", [&] { served.kind = ServedKey::Kind::signing; }},
      {"no answer from the log", [&] { person.keyTransparency.reset(); }},
      {"format version", [&] { answer.formatVersion = 2; }},
      {"the epoch is not recent", [&] { answer.epoch.issuanceTime = "2026-01-01T00:00:00Z"; }},
      {"the epoch is older than one taken before", [&] { context.epoch_floor = 2; }},
      {"the log changed a revision used before", [&] { seen.revision = seen_record_of(1, "another"); }},
      {"root", [&] { answer.epoch.rootHash.pop_back(); }},
      {"vrf proof", [&] { answer.vrfProof = "x"; }},
      {"revision 1 is older than revision 2, seen before",
       [&] { seen.revision = seen_record_of(2, "newer"); }},
      {"revision 0 is older than revision 1, seen before",
       [&] {
         // The record has to be set as well: an answer without a newest revision is reported as
         // revision 0, which is refused here for being below the recorded 1.
         seen.revision = seen_record_of(1, "newer");
         answer.newest.reset();
       }},
      {"the VRF proof does not belong to this label", [&] { answer.vrfProof = another_place("bert"); }},
      {"the VRF proof does not belong to this label",
       [&] { context.key_log.vrf_public_key = anna.signing.public_key(); }},
      {"revision 1 does not decode", [&] { answer.newest->kind = 3; }},
      {"revision 1 is not in the tree", [&] { answer.newest->value += " "; }},
      {"revision 1 is not in the tree", [&] { answer.newest->minEpochId = 7; }},
      {"a newer revision than the one shown is in the tree",
       [&] {
         // Revision 0 is genuine and in the tree, so it can't be refused as false. What gives the
         // lie away is that revision 1 exists too.
         Revision older = log.history("anna").revisions[0];
         answer.newest = older;
       }},
      {"the label is not in the log",
       [&] {
         test::Person carl("carl");
         person = log.served("carl", carl.list(100));
         // The served key must be Carl's as well, or the check against the list would refuse the
         // answer before the log's part is reached.
         served.key = to_base64(carl.exchange.public_key());
       }},
      {"the log marks the keys gone",
       [&] {
         // This changes the log itself and is not undone after the case. Later cases may use the
         // saved honest answer, but a fresh one for anna would show her keys as gone.
         log.mark_gone("anna");
         person = log.served("anna", anna.list(200));
       }},
      {"the log holds another list", [&] { person.signedKeyList = anna.list(300); }},
      {"the log holds a list the server did not hand out", [&] { person.signedKeyList.reset(); }},
      {"the log holds a list the server did not hand out",
       [&] {
         person = log.served("carl", {});
         answer.pending = true;
       }},
  };
  // Each lie starts from the honest state. Of context, just epoch_floor and key_log are put back,
  // so a new case that changes another of its fields has to be matched by a restore here.
  for (auto& [expected, tell] : lies) {
    tell();
    EXPECT_EQ(reason(), expected);
    person = honest;
    served = honest_key;
    seen = {};
    context.epoch_floor.reset();
    context.key_log = honest_context.key_log;
  }
  // Shows that the restored state is still accepted, so the refusals came from the lies and not
  // from leftovers.
  EXPECT_EQ(kind(), Kind::kept);
}

}  // namespace
}  // namespace vostel::people
