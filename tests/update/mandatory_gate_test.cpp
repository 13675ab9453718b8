/*
 * Checks when a pending mandatory update stops new work, how stored update state is read and how
 * versions are ordered. The gate test keeps one gate and rewrites the state file for each case, so
 * every check has to read the file afresh. The other two tests call the reader and the comparison
 * directly, without files.
 */
#include "update/mandatory_gate.h"

#include <gtest/gtest.h>

#include "base/clock.h"
#include "rt/threads.h"
#include "support/must.h"
#include "support/temp_folder.h"
#include "update/state_file.h"
#include "update/version.h"

namespace vostel::update {
namespace {

using test::must;

TEST(MandatoryGate, RefusesNewWorkAfterTheDeadline) {
  test::TempFolder folder;
  must(write_file(folder / "vostel", {}));
  Program program{"2.0.0-beta.9", folder / "vostel", folder.path(), {"", "a key", "another"}};
  MandatoryGate gate(program);
  // Empty text means that work may start; otherwise this is the refusal.
  auto refusal = [&] {
    auto checked = rt::run(gate.check_mandatory_update_gate("SSH session"));
    return checked ? "" : checked.error().text;
  };
  EXPECT_EQ(refusal(), "");

  // The first time is reached before the gate looks. The second leaves the test a minute to finish
  // before its cases would turn into refusals.
  std::string passed = std::to_string(now_ms()), ahead = std::to_string(now_ms() + 60'000);
  struct Case {
    std::string members;
    bool refused;
    std::string target = "2.0.0", mode = "deadline", scheduled = "true";
  };
  // A deadline ahead outweighs a past download time, but without a deadline that time refuses, as
  // does having neither. A fractional or repeated deadline refuses nothing, and the mode must
  // match in case. beta.10 is newer than the running beta.9, since the numbers are compared as
  // numbers.
  for (auto& [members, refused, target, mode, scheduled] : std::initializer_list<Case>{
           {R"("deadlineAt": )" + passed, true},
           {R"("deadlineAt": )" + ahead, false},
           {R"("deadlineAt": )" + ahead + R"(, "downloadedAt": )" + passed, false},
           {R"("deadlineAt": null, "downloadedAt": )" + passed, true},
           {R"("releaseId": "r")", true},
           {R"("deadlineAt": 1.5)", false},
           {R"("deadlineAt": 1, "deadlineAt": 1)", false},
           {R"("deadlineAt": 1)", false, "2.0.0", "Deadline"},
           {R"("deadlineAt": 1)", false, "2.0.0", "deadline", "false"},
           {R"("deadlineAt": 1)", false, "2.0.0-beta.9"},  // already running
           {R"("deadlineAt": 1)", true, "2.0.0-beta.10"},
       }) {
    // Built as text so that a member can occur twice.
    std::string text = R"({"updateState": {"pendingUpdate": {"targetVersion": ")" + target +
                       R"(", "installMode": ")" + mode + R"(", "installScheduled": )" + scheduled + ", " +
                       members + "}}}";
    ASSERT_TRUE(write_file(folder / "update-state.local.json", as_bytes(text)));
    std::string expected =
        "A mandatory update to version " + target +
        " is ready to install. Finish current work and let the update install before starting a "
        "new SSH session.";
    EXPECT_EQ(refusal(), refused ? expected : "") << text;
  }
  // The last case left a state file that demands beta.10, so only the emptied key can lift the
  // refusal.
  program.publisher.updater_key.clear();
  EXPECT_EQ(refusal(), "");  // this program can't install updates
}

TEST(StoredState, IsIgnoredUnlessItIsComplete) {
  // The later of two equal members counts. A missing telemetryOptIn reads as false, whereas null
  // makes the entire state unusable, as does a pending update without installScheduled.
  auto state = read_stored_state(
      R"({"updateState": {"activeChannel": "x", "activeChannel": "beta", "crashLoopCounter": 1,)"
      R"("pendingUpdate": {"targetVersion": "2.0.0", "installScheduled": true}}})");
  ASSERT_TRUE(state);
  EXPECT_EQ(state->activeChannel, "beta");
  EXPECT_EQ(state->pendingUpdate->targetVersion, "2.0.0");
  EXPECT_FALSE(state->telemetryOptIn);
  for (auto* unusable : {"", "{}", R"({"updateState": null})", R"({"updateState": {"telemetryOptIn": null}})",
                         R"({"updateState": {"pendingUpdate": {"targetVersion": "2.0.0"}}})"})
    EXPECT_FALSE(read_stored_state(unusable)) << unusable;
}

TEST(Versions, AreOrderedByAge) {
  const char* ascending[] = {"0.9.10",        "1.0.0-alpha", "1.0.0-alpha.1", "1.0.0-beta.2",
                             "1.0.0-beta.11", "1.0.0",       "1.0.1",         "1.10.0"};
  // Places in the list give the expected order. std::find compares pointers here, which works
  // because both come from this array.
  for (auto* a : ascending)
    for (auto* b : ascending)
      EXPECT_EQ(compare_versions(a, b), std::find(std::begin(ascending), std::end(ascending), a) <=>
                                            std::find(std::begin(ascending), std::end(ascending), b))
          << a << " and " << b;
  // Semantic Versioning ignores build metadata in precedence, but here it makes a version newer.
  EXPECT_TRUE(compare_versions("1.0.0+5", "1.0.0") > 0);
}

}  // namespace
}  // namespace vostel::update
