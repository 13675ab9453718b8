/*
 * Sends the backend the commands of a page and checks the answers, errors and events that come
 * back. `connect` opens a session under an id, `type` sends input, `read_until` collects output up
 * to a given text and `end_of` waits for the end of the session. An ended session keeps its
 * history until it is disconnected. Derived fixtures pass lines of server configuration to change
 * how the host behaves, while other tests freeze the server or restart the backend and measure the
 * time.
 */
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <set>

#include "base/encoding.h"
#include "support/must.h"
#include "support/terminal_page.h"

/// Terminals on a real server, through the commands that pages use.
namespace vostel {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

struct Terminals : testing::Test, test::TerminalPage {
  using TerminalPage::TerminalPage;
};

TEST_F(Terminals, RunAShellUntilItExits) {
  EXPECT_EQ(connect("s1"),
            (json::object{{"connectionId", "c-s1"}, {"sessionId", "s1"}, {"sessionLog", nullptr}}));
  EXPECT_EQ(backend.error_of("ssh_connect_with_vault_entry", to_box("s1")),
            "SSH session 's1' is already open.");
  // The array is read as the fields of the input in their order, so one element is too few.
  EXPECT_THAT(backend.error_of("ssh_connect_with_vault_entry", {{"input", json::array{"box"}}}),
              HasSubstr("invalid length 1, expected struct SshConnectInput"));
  EXPECT_EQ(backend.call("ssh_get_server_key", {{"sessionId", "s1"}}), json::string(server.host_key()));

  backend.call("ssh_resize_terminal", {{"sessionId", "s1"}, {"cols", 91}, {"rows", 17}});
  backend.wait(type("s1", "stty size; exit 3\r"));
  // `stty size` prints the rows first.
  read_until("s1", "17 91");
  EXPECT_EQ(end_of("s1"), (json::object{{"exitStatus", 3}, {"lost", nullptr}}));

  // The shell has exited, but the session can still be asked for its history and how it ended.
  // Input and new sizes fail already, and disconnecting makes the id unknown.
  auto session = json::object{{"sessionId", "s1"}};
  auto history = backend.call("ssh_get_session_history", session);
  std::string text;
  // Without `asEvent`, chunks come as arrays with one number for each byte.
  for (auto& chunk : history.at("chunks").as_array())
    for (auto& byte : chunk.as_array()) text += char(byte.as_int64());
  EXPECT_THAT(text, HasSubstr("17 91"));
  EXPECT_EQ(history.at("ended").at("exitStatus"), 3);
  backend.call("ssh_clear_session_history", session);
  EXPECT_EQ(backend.call("ssh_get_session_history", session).at("chunks"), json::array());

  EXPECT_EQ(backend.wait(type("s1", "x")).error().text,
            "Channel error: Failed to send data: Session not found: s1");
  EXPECT_EQ(backend.error_of("ssh_resize_terminal", {{"sessionId", "s1"}, {"cols", 1}, {"rows", 1}}),
            "Channel error: Failed to resize terminal: Session not found: s1");
  backend.call("ssh_disconnect", session);
  for (std::string command : {"ssh_disconnect", "ssh_get_session_history", "ssh_clear_session_history"})
    EXPECT_EQ(backend.error_of(command, session), "SSH session 's1' not found.");
}

TEST_F(Terminals, NameTheirLogsAfterTheHostAndItsAddress) {
  auto log = connect("s1", {{"sessionLog", "on"}}).at("sessionLog");
  EXPECT_THAT(std::string(log.at("path").as_string()),
              HasSubstr(fmt::format("/box_127.0.0.1_{}_", server.port())));
}

TEST_F(Terminals, CanBeCancelledImmediately) {
  auto connecting = backend.begin("ssh_connect_with_vault_entry", to_box("s1"));
  backend.call("ssh_cancel_connection", {{"connectionId", "c-s1"}});
  EXPECT_EQ(backend.wait(connecting).error().text, "Connection cancelled");
  EXPECT_EQ(server.connections(), 0);
  // A cancelled attempt must leave its id free.
  connect("s1");
}

TEST(Terminal, DoesntDelayQuitting) {
  // One slow attempt may be due to a busy machine. If quitting waits for the terminal, all are slow.
  std::chrono::steady_clock::duration taken = 1h;
  // The loop ends with the first attempt that takes less than a second.
  for (int attempt = 0; attempt < 4 && taken >= 1s; ++attempt) {
    test::TerminalPage page;
    page.connect("s1", {{"sessionLog", "on"}});
    // The shell joins the quoted parts to "ready". The echo of the typed line still has the
    // quotes, so `read_until` can't mistake it for the output. Other tests split their words for
    // the same reason.
    page.backend.wait(page.type("s1", "echo rea''dy\r"));
    page.read_until("s1", "ready");
    auto begun = std::chrono::steady_clock::now();
    page.backend.restart();
    taken = std::chrono::steady_clock::now() - begun;
  }
  EXPECT_LT(taken, 1s);
}

/// Returns a key with the highest number of rounds that is allowed: decrypting it takes half a minute and
/// can't be interrupted.
std::string key_of_much_work(const fs::path& folder) {
  test::run_program({"ssh-keygen", "-q", "-t", "ed25519", "-a", "1", "-N", "x", "-f", folder / "slow"});
  std::string text(as_text(test::must(read_file(folder / "slow"))));
  // Takes the base64 text between the header line and the footer line.
  size_t begin = text.find('\n') + 1, end = text.find("-----END");
  std::string digits = text.substr(begin, end - begin);
  std::erase(digits, '\n');
  auto key = from_base64(digits).value();
  // In this key format, the name "bcrypt" is followed by two lengths of 4 bytes: that of the
  // options and that of the salt.
  size_t salt = as_text(key).find("bcrypt") + 6 + 4 + 4;
  // The number of rounds follows the salt of 16 bytes, as 4 bytes with the highest first. Its
  // third byte counts 256 each, so 32 there adds 8192 rounds.
  key[salt + 16 + 2] = 8192 / 256;
  return text.substr(0, begin) + to_base64(key) + "\n" + text.substr(end);
}

TEST_F(Terminals, DontDelayQuittingWhileTheirKeyIsDecrypted) {
  test::TempFolder folder;
  backend.call("vm_load_key_entry",
               {{"encryptedEntry", backend.seal(user_id, "slow",
                                                {{"type", "ssh-key"},
                                                 {"label", "slow"},
                                                 {"keyType", "ed25519"},
                                                 {"publicKey", ""},
                                                 {"privateKey", key_of_much_work(folder.path())},
                                                 {"passphrase", "x"},
                                                 {"createdAt", 1}})}});
  add_host("slow", server.port(), {{"sshKeyId", "slow"}});
  auto input = to_box("s1");
  input["input"].as_object()["hostEntryId"] = "slow";
  backend.begin("ssh_connect_with_vault_entry", input);
  // Restarting before this event could end the attempt before the decryption has begun, and the
  // test would show nothing.
  backend.next_event("ssh-key-decrypt-start");
  auto begun = std::chrono::steady_clock::now();
  backend.restart();
  // This is about half the time that the decryption takes, so a restart that waited for it would
  // fail here.
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 15s);
}

TEST_F(Terminals, SendInputAndSizesInOrder) {
  connect("s1");
  // The program prints the terminal's size after each line that it reads.
  backend.wait(type("s1", "echo rea''dy; while read line; do echo \"<$line $(stty size)>\"; done\r"));
  read_until("s1", "ready\r\n");
  for (int i = 1; i <= 50; i++) {
    // The test doesn't wait for this or for the keys below, so the backend itself has to keep
    // sizes and input in order. For i = 7, the host must answer "<k7 7 107>": the line, then rows
    // and columns.
    backend.begin("ssh_resize_terminal", {{"sessionId", "s1"}, {"cols", 100 + i}, {"rows", i}});
    for (char letter : "k" + std::to_string(i)) type("s1", {&letter, 1});
    type("s1", "\r");
    EXPECT_THAT(read_until("s1", ">"), HasSubstr(fmt::format("<k{} {} {}>", i, i, 100 + i)));
  }
  std::string keys;
  for (int i = 0; i < 500; i++) keys += char('a' + i % 26);
  for (char letter : keys) type("s1", {&letter, 1});
  type("s1", "\r");
  EXPECT_THAT(read_until("s1", ">"), HasSubstr("<" + keys));

  backend.call("ssh_disconnect", {{"sessionId", "s1"}});
  // An end that the page asked for has no exit status and no reason.
  EXPECT_EQ(end_of("s1"), nullptr);
}

TEST_F(Terminals, SendASlowPageAllOutput) {
  connect("s1");
  // The output is one long line, so there are no complete lines that could be skipped for a page
  // that is behind.
  constexpr size_t count = 3'000'000;
  backend.wait(type("s1", "stty -echo; head -c 3000000 /dev/zero | tr '\\0' x; exit\r"));
  size_t received = 0, pieces = 0;
  while (received < count && !HasFailure()) {
    auto event = backend.next_event("ssh-data-s1");
    auto& bytes = std::get<Bytes>(event.payload);
    received += size_t(std::ranges::count(bytes, 'x'));
    if (++pieces % 8 == 0) std::this_thread::sleep_for(5ms);
    // Acknowledging after the pause makes the page fall behind again and again.
    backend.call("ssh_ack_output", {{"sessionId", "s1"}, {"bytes", bytes.size()}});
  }
  EXPECT_EQ(end_of("s1"), (json::object{{"exitStatus", 0}, {"lost", nullptr}}));
}

TEST_F(Terminals, SkipLinesThatScrollAwayWhenThePageIsBehind) {
  connect("s1");
  // One acknowledgement marks the page as one that acknowledges. Without it, output would not be
  // held back and no line would be skipped.
  backend.call("ssh_ack_output", {{"sessionId", "s1"}, {"bytes", 0}});
  backend.wait(type("s1", "PS1=; seq 300000; exit\r"));
  auto printed = read_until("s1", "\r\n300000\r\n");
  EXPECT_LT(printed.size(), 1'300'000u) << "of 2,300,000";
  std::string last;
  // The newest 10,001 numbers have to arrive without a gap, 8 bytes each with their line ends.
  for (int number = 290'000; number <= 300'000; ++number) last += std::to_string(number) + "\r\n";
  EXPECT_TRUE(printed.ends_with(last));
  EXPECT_EQ(end_of("s1"), (json::object{{"exitStatus", 0}, {"lost", nullptr}}));
}

// A window that opens a running terminal gets its history, and then exactly the output that follows.
TEST_F(Terminals, SendTheirHistoryBeforeNewOutput) {
  connect("s1");
  // Each `read line` stops the program, so that no output can come between the history and the
  // Enter below.
  backend.wait(type("s1", "PS1=; echo bef''ore; read line; echo af''ter; read line\r"));
  read_until("s1", "before\r\n");
  auto answer = backend.call("ssh_get_session_history", {{"sessionId", "s1"}, {"asEvent", true}});
  // With `asEvent`, the answer stays empty and the history takes the same way as the output, which
  // keeps the two in order.
  EXPECT_EQ(answer, (json::object{{"chunks", json::array()}, {"ended", nullptr}}));
  auto history = backend.next_event("ssh-history-s1");
  EXPECT_EQ(history.window, "main");
  EXPECT_THAT(as_text(std::get<Bytes>(history.payload)), testing::EndsWith("before\r\n"));
  type("s1", "\r");
  // The echo of Enter comes first. Comparing the whole text shows that nothing is missing and
  // nothing of the history is repeated.
  EXPECT_EQ(read_until("s1", "after\r\n"), "\r\nafter\r\n");
}

TEST_F(Terminals, RedrawThePromptAfterTheirHistoryWasCleared) {
  connect("s1");
  backend.wait(type("s1", "exec bash --norc\rPS1='now''> '\r"));
  read_until("s1", "now> ");
  backend.call("ssh_clear_session_history", {{"sessionId", "s1"}});
  backend.call("ssh_get_session_history", {{"sessionId", "s1"}, {"asEvent", true}});
  // Nothing was typed after the clearing, so this prompt has been printed anew.
  EXPECT_THAT(read_until("s1", "now> "), HasSubstr("now> "));
}

TEST_F(Terminals, BeginTheirHistoryWithTheOutputOfTheSessionThatTheyReplace) {
  connect("s1");
  // The shell exits while the second screen is still on, which the next session must not inherit.
  type("s1", "printf '\\033[?1049hformer'; exit\r");
  end_of("s1");
  auto unreachable = to_box("s2", {{"formerSessionId", "s1"}});
  // This attempt fails, yet s2 has to hand on the output of s1, because s3 names s2 as the session
  // before it.
  unreachable["input"].as_object()["hostEntryId"] = "unknown";
  backend.error_of("ssh_connect_with_vault_entry", unreachable);
  connect("s3", {{"formerSessionId", "s2"}});
  type("s3", "echo $((6 * 7)) things\r");
  read_until("s3", "42 things");

  json::object session{{"sessionId", "s3"}, {"asEvent", true}};
  auto history = [&] {
    backend.call("ssh_get_session_history", session);
    return std::string(as_text(std::get<Bytes>(backend.next_event("ssh-history-s3").payload)));
  };
  // The old output is followed by leaving the second screen and a soft reset, and then by the new
  // session's output on a new line.
  EXPECT_THAT(history(), testing::ContainsRegex("former.*\\[\\?1049l.*\\[!p\r\n(.|\n)*42 things"));
  backend.call("ssh_clear_session_history", {{"sessionId", "s3"}});
  EXPECT_THAT(history(), testing::Not(HasSubstr("former")));
}

TEST_F(Terminals, DiscardWhatTheHostHasntTakenWhenTheUserInterruptsIt) {
  connect("s1");
  backend.wait(type("s1", "echo rea''dy; sleep 100\r"));
  read_until("s1", "ready\r\n");
  server.freeze();
  // The frozen host takes nothing more, and 3 MiB are too much for the buffers on the way, so
  // input is still waiting when Ctrl+C arrives.
  auto paste = type("s1", std::string(3 << 20, '\n'));
  auto enter = type("s1", "\r");
  type("s1", "\x03");
  for (auto& discarded : {paste, enter})
    EXPECT_THAT(backend.wait(discarded).error().text, HasSubstr("Ctrl+C"));
}

TEST_F(Terminals, ShowThatTheirHostDoesntRespondUntilItDoes) {
  connect("s1");
  // Silence is shown on a tab, so the session needs one that names it.
  backend.call("session_create_tab", {{"config",
                                       {{"title", "box"},
                                        {"tabType", "ssh"},
                                        {"status", "connected"},
                                        {"sshSessionId", "s1"},
                                        {"metadata", json::object()}}}});
  auto is_silent = [&] { return backend.next_payload("session-tab-updated").at("tab").at("silent"); };
  // Output that was on its way, such as the prompt, would count as the response.
  type("s1", "echo rea''dy; read line; exit\r");
  read_until("s1", "ready\r\n");
  server.freeze();
  // Input without an answer is what makes the host count as silent.
  type("s1", "x");
  EXPECT_EQ(is_silent(), true);
  server.thaw();
  EXPECT_EQ(is_silent(), false);
  backend.wait(type("s1", "\r"));
  EXPECT_EQ(end_of("s1").at("lost"), nullptr);
}

TEST_F(Terminals, ReportWhyTheConnectionWasLost) {
  connect("s1");
  connect("s2");
  server.drop_connections();
  for (std::string session : {"s1", "s2"}) {
    auto end = end_of(session);
    EXPECT_EQ(end.at("exitStatus"), nullptr);
    // Which of the two is reported depends on how the loss is noticed.
    EXPECT_THAT((std::set<std::string_view>{"ended", "reset"}),
                testing::Contains(end.at("lost").at("kind").as_string()));
  }
}

TEST_F(Terminals, AreLoggedByteForByte) {
  // This turns logs on for the user, so s1 is logged without asking for it. The choice "off" for
  // s2 has precedence.
  backend.call("store.set",
               {{"file", "settings.local.json"}, {"values", {{"sessionLogsByUser", {{user_id, true}}}}}});
  auto log = connect("s1").at("sessionLog");
  EXPECT_EQ(log.at("state"), "on");
  EXPECT_EQ(backend.next_payload("ssh-session-log"), log);
  EXPECT_EQ(backend.call("ssh_session_logs"), json::array{log});
  EXPECT_EQ(connect("s2", {{"sessionLog", "off"}}).at("sessionLog"), nullptr);

  backend.wait(type("s1", "seq 10000; exit\r"));
  auto printed = read_until("s1", "9999\r\n10000\r\n");
  // The closing event repeats the whole status, and just its state differs.
  log.as_object()["state"] = "closed";
  EXPECT_EQ(backend.next_payload("ssh-session-log"), log);
  end_of("s1");
  EXPECT_EQ(backend.call("ssh_session_logs"), json::array());
  fs::path path(std::string_view(log.at("path").as_string()));
  EXPECT_THAT(path.filename().string(), testing::StartsWith("box_"));
  // The log may go on after the text that was read, so only its beginning is compared.
  EXPECT_THAT(as_text(test::must(read_file(path))), testing::StartsWith(printed));

  auto folder = backend.call("session_log_folder");
  EXPECT_EQ(folder,
            (json::object{{"path", path.parent_path().string()}, {"custom", false}, {"private", true}}));
  // Drops what was recorded earlier, so that the check below sees this one command.
  backend.desk().take_record();
  backend.call("session_log_open_folder");
  EXPECT_EQ(backend.desk().take_record(), std::vector{"open file://" + path.parent_path().string()});
}

TEST_F(Terminals, CompleteTheirLogsWhenTheProgramQuits) {
  auto log = connect("s1", {{"sessionLog", "on"}}).at("sessionLog");
  // The shell is still busy when the program quits, so the end of the log can't come from the end
  // of the session.
  backend.wait(type("s1", "echo la''st; sleep 100\r"));
  read_until("s1", "last");
  backend.restart();
  EXPECT_THAT(as_text(test::must(read_file(std::string(log.at("path").as_string())))), HasSubstr("last"));
}

TEST_F(Terminals, EndWithTheirShellDespiteBackgroundPrograms) {
  connect("s1");
  // The background program keeps the terminal open for 100 seconds. The session has to end with
  // the shell's exit status and not wait for the terminal to close.
  type("s1", "sleep 100 & exit 2\r");
  EXPECT_EQ(end_of("s1"), (json::object{{"exitStatus", 2}, {"lost", nullptr}}));
}

/// A page that has stopped drawing must not delay closing its terminal.
TEST_F(Terminals, CloseImmediatelyWhenThePageHasStoppedDrawing) {
  connect("s1");
  // From here on the page counts as one that acknowledges, but it doesn't do so again, and the
  // endless output of `yes` is soon held back.
  backend.call("ssh_ack_output", {{"sessionId", "s1"}, {"bytes", 0}});
  backend.wait(type("s1", "yes\r"));
  std::this_thread::sleep_for(1s);
  auto begun = std::chrono::steady_clock::now();
  backend.call("ssh_disconnect", {{"sessionId", "s1"}});
  EXPECT_EQ(end_of("s1"), nullptr);
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 2s);
}

/// Once a session has ended, its id can be used again, with a new log.
TEST_F(Terminals, ReleaseTheirIdsWhenTheyEnd) {
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(connect("s1", {{"sessionLog", "on"}}).at("sessionLog").at("state"), "on");
    backend.call("ssh_disconnect", {{"sessionId", "s1"}});
  }
}

TEST_F(Terminals, AreLoggedInTheFolderThatTheUserChose) {
  auto own = backend.call("session_log_folder");
  // No choice is queued on the desk yet, which acts like a dialog that was cancelled.
  EXPECT_EQ(backend.call("session_log_choose_folder"), nullptr) << "the user changed their mind";
  fs::path chosen = backend.folder() / "my logs";
  fs::create_directory(chosen);
  backend.desk().files.push_back({chosen});
  EXPECT_EQ(backend.call("session_log_choose_folder").at("path"), json::string(chosen.string()));
  auto log = connect("s1", {{"sessionLog", "on"}}).at("sessionLog");
  EXPECT_EQ(fs::path(std::string_view(log.at("path").as_string())).parent_path(), chosen);
  EXPECT_EQ(backend.call("session_log_reset_folder"), own);

  // Logging out closes the terminals of the account, with the same end as a disconnect.
  backend.call("km_logout");
  EXPECT_EQ(end_of("s1"), nullptr) << "it was another account's";
  EXPECT_EQ(backend.error_of("session_log_folder"), "Sign in to change where session logs go.");
}

struct TerminalsOfAShortShell : Terminals {
  TerminalsOfAShortShell() : Terminals("ForceCommand exit 7") {}
};

TEST_F(TerminalsOfAShortShell, EndWhenTheShellExitsImmediately) {
  // The shell may be gone before the page has its answer. The end must still reach the page.
  connect("s1");
  EXPECT_EQ(end_of("s1"), (json::object{{"exitStatus", 7}, {"lost", nullptr}}));
  EXPECT_EQ(backend.wait(type("s1", "x")).error().text,
            "Channel error: Failed to send data: Session not found: s1");
}

struct TerminalsInALocale : Terminals {
  // The comma operator sets the variable before the base class starts the server and the backend.
  TerminalsInALocale() : Terminals((setenv("LC_TEST", "green", true), "AcceptEnv LC_*")) {}
};

TEST_F(TerminalsInALocale, SendLocaleVariablesToTheHost) {
  connect("s1");
  type("s1", "echo \"<$LC_TEST>\"\r");
  read_until("s1", "<green>");
}

struct TerminalsWithoutTerminal : Terminals {
  // `cat` ends when its input does, so the message appears only if the backend closes the input
  // after the terminal was refused. Without a terminal, the host sends bare line feeds, and the
  // page gets them with carriage returns.
  TerminalsWithoutTerminal()
      : Terminals("PermitTTY no\nForceCommand cat; sleep 2; printf 'No\\nshell\\n'; exit 1") {}
};

TEST_F(TerminalsWithoutTerminal, ReportTheHostsMessageAndTheRefusedRequest) {
  connect("s1");
  EXPECT_EQ(read_until("s1", "shell\r\n"), "No\r\nshell\r\n");
  EXPECT_EQ(end_of("s1"), (json::object{{"exitStatus", 1},
                                        {"lost", {{"kind", "refusedByHost"}, {"request", "terminal"}}},
                                        {"why", "The host refused to open a terminal."}}));
}

TEST(Terminal, EndsWhenTheHostRefusesTheShell) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can start a server whose user may start no process";
  // The server runs as an ordinary user because the limit on processes doesn't hold for root, who
  // runs this test.
  test::TerminalPage page({.uid = 12345});
  // Declared after `page`, so the limit applies once the page is set up and is lifted before the
  // page is torn down. The hard limit stays as it was.
  struct NoProcesses {
    rlimit before;
    NoProcesses() {
      ::getrlimit(RLIMIT_NPROC, &before);
      rlimit one{1, before.rlim_max};  // the server's own process, which can't start others
      ::setrlimit(RLIMIT_NPROC, &one);
    }
    ~NoProcesses() { ::setrlimit(RLIMIT_NPROC, &before); }
  } no_processes;
  page.connect("s1");
  EXPECT_EQ(page.end_of("s1"), (json::object{{"exitStatus", nullptr},
                                             {"lost", {{"kind", "refusedByHost"}, {"request", "shell"}}},
                                             {"why", "The host refused to open a shell."}}));
}

}  // namespace
}  // namespace vostel
