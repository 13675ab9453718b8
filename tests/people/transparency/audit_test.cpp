/*
 * Checks how an account judges the log's history of its own keys: clean, foreign at certain
 * revisions, or unproven for a stated reason. The history tests publish lists from different key
 * pairs under one name, may set what was audited before, and compare the judgement as a short
 * string. Revisions count from 0 in order of publishing, and marking the keys gone takes a
 * revision as well. Further tests cover a silent log, promises the log made, and the sealed token
 * that carries audit progress.
 */
#include "people/transparency/audit.h"

#include <gtest/gtest.h>

#include <numeric>

#include "base/encoding.h"
#include "people/transparency/progress.h"
#include "support/key_log.h"

namespace vostel::people {
namespace {

using test::now, test::day;

/// The history of Anna's keys. Before a reset she had other keys.
struct Audit : testing::Test {
  SelfAuditOutcome judge() { return judge(log.history("anna", audited.value_or(0))); }
  SelfAuditOutcome judge(const SelfAnswer& answer) const {
    // Without an earlier audit this stays empty instead of becoming revision 0. The history is
    // asked from 0 in both cases, but only an earlier audit has found something clean.
    auto found_clean = audited.transform([&](uint32_t revision) { return Audited{revision, was_reset}; });
    return kt_audit_verdict(answer, "anna", anna.keys(), found_clean, log.context());
  }
  /// Returns "clean 3", "foreign [2]" or the reason.
  std::string verdict(const SelfAnswer& answer) const {
    auto outcome = judge(answer);
    if (auto* clean = std::get_if<Clean>(&outcome))
      return clean->newest ? fmt::format("clean {}", *clean->newest) : "clean";
    if (auto* foreign = std::get_if<Foreign>(&outcome))
      return fmt::format("foreign [{}]", fmt::join(foreign->revisions, ", "));
    return std::get<Unproven>(outcome).reason;
  }
  std::string verdict() { return verdict(log.history("anna", audited.value_or(0))); }

  void publish(const test::Person& who, std::initializer_list<int64_t> times) {
    for (int64_t time : times) log.publish("anna", who.list(time));
  }

  test::KeyLog log{now};
  // All three publish under the same name and differ in their keys, which is what makes a list
  // foreign.
  test::Person anna{"anna"}, before{"anna"}, stranger{"anna"};
  std::optional<uint32_t> audited;
  bool was_reset = false;  ///< the account was reset after the last audit
};

TEST_F(Audit, ReportsRevisionsWithForeignKeys) {
  publish(anna, {1, 2, 3, 4});
  EXPECT_EQ(verdict(), "clean 3");
  audited = 3;
  EXPECT_EQ(verdict(), "clean 3");
  publish(stranger, {5});
  publish(anna, {6});
  EXPECT_EQ(verdict(), "foreign [4]");
  // The stranger's list was revision 4 and Anna's next one 5. This repeat becomes revision 6 and
  // is foreign although the keys in it are hers.
  publish(anna, {6});  // an old list is published again
  EXPECT_EQ(verdict(), "foreign [4, 6]");
}

TEST_F(Audit, ReportsWhenSomeoneElseMarksTheKeysGone) {
  publish(anna, {1, 2});
  audited = 1;
  log.mark_gone("anna");
  EXPECT_EQ(verdict(), "foreign [2]");
  // The mark at revision 2 was reported while it was the newest entry. Once Anna's own list
  // follows as revision 3, the same mark is accepted.
  publish(anna, {3});
  EXPECT_EQ(verdict(), "clean 3");
}

TEST_F(Audit, ReportsForeignKeysThatWereMarkedGoneLater) {
  publish(anna, {1, 2});
  audited = 1;
  publish(stranger, {3});
  log.mark_gone("anna");
  publish(anna, {4});
  EXPECT_EQ(verdict(), "foreign [2]");
  // Pruning takes away the revisions before 2, so the audited revision 1 is gone too. The foreign
  // list at 2 must still be found.
  log.prune("anna", 2);
  EXPECT_EQ(verdict(), "foreign [2]");
}

TEST_F(Audit, AcceptsNewKeysAfterAReset) {
  // The old keys hold revisions 0 and 1, the mark is 2 and the new keys are 3. Other keys that end
  // in a mark count as those from before a reset.
  publish(before, {1, 2});
  log.mark_gone("anna");
  publish(anna, {3});
  EXPECT_EQ(verdict(), "clean 3");
  // This device has found the old keys clean before.
  audited = 1;
  was_reset = true;
  EXPECT_EQ(verdict(), "clean 3");
  // The old keys are accepted only before the mark. Used again as revision 4, they are foreign.
  publish(before, {4});
  EXPECT_EQ(verdict(), "foreign [4]");
}

TEST_F(Audit, RejectsInvalidOrCurrentKeysBeforeAReset) {
  publish(anna, {1});
  publish(before, {2});
  log.mark_gone("anna");
  publish(anna, {3});
  EXPECT_EQ(verdict(), "foreign [0]");  // before the reset, the current keys can't have been used
  auto answer = log.history("anna");
  // A list that does not verify outweighs the foreign revision 0: the outcome is a reason and
  // names no revisions.
  answer.revisions[1].signature.reset();
  EXPECT_EQ(verdict(answer), "a list in the history does not verify");
}

TEST_F(Audit, AcceptsMissingRevisionsOnlyAfter90Days) {
  // The limit has 600 seconds of slack. A next revision that is ten minutes short of 90 days old
  // passes, and one that came a second later fails.
  const int64_t oldest_allowed = now - 90 * day + 600;
  struct Case {
    int64_t next_came;
    std::string_view verdict;
  };
  for (auto& [next_came, expected] :
       {Case{oldest_allowed, "clean 1"},
        Case{oldest_allowed + 1, "revisions left the tree before the next one was 90 days old"}}) {
    // A fresh log makes the revisions start at 0 again for each case.
    log = test::KeyLog(now);
    publish(anna, {1, next_came});
    log.prune("anna", 1);
    EXPECT_EQ(verdict(), expected);
  }
}

TEST_F(Audit, WaitsForTheFirstListOfANewAccount) {
  EXPECT_EQ(verdict(), "this account's list is not in the log");
  auto answer = log.history("anna");
  // A pending answer means the first list is still on its way. The outcome is clean without a
  // newest revision, so no number is printed.
  answer.pending = true;
  EXPECT_EQ(verdict(answer), "clean");
}

TEST_F(Audit, RejectsEveryForgedResponse) {
  publish(anna, {1, 2, 3, 4});
  // With revision 0 pruned, the honest answer shows 1 to 3 and has to prove that the earlier one
  // is absent. Some of the lies below attack that proof.
  log.prune("anna", 1);
  log.publish("bert", test::Person("bert").list(1));
  const auto honest = log.history("anna");
  auto answer = honest;
  struct Lie {
    std::string_view reason;
    std::function<void()> tell;
  };
  // Each lie changes the shared answer through its reference, and the loop then restores the
  // honest one. So every case fails for a single reason.
  const Lie lies[] = {
      {"format version", [&] { answer.formatVersion = 2; }},
      {"the epoch is not recent", [&] { answer.epoch.issuanceTime = "2026-01-01T00:00:00Z"; }},
      {"the answer is another log's", [&] { answer.vrfPublicKey = to_hex(anna.signing.public_key()); }},
      {"the answer is another account's", [&] { answer = log.history("bert"); }},
      {"root or VRF proof", [&] { answer.vrfProof += "0"; }},
      {"the VRF proof does not belong to this label",
       [&] { answer.vrfProof = log.history("bert").vrfProof; }},
      {"the revisions are not contiguous", [&] { answer.revisions.erase(answer.revisions.begin() + 1); }},
      {"a newer revision than the one shown is in the tree", [&] { answer.revisions.pop_back(); }},
      {"a revision is not in the tree", [&] { answer.revisions[0].value = answer.revisions[1].value; }},
      {"revisions are missing that the tree still holds", [&] { answer.previousAbsence.reset(); }},
      {"revisions are missing that the tree still holds",
       [&] { answer.revisions.erase(answer.revisions.begin()); }},
  };
  for (auto& [expected, tell] : lies) {
    tell();
    EXPECT_EQ(verdict(answer), expected);
    answer = honest;
  }
  // The answer was asked from 0 and starts at revision 1, which is too early for an audit that
  // continues from 2.
  audited = 2;
  EXPECT_EQ(verdict(answer), "the revisions start before the one asked from");
  audited = 7;
  // An answer without revisions counts as revision 0, so it cannot hide that revision 7 was seen.
  answer.revisions.clear();
  EXPECT_EQ(verdict(answer), "revision 0 is older than revision 7, seen before");
}

TEST_F(Audit, ToleratesASilentLogForThreeDays) {
  auto outcome = [](std::optional<uint64_t> due) {
    return record::to_text(describe_audit_failure(due, now));
  };
  EXPECT_EQ(outcome({}), R"({"outcome":"deferred"})");
  EXPECT_EQ(outcome(now + 1), R"({"outcome":"deferred"})");
  // The deadline itself already counts as passed.
  EXPECT_EQ(outcome(now), R"({"outcome":"unproven","reason":"the log has not answered for three days"})");
}

TEST_F(Audit, ReportsPromisesThatTheLogHasNotKept) {
  publish(anna, {1, 2});
  // The digest is that of the second list, which is revision 1. The promise is exactly three days
  // old, so it is broken unless the answer shows that list.
  const LogPromise promise{.person = "anna",
                           .list_digest = crypto::sha256(as_bytes(anna.list(2).data)),
                           .from_revision = 1,
                           .epoch_id = 1,
                           .promised_at = now - 3 * day};
  auto outcome = [&](const LogPromise& promise, const std::optional<SelfAnswer>& answer) {
    return record::to_text(check_log_promise(promise, 0, answer, log.context()));
  };
  auto answer = log.history("anna");
  const std::string broken = fmt::format(R"({{"outcome":"broken","since":{}}})", promise.promised_at);
  EXPECT_EQ(outcome(promise, answer), R"({"outcome":"kept","epochId":1,"revision":1})");
  EXPECT_EQ(outcome(promise, {}), broken);
  auto later = promise;
  later.from_revision = 2;  // a revision from before the promise proves nothing
  EXPECT_EQ(outcome(later, answer), broken);
  // An answer for another label counts like no answer at all.
  answer.label = "uid:bert";
  EXPECT_EQ(outcome(promise, answer), broken);
  // One second short of three days, the log still has time.
  auto fresh = promise;
  fresh.promised_at += 1;
  EXPECT_EQ(outcome(fresh, answer), R"({"outcome":"waiting"})");
  // The question starts one revision before the lowest from_revision: 2 and 1 give 0, while 2
  // alone gives 1.
  EXPECT_EQ(revision_to_ask_from({later, promise}), 0);
  EXPECT_EQ(revision_to_ask_from({later}), 1);
}

TEST(AuditProgress, OpensForItsAccountOnly) {
  // The key has to be the fixed bytes 0 to 31, because the token below was sealed under it.
  std::array<uint8_t, 32> counting;
  std::iota(counting.begin(), counting.end(), 0);
  const crypto::Key32 key(std::move(counting));
  const std::string token = "BwcHBwcHBwcHBwcHBa2scg4XdgDrUSNdxIGVn2Y9lDY=";  // from an independent library
  EXPECT_EQ(kt_progress_open(key, "u1", token), 12);
  EXPECT_FALSE(kt_progress_open(key, "u2", token));
  EXPECT_FALSE(kt_progress_open(key, "u1", ""));
  EXPECT_FALSE(kt_progress_open(key, "u1", token.substr(0, 43)));
  EXPECT_EQ(kt_progress_open(key, "u1", kt_progress_seal(key, "u1", 0xfffffffe)), 0xfffffffe);
}

}  // namespace
}  // namespace vostel::people
