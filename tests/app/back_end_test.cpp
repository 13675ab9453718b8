/*
 * Calls the commands of a running back end as a page does and checks results, error texts, the
 * windows that may call each command, exit codes and the links passed on to pages. Each test makes
 * its own back end, so none depends on the state of another. What would act on the desktop, such
 * as quitting, is read from the record of the desk.
 */
#include <gmock/gmock.h>

#include <sstream>

#include "base/file.h"
#include "rt/threads.h"
#include "support/backend.h"
#include "support/terminal_page.h"

namespace vostel {
namespace {

TEST(BackEnd, AnswersCommandsAndSavesSettings) {
  test::Backend backend;
  EXPECT_TRUE(backend.call("system_os_label").is_string());
  EXPECT_EQ(backend.call("generate_random_bytes", {{"length", 3}}).as_array().size(), 3u);
  EXPECT_NE(
      backend.error_of("generate_random_bytes", {{"length", (1 << 20) + 1}}).find("invalid args `length`"),
      std::string::npos);
  EXPECT_EQ(backend.error_of("local_canonicalize", {{"path", "/no/such"}}), "Path not found: /no/such");
  EXPECT_EQ(backend.call("local_canonicalize", {{"path", "/usr/./bin/.."}}), "/usr");

  // The value is read only after a restart, so it can't come from the memory of the first run.
  backend.call("store.set", {{"file", "settings.local.json"}, {"values", {{"theme", "dark"}}}});
  backend.restart();
  EXPECT_EQ(backend.call("store.get", {{"file", "settings.local.json"}, {"key", "theme"}}), "dark");
  EXPECT_EQ(backend.error_of("store.get", {{"file", "../x"}, {"key", "theme"}}),
            "There is no store with this name.");
}

/// permissions.txt lists the commands for pages, and whether the pages of detached windows may call them.
TEST(BackEnd, HasExactlyTheListedCommands) {
  std::map<std::string, bridge::Windows> expected;
  std::istringstream table{
      std::string(as_text(read_file(VOSTEL_SOURCE_DIR "/tests/app/permissions.txt").value()))};
  for (std::string name, windows; table >> name >> windows;)
    expected.emplace(name, windows == "all" ? bridge::all_windows : bridge::main_window);

  test::Backend backend;
  auto commands = backend.commands();
  // The list doesn't have the commands with a dot in their name.
  std::erase_if(commands, [](auto& command) { return command.first.contains('.'); });
  // Leaves only what differs, so that the message names it.
  std::erase_if(commands, [&](auto& command) {
    // An entry leaves both maps only if name and windows agree: erase() then returns 1, which
    // makes the condition true for the command too. A command with the wrong windows stays in both
    // maps, and one that is only listed stays in `expected`.
    auto listed = expected.find(command.first);
    return listed != expected.end() && listed->second == command.second && expected.erase(command.first);
  });
  EXPECT_EQ(commands, expected);
}

TEST(BackEnd, CountsSessionsThatARestartWouldInterrupt) {
  test::TerminalPage page;
  auto terminals = [&] {
    return page.backend.call("update_get_runtime_activity_snapshot").at("activeSshSessions");
  };
  EXPECT_EQ(terminals(), 0);
  page.connect("s1");
  EXPECT_EQ(terminals(), 1);
  page.backend.call("process.restart");
  // A restart shows as quitting with 256, a code for which process.exit gives a page an error.
  EXPECT_THAT(page.backend.desk().take_record(), testing::Contains("quit 256"));
}

TEST(BackEnd, EndsWithTheExitCodeOfAPage) {
  test::Backend backend;
  backend.error_of("process.exit", {{"code", 256}});  // would restart the program
  backend.call("process.exit", {{"code", 3}});
  backend.call("process.exit");
  EXPECT_THAT(backend.desk().take_record(), testing::IsSupersetOf({"quit 3", "quit 0"}));
}

/// Blocked calls, as on a network drive whose server no longer responds.
TEST(BackEnd, EndsInTimeWhileCallsAreBlocked) {
  using namespace std::chrono_literals;
  std::chrono::steady_clock::time_point begin;
  {
    test::Backend backend;
    backend.call("update_report_frontend_ready");
    begin = std::chrono::steady_clock::now();
    // All 64 calls sleep until the same moment, 6 seconds after `begin`, and the back end is
    // destroyed at the end of this block. It can be gone in less than 5 seconds only if it doesn't
    // wait for them.
    for (int call = 0; call < 64; ++call)
      boost::asio::post(rt::blocking_pool(), [end = begin + 6s] { std::this_thread::sleep_until(end); });
  }
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 5s);
}

TEST(BackEnd, SendsPagesOnlyLinksWithItsOwnScheme) {
  test::Backend backend;
  EXPECT_EQ(backend.call("deep-link.get_current"), nullptr);
  backend.start_again({"other:x"});
  backend.start_again({"vostel:a", "vostel:b"});
  backend.start_again({"vostel://host/1"});
  // The first link to arrive must be that of the third start, so the two starts before it may not
  // have sent anything.
  EXPECT_EQ(backend.next_payload("deep-link://new-url"), json::array{"vostel://host/1"});
  EXPECT_EQ(backend.call("deep-link.get_current"), json::array{"vostel://host/1"});
}

}  // namespace
}  // namespace vostel
