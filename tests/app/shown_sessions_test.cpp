/*
 * Plays a page of the program against a local SSH server and checks what tabs say about the
 * sessions they show. A tab refers to its session by an identifier. The tests create tabs, then
 * connect, break or end these sessions through calls to the back end, and compare the answers and
 * the "session-tab-updated" events that follow. These events are taken one at a time, so an update
 * that a test doesn't care about still has to be taken before the next one can be checked. Closing
 * windows, ending tabs and logging out are tested from the other side: they have to end the
 * sessions.
 */
#include <gmock/gmock.h>

#include "support/inetd.h"
#include "support/terminal_page.h"
#include "wire/keys/public_key.h"

/// What the windows show of an account's sessions.
namespace vostel {
namespace {

using namespace std::chrono_literals;
using testing::Contains, testing::IsSupersetOf;

// Opens two windows before each test, so that a test can tell what happens to the main window from
// what happens to a detached one. The checks use EXPECT because ASSERT returns from its function,
// which a constructor doesn't allow. Derived fixtures pass lines for the configuration of sshd.
struct ShownSessions : testing::Test, test::TerminalPage {
  explicit ShownSessions(std::string sshd_config = {}) : TerminalPage(std::move(sshd_config)) {
    for (auto label : {"main", "detached-w"}) EXPECT_TRUE(backend.desk().open({.label = label}));
  }
  /// Opens a terminal, and then a tab for it that its page still considers to be connecting.
  json::value open_tab(const std::string& session) {
    // The session is connected first, so the "connecting" that create_tab sends is already
    // outdated when it arrives.
    connect(session);
    return create_tab(session);
  }
  // The tab's identifier is derived from the session's: "s1" gives "tab-s1", which tests use in
  // later calls.
  json::value create_tab(const std::string& session) {
    return backend.call("session_create_tab", {{"config",
                                                {{"id", "tab-" + session},
                                                 {"title", "box"},
                                                 {"tabType", "ssh"},
                                                 {"status", "connecting"},
                                                 {"sshSessionId", session},
                                                 {"metadata", json::object()}}}});
  }
};

TEST_F(ShownSessions, UpdateTheStatusOfTheirTabs) {
  // The page said "connecting", but the answer has the state of the session itself.
  EXPECT_EQ(open_tab("s1").at("status"), "connected");
  type("s1", "exit\r");
  EXPECT_EQ(backend.next_payload("session-tab-updated").at("tab").at("status"), "disconnected");
  // A page can report a state that has passed. The session has ended, so the "connected" that the
  // page sends must not replace "disconnected".
  auto late =
      backend.call("session_update_tab", {{"tabId", "tab-s1"}, {"updates", {{"status", "connected"}}}});
  EXPECT_EQ(late.at("status"), "disconnected");
}

TEST_F(ShownSessions, ShowErrorsInTheirTabs) {
  // Takes one more update with each call, so the order of the calls in this test has to match the
  // order in which the updates are sent.
  auto tab = [&] { return backend.next_payload("session-tab-updated").at("tab"); };
  open_tab("s1");
  server.drop_connections();
  EXPECT_EQ(tab().at("status"), "error");
  EXPECT_EQ(backend.call("session_update_tab", {{"tabId", "tab-s1"}, {"updates", {{"status", "connected"}}}})
                .at("status"),
            "error");

  // Takes the update that the call above caused. Otherwise each later check would look at the
  // update before the one it means.
  tab();

  // The host wants a password, but none is stored with it, so connecting fails for want of a
  // secret.
  add_host("bare", server.port(), {{"authType", "password"}});
  // Now "connecting" is accepted, unlike "connected" above, because the tab moves on to s2, a
  // session that hasn't failed.
  backend.call("session_update_tab",
               {{"tabId", "tab-s1"}, {"updates", {{"sshSessionId", "s2"}, {"status", "connecting"}}}});
  tab();
  auto answer =
      backend.wait(backend.begin("ssh_connect_with_vault_entry", to_box("s2", {{"hostEntryId", "bare"}})));
  ASSERT_FALSE(answer);
  auto wanted = backend.next_payload("ssh-secret-wanted");
  EXPECT_EQ(wanted,
            (json::value{
                {"connectionId", "c-s2"}, {"hostId", "bare"}, {"secret", "password"}, {"keyId", nullptr}}));
  auto failed = tab();
  EXPECT_EQ(failed.at("status"), "error");
  // The tab has to show the same text that the caller got, and beside it a kind that doesn't
  // depend on the wording.
  EXPECT_EQ(failed.at("metadata").at("errorMessage"), json::value(answer.error().text));
  EXPECT_EQ(failed.at("metadata").at("errorKind"), "secretMissing");

  // File sessions have another error text, but the same kind of error.
  backend.call("session_update_tab",
               {{"tabId", "tab-s1"}, {"updates", {{"sshSessionId", "s3"}, {"status", "connecting"}}}});
  tab();
  // The tab names s3 as its sshSessionId, yet the failure of a file session with this identifier
  // reaches it, too.
  auto files = backend.wait(
      backend.begin("sftp_open_session", {{"input", {{"hostEntryId", "bare"}, {"sessionId", "s3"}}}}));
  EXPECT_EQ(files.error().text, "Failed to open SFTP session: Invalid input: Password required");
  EXPECT_EQ(tab().at("metadata").at("errorKind"), "secretMissing");
}

// With these settings a client can still sign in, but sshd refuses it a terminal and runs `exit 1`
// in place of any command. So the failure comes after the connection is made, not while making it.
struct RefusedSessions : ShownSessions {
  RefusedSessions() : ShownSessions("PermitTTY no\nForceCommand exit 1") {}
};

TEST_F(RefusedSessions, TellTheirTabsThatConnectingFailed) {
  // Unlike in open_tab, the tab exists before the session, so that it gets the updates sent while
  // connecting.
  create_tab("s1");
  connect("s1");
  json::value tab;
  // The tab may be told that it is connected before the server refuses the terminal. The loop
  // skips such updates, and the first one with another status has to be the error.
  do tab = backend.next_payload("session-tab-updated").at("tab");
  while (tab.at("status") == "connected");
  EXPECT_EQ(tab.at("status"), "error");
  EXPECT_EQ(tab.at("metadata").at("errorKind"), "other");
}

TEST_F(ShownSessions, EndWhenTheirWindowCloses) {
  open_tab("s1");
  // The shell's printf turns \033 into an escape character and so switches to the alternate
  // screen, as full-screen programs do. The terminal's echo of the typed line has the backslash
  // and digits instead, so read_until, which looks for the real character, can't stop at the echo.
  type("s1", "printf '\\033[?1049h'; sleep 100\r");
  read_until("s1", "\x1b[?1049h");
  // Chooses the answer to the question before it is asked: button 0 is "Close" in the record
  // below.
  backend.desk().buttons = {0};
  backend.desk().request_close("main");
  EXPECT_EQ(end_of("s1"), nullptr);
  EXPECT_THAT(backend.desk().take_record(),
              Contains("ask Close this window?: Programs running on box will be stopped. [Close, Cancel]"));
}

TEST_F(ShownSessions, StopConnectingWhenTheirWindowCloses) {
  // Accepts connections but runs `sleep` for them, which sends nothing. A client waits in vain for
  // the server's greeting, so both sessions stay in the middle of connecting until something
  // cancels them.
  test::Inetd silent({"/bin/sleep", "60"});
  add_host("silent", silent.port());
  // Both kinds of sessions need a tab in the window, since closing it has to find them through
  // their tabs. A terminal is named by sshSessionId, files by sftpSessionId.
  for (json::object tab : {json::object{{"tabType", "ssh"}, {"sshSessionId", "s1"}},
                           json::object{{"tabType", "sftp"}, {"sftpSessionId", "f1"}}}) {
    tab.insert({{"title", "silent"}, {"status", "connecting"}, {"metadata", json::object()}});
    backend.call("session_create_tab", {{"config", tab}});
  }
  // Begun without waiting for the answers, which come only after the window is closed.
  auto terminal = backend.begin("ssh_connect_with_vault_entry", to_box("s1", {{"hostEntryId", "silent"}}));
  auto files =
      backend.begin("sftp_open_session", {{"input", {{"hostEntryId", "silent"}, {"sessionId", "f1"}}}});
  while (silent.connections() < 2) std::this_thread::sleep_for(5ms);
  // Both connections have reached the server by now, so this interrupts attempts that are under
  // way instead of preventing them.
  backend.desk().request_close("main");
  EXPECT_EQ(backend.wait(terminal).error().text, "Connection cancelled");
  // The text for files has words of its own before the reason, so only its end is compared.
  EXPECT_THAT(backend.wait(files).error().text, testing::EndsWith("Connection cancelled"));
}

// Two tabs share the file session f1: the list names it as sftpSessionId, the editor as
// fileSessionId in its metadata. Ending the list has to cancel its download but leave the
// connection to the editor. Ending the editor, too, has to close it.
TEST_F(ShownSessions, EndWithTheLastTabThatShowsThem) {
  backend.call("sftp_open_session", {{"input", {{"hostEntryId", "box"}, {"sessionId", "f1"}}}});
  auto open = [&](std::string id, json::object tab) {
    tab.insert({{"id", id}, {"title", "box"}, {"status", "connected"}});
    backend.call("session_create_tab", {{"config", tab}});
  };
  open("list", {{"tabType", "sftp"}, {"sftpSessionId", "f1"}, {"metadata", json::object()}});
  open("editor", {{"tabType", "file-editor"}, {"metadata", {{"fileSessionId", "f1"}}}});
  auto large = server.home() / "large";
  test::must(write_file(large, {}));
  // Makes a file of 1 TiB without writing its content. Copying that much can't finish during the
  // test, so the job is still running when its tab ends. The suffix ull is needed because a shift
  // by 40 doesn't fit an int.
  fs::resize_file(large, 1ull << 40);
  backend.call("sftp_enqueue_download", {{"sessionId", "f1"},
                                         {"remotePath", large.string()},
                                         {"localPath", (server.home() / "copy").string()}});
  backend.call("session.end_tab", {{"tabId", "list"}});
  // The session has a single job, the download, so it is the first in the list. It is asked for
  // repeatedly because it may be cancelled some time after end_tab has answered.
  auto status = [&] { return backend.call("sftp_list_jobs", {{"sessionId", "f1"}}).at(0).at("status"); };
  while (status() != "cancelled") std::this_thread::sleep_for(5ms);
  EXPECT_GT(server.connections(), 0) << "the editor needs it";
  backend.call("session.end_pane", {{"tabId", "editor"}});
  while (server.connections() > 0) std::this_thread::sleep_for(5ms);

  // A terminal whose shell has already exited is forgotten, too, once its last tab ends: its
  // history can't be found any more.
  open_tab("s1");
  type("s1", "exit\r");
  while (end_of("s1").is_null()) {
  }
  backend.call("session.end_tab", {{"tabId", "tab-s1"}});
  EXPECT_THAT(backend.error_of("ssh_get_session_history", {{"sessionId", "s1"}}),
              testing::HasSubstr("not found"));
}

TEST_F(ShownSessions, ShowTheStateOfFileSessionsInTheirTabs) {
  // The tab is there before its session, and it has a directory that has to survive both
  // connecting and losing the connection.
  backend.call("session_create_tab", {{"config",
                                       {{"id", "tab"},
                                        {"title", "box"},
                                        {"tabType", "sftp"},
                                        {"status", "connecting"},
                                        {"sftpSessionId", "f1"},
                                        {"metadata", {{"currentDirectory", "/tmp"}}}}}});
  auto tab = [&] { return backend.next_payload("session-tab-updated").at("tab"); };
  auto session =
      backend.call("sftp_open_session", {{"input", {{"hostEntryId", "box"}, {"sessionId", "f1"}}}});
  auto connected = tab();
  EXPECT_EQ(connected.at("status"), "connected");
  for (auto key : {"remoteHome", "username", "privilegeMode"})
    EXPECT_EQ(connected.at("metadata").at(key), session.at(key)) << key;
  // The tab shows the server's address with the fingerprint of its host key, which is computed
  // here from the server's own key line.
  auto key = test::must(wire::PublicKey::from_line(server.host_key())).fingerprint();
  EXPECT_EQ(connected.at("metadata").at("server").as_string(),
            fmt::format("127.0.0.1:{} ({})", server.port(), key));
  // A page may have read the tab before it was connected.
  backend.call(
      "session.change_tab",
      {{"tabId", "tab"}, {"updates", json::object()}, {"metadata", {{"localCurrentDirectory", "/"}}}});
  // `connected` becomes the expected result: the one changed entry, and all others as they were,
  // although the page sent only that one. at() throws if an entry is absent, so a connected tab
  // must already have localCurrentDirectory.
  connected.at("metadata").at("localCurrentDirectory") = "/";
  EXPECT_EQ(tab().at("metadata"), connected.at("metadata"));

  server.drop_connections();
  auto lost = tab();
  EXPECT_EQ(lost.at("status"), "error");
  // The exact text depends on how the network reports the loss.
  EXPECT_THAT(std::string(lost.at("metadata").at("errorMessage").as_string()), testing::EndsWith("."));
  EXPECT_EQ(lost.at("metadata").at("currentDirectory"), "/tmp");

  // An editor that was root comes back as the user, whichever tab reconnects.
  backend.call("session_create_tab",
               {{"config",
                 {{"id", "editor"},
                  {"title", "motd"},
                  {"tabType", "file-editor"},
                  {"status", "error"},
                  {"metadata", {{"fileSessionId", "f1"}, {"server", "old"}, {"elevatedVia", "sudo"}}}}}});
  // Asking for "connecting" starts a new attempt, so it is accepted although the session is lost.
  // Each tab is changed twice, and each change sends an update that has to be taken.
  for (std::string id : {"tab", "editor"}) {
    json::object connects{
        {"tabId", id}, {"updates", {{"status", "connecting"}}}, {"metadata", json::object()}};
    backend.call("session.change_tab", connects);
    EXPECT_EQ(tab().at("status"), "connecting");
    // Leaves `updates` in place but empty, so the second call asks for no change of the status.
    connects.at("updates").as_object().clear();
    backend.call("session.change_tab", connects);
    EXPECT_EQ(tab().at("status"), "connecting") << "although the session is still lost";
  }
  // One call reconnects both tabs, since both show f1.
  backend.call("sftp_open_session", {{"input", {{"hostEntryId", "box"}, {"sessionId", "f1"}}}});
  // One update for each of the two tabs, in any order. The editor's "old" and "sudo" have to give
  // way to the values from the first connection.
  for (int count = 0; count < 2; ++count) {
    auto back = tab();
    EXPECT_EQ(back.at("status"), "connected");
    for (auto key : {"server", "elevatedVia", "privilegeMode"})
      EXPECT_EQ(back.at("metadata").at(key), connected.at("metadata").at(key)) << key;
  }

  json::object updates{{"sftpSessionId", "f2"}, {"status", "connecting"}};
  backend.call("session_update_tab", {{"tabId", "tab"}, {"updates", updates}});
  EXPECT_EQ(tab().at("status"), "connecting");
  // The host doesn't exist. The identifier f2 must stay usable after this failure, as it is opened
  // again below.
  auto missing =
      backend.error_of("sftp_open_session", {{"input", {{"hostEntryId", "gone"}, {"sessionId", "f2"}}}});
  auto failed = tab();
  EXPECT_EQ(failed.at("status"), "error");
  EXPECT_EQ(failed.at("metadata").at("errorMessage"), json::value(missing));
  backend.call("sftp_open_session", {{"input", {{"hostEntryId", "box"}, {"sessionId", "f2"}}}});
  EXPECT_EQ(tab().at("status"), "connected");
  // The new pane joins a session that is already connected, so its "connecting" is corrected in
  // the answer.
  auto pane = backend.call("session_split_pane", {{"tabId", "tab"},
                                                  {"orientation", "row"},
                                                  {"config",
                                                   {{"title", "box"},
                                                    {"tabType", "sftp"},
                                                    {"status", "connecting"},
                                                    {"sftpSessionId", "f2"},
                                                    {"metadata", json::object()}}}});
  EXPECT_EQ(pane.at("status"), "connected");
  // Closing the window has to end two sessions: f1, which the editor still shows, and f2, which
  // the tab and its new pane share.
  backend.desk().request_close("main");
  while (server.connections() > 0) std::this_thread::sleep_for(5ms);
}

TEST_F(ShownSessions, CloseTheirTabsWhenTheVaultIsLocked) {
  open_tab("s1");
  backend.call("km_logout");
  EXPECT_EQ(backend.next_payload("session-tab-closed").at("tabId"), "tab-s1");
  EXPECT_EQ(backend.call("session_get_state").at("tabs"), json::object());
  // The main window stays and starts again as locked, while the detached one goes away.
  EXPECT_THAT(backend.desk().take_record(),
              IsSupersetOf({"main: restart /?locked=1", "detached-w: destroy"}));

  // A page that is signing in to another vault isn't restarted.
  backend.call("km_local_vault_create", {{"input", {{"password", ""}}}});
  // The key has to be stored under the flow's identifier before the logout that names this flow.
  backend.call("pending_export_key_store", {{"flowId", "f"}, {"exportKey", "k"}});
  backend.call("km_logout", {{"keepExportKeyFlowId", "f"}});
  backend.call("session_get_state");
  // The check relies on take_record having emptied the record above, which contained the restart
  // of the first logout.
  EXPECT_THAT(backend.desk().take_record(), testing::Not(Contains("main: restart /?locked=1")));
}

}  // namespace
}  // namespace vostel
