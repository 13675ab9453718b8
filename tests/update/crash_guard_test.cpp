/*
 * Plays the starts of a program that keeps ending early, and checks when it goes back to the last
 * release that proved good. Each start is counted in a marker file; once the count is high enough,
 * and the update state and stored manifest allow it, the check returns a plan, which the rollback
 * carries out with the release service. A run that is confirmed removes the marker and becomes the
 * release to return to. The tests write these files directly to set up a situation, and read them
 * back afterwards.
 */
#include "update/crash_guard.h"

#include <gmock/gmock.h>

#include "rt/threads.h"
#include "support/must.h"
#include "support/release_service.h"
#include "support/temp_folder.h"
#include "update/manifest.h"

namespace vostel::update {
namespace {

using namespace std::chrono_literals;
using test::must;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr const char* previous_release = "#!/bin/old";

/// Release 1.3.0, which the updater has installed over 1.2.0 and which keeps crashing.
class CrashGuardTest : public testing::Test {
 protected:
  CrashGuardTest() {
    must(write_file(program.file, as_bytes("new"), 0755));
    service.publish("1.2.0", previous_release);
    confirm("1.2.0");
    keep_manifest();
    write_state();
  }

  void write(std::string_view file, const json::value& value) {
    fs::create_directories((folder / file).parent_path());
    must(write_file(folder / file, as_bytes(json::serialize(value))));
  }
  json::value read(std::string_view file) { return json::parse(as_text(must(read_file(folder / file)))); }

  void confirm(std::string_view version) { write("updates/confirmed-good.json", {{"version", version}}); }
  // Writes the marker as earlier runs would have left it. The next start adds itself, so 2 crashes
  // become 3, which is enough for a rollback.
  void mark(uint32_t crashes, uint32_t attempts = 0) {
    write("updates/run.marker",
          {{"version", program.version}, {"crashes", crashes}, {"rollbackAttempts", attempts}});
  }
  // Stores the running version's manifest, as `release` can forbid a rollback or raise the minimum
  // version there.
  void keep_manifest(json::object release = {}) {
    must(store_verified_manifest(program, must(record::from_json<SignedReleaseManifest>(service.manifest(
                                              program.version, "new", std::move(release))))));
  }
  // Each change replaces a whole member of the state, so a new "pendingUpdate" must bring all of
  // its own members.
  void write_state(json::object changes = {}) {
    json::object state{{"pendingUpdate", {{"targetVersion", "1.3.0"}, {"installScheduled", true}}},
                       {"activeChannel", "beta"},
                       {"installRing", "1"},
                       {"theme", "kept"}};
    for (auto& [key, value] : changes) state[key] = value;
    write("update-state.local.json", {{"updateState", state}, {"other", 1}});
  }

  // Plays one start: the check counts it and gives a plan only if a rollback is due. The result is
  // true only if the rollback succeeded. The coroutine uses the lambda's captures, which live
  // until rt::run returns.
  bool start_and_go_back(wire::web::HttpsOptions options) {
    auto plan = crash_guard_check(program);
    if (!plan) return false;
    return rt::run([&]() -> Task<bool> {
      wire::web::HttpsClient https(options);
      co_return co_await crash_guard_rollback(program, https, *plan);
    }());
  }
  bool start_and_go_back() { return start_and_go_back({.trusted_certificate = service.certificate()}); }

  std::string running() { return std::string(as_text(must(read_file(program.file)))); }
  json::value attempts() { return read("updates/run.marker").at("rollbackAttempts"); }

  test::TempFolder folder;
  test::ReleaseService service;
  Program program{"1.3.0", folder / "vostel", folder.path(), service.publisher()};
};

TEST_F(CrashGuardTest, RollsBackAfterThreeRunsThatEndedEarly) {
  // The new history starts with the rollback and holds three entries. The old entry of 1.2.0, the
  // second one of 1.3.0 and the 5, which isn't an object, are dropped, and 1.0.0 no longer fits.
  write_state({{"telemetryOptIn", true},
               {"diagnosticsId", "d"},
               {"testerId", "t 1"},
               {"installedHistory",
                {{{"version", "1.3.0"}},
                 {{"version", "1.2.0"}},
                 5,
                 {{"version", "1.3.0"}, {"again", 1}},
                 {{"version", "1.1.0"}},
                 {{"version", "1.0.0"}}}}});
  // The first start finds no marker and counts 0 crashes, and the next two count 1 and 2. The
  // fourth reaches 3 and goes back.
  for (int start = 0; start < 3; ++start) EXPECT_FALSE(start_and_go_back());
  EXPECT_TRUE(start_and_go_back());
  EXPECT_EQ(running(), previous_release);

  auto file = read("update-state.local.json");
  auto& state = file.at("updateState");
  EXPECT_EQ(file.at("other"), 1);
  EXPECT_EQ(state.at("theme"), "kept");
  EXPECT_EQ(state.at("currentVersion"), "1.2.0");
  EXPECT_EQ(state.at("pendingUpdate").at("releaseId"), "rollback:1.2.0");
  auto& history = state.at("installedHistory").as_array();
  EXPECT_EQ(history.at(0).at("rolledBackFromVersion"), "1.3.0");
  EXPECT_EQ(history.at(1), json::value({{"version", "1.3.0"}}));
  EXPECT_EQ(history.at(2), json::value({{"version", "1.1.0"}}));
  EXPECT_EQ(history.size(), 3u);

  // The order matters: the service is asked for the old release, then told of the crash loop and
  // the rollback, and only then is the file fetched.
  EXPECT_THAT(
      service.requests(),
      ElementsAre(
          "/api/releases/vostel-check?target=linux&arch=x86_64&currentVersion=1.3.0&channel=beta&ring=1&"
          "targetVersion=1.2.0&internal=1&installId=t%201",
          HasSubstr(R"(/events{"arch":"x64","channel":"beta","durationMs":null,"errorCode":"crash_loop_3",)"
                    R"("eventType":"crash_loop_detected","fromVersion":"1.3.0","occurredAt":)"),
          HasSubstr(R"("errorCode":null,"eventType":"rollback_started")"), HasSubstr("/files/")));
}

TEST_F(CrashGuardTest, DoesntRollBackWhenTheStateOrReleaseForbidsIt) {
  // With these defaults a rollback is due, as 2 crashes and this start make 3. Each case below
  // changes one thing that must prevent it.
  struct Case {
    json::object state;
    std::string good = "1.2.0";
    json::object release = {};
    uint32_t crashes = 2, attempts = 0;
  };
  for (auto& [state, good, release, crashes, attempts] : std::initializer_list<Case>{
           {.state = {{"pendingUpdate", nullptr}}},
           {.state = {{"pendingUpdate", {{"targetVersion", "1.4.0"}, {"installScheduled", true}}}}},
           {.state = {{"pendingUpdate", {{"targetVersion", "1.3.0"}, {"installScheduled", false}}}}},
           {.state = {{"installRing", nullptr}}},
           {.state = {{"lastKnownMinimumVersion", "1.2.1"}}},
           {.state = {{"telemetryOptIn", nullptr}}},
           {.good = "1.3.0"},
           {.good = "last"},
           {.release = {{"rollbackAllowed", false}}},
           {.release = {{"minimumVersion", "1.2.1"}}},
           {.crashes = 1},
           {.attempts = 2},
       }) {
    write_state(state);
    confirm(good);
    keep_manifest(release);
    mark(crashes, attempts);
    EXPECT_FALSE(crash_guard_check(program)) << json::serialize(json::value_from(state)) << good << crashes;
  }
  write_state();
  keep_manifest();
  mark(2);
  // Shows that the defaults do lead to a plan. The marker then has enough crashes for the next
  // check too, so only the removed manifest can explain its refusal.
  EXPECT_TRUE(crash_guard_check(program));
  fs::remove(folder / "updates/manifests/1.3.0.json");
  EXPECT_FALSE(crash_guard_check(program));
}

TEST_F(CrashGuardTest, CountsAttemptsExceptWithoutAConnection) {
  auto state = read("update-state.local.json");
  mark(2);
  // With no time to connect, the attempt fails before it reaches the service, and being offline
  // must not use up attempts.
  EXPECT_FALSE(start_and_go_back({.connect_limit = 0ms}));
  EXPECT_EQ(attempts(), 0);  // there was no connection

  service.serve({503, ""});
  EXPECT_FALSE(start_and_go_back());
  EXPECT_EQ(attempts(), 1);

  service.publish("1.2.0", previous_release);
  service.announce({{"signature", service.sign(previous_release, "version:1.2.0", "other")}});
  // This resets the attempts to 0, so the 2 below come from a single failure: a wrong signature
  // uses up both at once.
  mark(2);
  EXPECT_FALSE(start_and_go_back());
  EXPECT_EQ(attempts(), 2);  // another attempt couldn't succeed
  EXPECT_FALSE(crash_guard_check(program));

  EXPECT_EQ(running(), "new");
  // A failed rollback must leave the update state as it was.
  EXPECT_EQ(read("update-state.local.json"), state);
}

TEST_F(CrashGuardTest, DoesntCountStartsThatWereForgotten) {
  // Five starts would be more than enough for a rollback if forgetting didn't take each one back.
  for (int start = 0; start < 5; ++start) {
    EXPECT_FALSE(crash_guard_check(program));
    forget_run_start(program);
  }
  EXPECT_FALSE(fs::exists(folder / "updates/run.marker"));
  // The start raises the count from 1 to 2, and forgetting it returns to 1. The marker stays this
  // time, because it still holds an earlier crash and an attempt.
  mark(1, 1);
  record_run_start(program);
  forget_run_start(program);
  EXPECT_EQ(read("updates/run.marker").at("crashes"), 1);
  EXPECT_EQ(attempts(), 1);
}

TEST_F(CrashGuardTest, ConfirmsARunThatSurvivesOrExitsNormally) {
  auto confirmed = [&] { return read_confirmed_good(program).value_or(""); };
  // The count must stay at its maximum; wrapping around to 0 would hide the crashes.
  mark(UINT32_MAX);
  EXPECT_EQ(record_run_start(program).crashes, UINT32_MAX);
  rt::run([&]() -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    RunConfirmation unready(program);
    // The front end never reported that it was ready, so even a normal exit doesn't confirm this
    // run.
    co_await unready.confirm_at_exit();
    EXPECT_EQ(confirmed(), "1.2.0");

    RunConfirmation run(program, 20ms);
    run.report_frontend_ready(executor);
    while (fs::exists(folder / "updates/run.marker")) co_await rt::sleep_for(5ms);
    EXPECT_EQ(confirmed(), "1.3.0");

    confirm("1.2.0");
    // The confirmation removed the marker, so counting begins again at 0.
    EXPECT_EQ(record_run_start(program).crashes, 0u);
    run.report_frontend_ready(executor);  // only the first report starts the timer
    // Waits longer than the 20 ms of the timer, so a second one would have confirmed the run by
    // now.
    co_await rt::sleep_for(50ms);
    EXPECT_EQ(confirmed(), "1.2.0");
    co_await run.confirm_at_exit();
    EXPECT_EQ(confirmed(), "1.3.0");
  }());
}

}  // namespace
}  // namespace vostel::update
