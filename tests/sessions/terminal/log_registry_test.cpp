/*
 * Drives SessionLogRegistry with log folders on disk and compares the states that pages hear with
 * the logs it lists. `start` and `end` run the registry's coroutines to their end, and `heard`
 * takes the events since its last call, so a check sees just what happened in between. The tests
 * cover teams that forbid logs, an id that is reused while its log closes, a missing folder and a
 * full disk.
 */
#include "sessions/terminal/log_registry.h"

#include "support/full_disk.h"
#include "support/road.h"

/// Which sessions are logged, and which states are sent to pages.
namespace vostel::sessions {
namespace {

using namespace connect;

struct LogRegistry : Road {
  LogFolders folders{folder / "data", device_keys};
  SessionLogRegistry logs{back_end, {events, settings::Settings(settings_file), folders}};

  LogRegistry() { fs::create_directory(folder / "data"); }

  std::optional<SessionLogRegistry::Started> start(std::string id, std::optional<std::string> team = {},
                                                   std::vector<std::string> allowed = {"t1", "t2"}) {
    return run(logs.start({.session_id = std::move(id),
                           .label = "box",
                           .team_id = std::move(team),
                           .choice = HostChoice::on,
                           .allowed_teams = std::move(allowed),
                           .scope = *keys.scope()}));
  }
  void end(std::string id) {
    run([&]() -> Task<bool> {
      co_await logs.close_session_log_entry(id);
      co_return true;
    }());
  }
  /// Returns the states that were sent to pages since the last call, such as "s1 on".
  std::vector<std::string> heard() {
    std::vector<std::string> states;
    for (auto& status : take("ssh-session-log"))
      states.push_back(fmt::format("{} {}", std::string_view(status.at("sessionId").as_string()),
                                   std::string_view(status.at("state").as_string())));
    return states;
  }
};

TEST_F(LogRegistry, LogsOnlyHostsOfTeamsThatAllowIt) {
  EXPECT_FALSE(start("s0", "t1", {"t2"})) << "not known to allow it";
  auto log = start("s1", "t1")->session_log;
  start("s2", "t2");
  start("s3");
  EXPECT_FALSE(start("s3")) << "has one already";
  EXPECT_THAT(heard(), ElementsAre("s1 on", "s2 on", "s3 on"));

  logs.forbid_session_log_teams({"t1"});
  EXPECT_THAT(heard(), ElementsAre("s1 stopped"));
  EXPECT_FALSE(run(log->write(to_bytes("x"))));
  EXPECT_FALSE(start("s4", "t1"));
  // The stopped log of s1 still counts beside s2 and s3: it stays listed until its session is
  // closed.
  EXPECT_EQ(logs.list_session_logs().size(), 3);
  // The new list replaces the old one, so t1 may be logged again. The log of s1 doesn't resume, as
  // no second "s1 on" is heard below.
  logs.forbid_session_log_teams({});
  EXPECT_TRUE(start("s4", "t1"));

  for (std::string id : {"s1", "s2", "s3", "s4"}) end(id);
  EXPECT_THAT(heard(), ElementsAre("s4 on", "s1 closed", "s2 closed", "s3 closed", "s4 closed"));
  EXPECT_TRUE(logs.list_session_logs().empty());
}

TEST_F(LogRegistry, StartsALogWhileThePreviousOneWithTheSameIdCloses) {
  auto previous = start("s1")->session_log;
  // Offers 30 MiB at once, so that the old log has work left when its id is started again.
  for (auto& output : std::vector(30, Bytes(1 << 20))) previous->write_at_end(std::move(output));
  previous->let_go();  // its end is noticed only below
  rt::spawn(back_end, logs.close_session_log_entry("s1"));
  EXPECT_TRUE(start("s1"));
  EXPECT_EQ(heard().back(), "s1 on");
  end("s1");
  run([&]() -> Task<bool> {
    // Waits until the test holds the last reference to the old log, waking whoever waits for its
    // changes. Just one "s1 closed" may be heard after that: the end of the old log must not be
    // reported again under an id that has passed to a new one.
    while (previous.use_count() > 1) {
      previous->changed().notify_all();
      co_await rt::sleep_for(std::chrono::milliseconds(1));
    }
    co_return true;
  }());
  EXPECT_THAT(heard(), ElementsAre("s1 closed"));
}

TEST_F(LogRegistry, ReportsWhyASessionHasNoLog) {
  auto context = must(run(folders.log_folder_context("u1")));
  fs::create_directory(folder / "chosen");
  must(context.choose(folder / "chosen"));
  fs::remove(folder / "chosen");
  // Unlike a host that may not be logged, a failed start returns a value: it has no log but
  // carries the reason.
  auto started = start("s1");
  EXPECT_EQ(started->session_log, nullptr);
  EXPECT_EQ(started->status.state, LogState::failed);
  EXPECT_EQ(started->status.error,
            "The folder for session logs is not there: " + (folder / "chosen").string());
  EXPECT_TRUE(logs.list_session_logs().empty());
  EXPECT_TRUE(heard().empty());
}

TEST_F(LogRegistry, ReportsFailureWhenTheLastBytesCantBeWritten) {
  auto log = start("s1")->session_log;
  heard();
  {
    test::FullDisk disk(10'000);
    // Queuing succeeds although the disk is too small. The failure shows when the log is closed,
    // so `disk` has to last until after `end`, and pages hear "failed" in place of "closed".
    EXPECT_TRUE(log->write_at_end(Bytes(20'000)));
    end("s1");
  }
  EXPECT_THAT(heard(), ElementsAre("s1 failed"));
}

}  // namespace
}  // namespace vostel::sessions
