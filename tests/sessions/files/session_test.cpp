// File sessions on a real server, through the commands that pages use.
#include <gmock/gmock.h>
#include <sys/xattr.h>

#include <cstring>

#include <fstream>

#include "sessions/files/file_session.h"
#include "support/road.h"
#include "support/terminal_page.h"

namespace vostel {
namespace {

using testing::HasSubstr;

// Drives file sessions on a real SSH server through the backend's commands and checks both the
// replies and the files on disk. open() starts a session on the host entry "box", and the
// sessionId in its reply goes into the commands that follow. The server runs on this computer, so
// the tests prepare and inspect its home folder directly. Derived fixtures hand the server a line
// of configuration to model hosts with few channels, without SFTP or without a shell. Commands
// that must overlap are started with begin and collected with wait, and server.connections() tells
// whether sessions share a connection.
struct FileSessionsPage : testing::Test, test::TerminalPage {
  using TerminalPage::TerminalPage;

  // Entries of `more` are added to the input, or replace the default one of the same name.
  json::object open(json::object more = {}) {
    json::object input{{"hostEntryId", "box"}};
    for (auto& [key, value] : more) input[key] = value;
    return backend.call("sftp_open_session", {{"input", input}}).as_object();
  }
  // Resolves links, because the paths are compared with those that the server reports, which are
  // resolved as well.
  std::string home() const { return fs::canonical(server.home()); }
};

TEST_F(FileSessionsPage, ReportsARejectedUserAsAFailedConnection) {
  // This is the same server under a second entry. The key is right for the usual user, but not for
  // this one.
  add_host("other", server.port(), {{"username", "nobody"}});
  EXPECT_THAT(backend.error_of("sftp_open_session", {{"input", {{"hostEntryId", "other"}}}}),
              HasSubstr("SSH error: Connection failed: Authentication failed: The server refused the key"));
}

TEST_F(FileSessionsPage, ListsAndChangesAHostsFiles) {
  auto state = open();
  std::string id(state.at("sessionId").as_string());
  EXPECT_EQ(state.at("remoteHome").as_string(), home());
  EXPECT_EQ(state.at("username"), "alice");
  // The server has the rights of the account that runs the tests, so the expected mode depends on
  // it.
  EXPECT_EQ(state.at("privilegeMode"), getuid() == 0 ? "elevated" : "standard");
  EXPECT_EQ(server.connections(), 1);
  EXPECT_EQ(backend.call("update_get_runtime_activity_snapshot").at("activeSftpSessions"), 1);

  auto with = [&](json::object more) {
    more["sessionId"] = id;
    return more;
  };
  backend.call("sftp_mkdir", with({{"path", home() + "/folder"}}));
  backend.call("sftp_create_file", with({{"path", home() + "/folder/b"}}));
  backend.call("sftp_write_file", with({{"path", home() + "/folder/b"}, {"content", "text"}}));
  // Creating must not empty a file that exists. The content "text" is read back below, after the
  // renaming.
  EXPECT_EQ(backend.error_of("sftp_create_file", with({{"path", home() + "/folder/b"}})),
            "Failed to create file: IO error: Failed to create file: Failure");
  // The set-user-ID bit in 04755 doesn't appear in the listing below, which shows the nine usual
  // permissions.
  backend.call("sftp_chmod", with({{"path", home() + "/folder/b"}, {"mode", 04755}}));
  // U+10FFFF before a character stands for a byte that isn't valid UTF-8. The name sent here is
  // therefore the byte 0xFF and an "a" on disk, and the listing turns it back into the same text.
  backend.call("sftp_rename", with({{"from", home() + "/folder/b"}, {"to", home() + "/folder/\U0010FFFFa"}}));
  EXPECT_EQ(backend.call("sftp_read_file", with({{"path", home() + "/folder/\U0010FFFFa"}})), "text");
  // /dev/shm is a file system of its own, so a rename to it can't work. The host's command and the
  // local one must both report this as its own kind of error, and the file stays where it was for
  // the listing below.
  std::string from = home() + "/folder/\U0010FFFFa", other_disk = "/dev/shm/" + id;
  for (auto& call : {backend.begin("sftp_rename", with({{"from", from}, {"to", other_disk}})),
                     backend.begin("local_rename", {{"from", from}, {"to", other_disk}})})
    EXPECT_EQ(backend.wait(call).error().kind, ErrorKind::otherDisk);
  // A relative path starts at the home folder, and the reply has the full path without the final
  // dot.
  auto listing = backend.call("sftp_list_dir", with({{"path", "folder/."}}));
  EXPECT_EQ(listing.at("path").as_string(), home() + "/folder");
  auto& entry = listing.at("entries").at(0);
  EXPECT_EQ(entry.at("name"), "\U0010FFFFa");
  EXPECT_EQ(entry.at("permissions"), "rwxr-xr-x");
  EXPECT_EQ(entry.at("size"), 4);
  // The literal is in two parts because "\xffa" would be read as a single escape.
  EXPECT_TRUE(fs::exists(home() + "/folder/\xff"
                                  "a"));
  // A missing path is an answer here, not an error.
  EXPECT_EQ(backend.call("sftp_check_exists", with({{"path", "nothing"}})), nullptr);
  // The target of the link needn't exist, and its invalid byte is shown in the same way as one in
  // a name.
  fs::create_symlink("nowhere/\xff", home() + "/folder/link");
  EXPECT_EQ(backend.call("sftp.read_link", with({{"path", home() + "/folder/link"}})), "nowhere/\U0010FFFF");
  // The folder still has a file and a link in it, so this has to delete the content too.
  backend.call("sftp_delete", with({{"path", home() + "/folder"}}));
  EXPECT_FALSE(fs::exists(home() + "/folder"));

  // Closing forgets the id: a later command and a second closing both fail with "Not found".
  backend.call("sftp_close_session", with({}));
  EXPECT_EQ(backend.error_of("sftp_list_dir", with({{"path", "."}})),
            "Failed to list directory: Not found: SFTP session " + id);
  EXPECT_EQ(backend.error_of("sftp_close_session", with({})),
            "Failed to close SFTP session: Not found: SFTP session " + id);
}

struct ProFtpd : FileSessionsPage {
  // sshd appends this text to the version that it announces, which makes it look like ProFTPD to
  // the client.
  ProFtpd() : FileSessionsPage("VersionAddendum mod_sftp") {}
};

/// ProFTPD would rename its target.
TEST_F(ProFtpd, RenamesNoLink) {
  std::string id(open().at("sessionId").as_string());
  std::ofstream(home() + "/file") << "text";
  fs::create_symlink("file", home() + "/link");
  auto rename = [&](const std::string& name) {
    return json::object{{"sessionId", id}, {"from", home() + name}, {"to", home() + "/new"}};
  };
  // The refusal comes before anything has changed, so the link is still there. A regular file on
  // the same server can be renamed, as the next call shows.
  EXPECT_THAT(backend.error_of("sftp_rename", rename("/link")), HasSubstr("not the link"));
  EXPECT_TRUE(fs::exists(home() + "/link"));
  backend.call("sftp_rename", rename("/file"));
  EXPECT_TRUE(fs::exists(home() + "/new"));
}

TEST_F(FileSessionsPage, ChangesSinglePermissionsAndKeepsTheOtherBitsOfFolders) {
  std::string id(open().at("sessionId").as_string());
  std::ofstream(home() + "/file") << "text";
  fs::create_directory(home() + "/shared");
  fs::permissions(home() + "/file", fs::perms(0600));
  // 03755 is 0755 with the set-group-ID and sticky bits, which must survive the change.
  fs::permissions(home() + "/shared", fs::perms(03755));
  // The mask says which bits to take from the mode. With 0020 for both, 0600 becomes 0620 and
  // 03755 becomes 03775.
  for (auto name : {"/file", "/shared"})
    backend.call("sftp_chmod", {{"sessionId", id}, {"path", home() + name}, {"mode", 0020}, {"mask", 0020}});
  EXPECT_EQ(fs::status(home() + "/file").permissions(), fs::perms(0620));
  EXPECT_EQ(fs::status(home() + "/shared").permissions(), fs::perms(03775));
}

TEST_F(FileSessionsPage, StartsInTheTerminalsWorkingFolder) {
  connect("s1");
  fs::create_directory(home() + "/where we are");
  // The shell joins rea''dy to "ready", while the echo of the typed line still has the quotes.
  // read_until thus waits for the output, which comes after the change of folder.
  backend.wait(type("s1", "cd 'where we are'; echo rea''dy\r"));
  read_until("s1", "ready");
  auto state = open({{"terminalSessionId", "s1"}});
  // The file session uses the terminal's connection instead of opening a second one.
  EXPECT_EQ(server.connections(), 1);
  // The home folder stays what it is. The terminal's folder is in the session's state, which is
  // where the session starts.
  EXPECT_EQ(state.at("remoteHome").as_string(), home());
  EXPECT_EQ(backend.call("sftp_get_session_state", {{"sessionId", state.at("sessionId")}}).as_string(),
            home() + "/where we are");

  // The file session works without the terminal.
  backend.call("ssh_disconnect", {{"sessionId", "s1"}});
  backend.call("sftp_list_dir", {{"sessionId", state.at("sessionId")}, {"path", "."}});
}

TEST_F(FileSessionsPage, ShowsTheHostsNewServerAlsoFromATerminalOnTheOldOne) {
  connect("s1");
  // The second server accepts the same user key, so that signing in to it works without further
  // setup.
  std::ifstream key(server.key().string() + ".pub");
  test::Sshd moved({.authorized_keys = {std::istreambuf_iterator(key), {}}});
  // The entry "box" now leads to the new server, while the terminal is still connected to the old
  // one. Sharing the terminal's connection would show the wrong files.
  add_host("box", moved.port());
  EXPECT_EQ(open({{"terminalSessionId", "s1"}}).at("port"), moved.port());
  EXPECT_EQ(moved.connections(), 1);
}

TEST_F(FileSessionsPage, SharesNoConnectionOnWhichAPasswordMustBeChanged) {
  connect("s1");
  // The quotes in exp''ired keep the warning out of the echoed command, so it appears just once,
  // in the output, as it would from a server.
  backend.wait(type("s1", "echo 'WARNING: Your password has exp''ired.'; echo rea''dy\r"));
  read_until("s1", "ready");
  open({{"terminalSessionId", "s1"}});
  // The terminal has one connection, and the file session had to open another.
  EXPECT_EQ(server.connections(), 2);
}

TEST_F(FileSessionsPage, SharesTheConnectionOfAnotherFileSession) {
  auto first = open();
  add_host("box", 1);  // it has moved, but the other session is still on its old server
  auto second = open({{"besideSessionId", first.at("sessionId")}});
  EXPECT_EQ(second.at("port"), server.port());
  EXPECT_EQ(server.connections(), 1);
  // The connection belongs to both sessions, so closing the first must not end it for the second.
  backend.call("sftp_close_session", {{"sessionId", first.at("sessionId")}});
  backend.call("sftp_list_dir", {{"sessionId", second.at("sessionId")}, {"path", "."}});
}

struct EndOfTheProgram : connect::Road {};

/// A transfer that completes a half overwritten file keeps the channel open for longer.
TEST_F(EndOfTheProgram, DoesntWaitForTheChannelOfAClosedFileSession) {
  // The session is put together by hand: connection, channel, SFTP subsystem, client, then
  // FileSession. This lets the test run the context itself and look at its rt::Visits.
  test::Sshd server({.authorized_keys = user_key()});
  add(host("box", server.port()));
  auto connection = run(connect(to("box"), connect::Purpose::sftp)).value();
  auto channel = run(connection->ssh().open_session()).value();
  ASSERT_TRUE(run(channel->request_subsystem("sftp")));
  auto client = run(wire::sftp::Client::start(std::move(channel))).value();
  sessions::FileSession session(*keys.scope(), connector(), {connection, std::move(client)}, {});
  // Kept until the end of the test, as a transfer would keep it. Closing can't count on the last
  // reference to the files going away.
  auto transfers = session.files();
  auto& visits = boost::asio::use_service<rt::Visits>(context);
  // The loop below waits until a visit is under way. Without one, the final check would hold even
  // if closing did nothing.
  rt::spawn(back_end, session.lost());
  while (!visits.under_way()) context.run_one();
  session.close();
  // `transfers` still exists here, and yet nothing may hold up the end of the program.
  EXPECT_FALSE(visits.is_worth_waiting());
}

/// The terminal and the file session leave room for one program at a time.
struct CrowdedPage : FileSessionsPage {
  // sshd refuses a fourth channel on the connection. The terminal takes one and SFTP another,
  // which leaves one.
  CrowdedPage() : FileSessionsPage("MaxSessions 3") {}
};

TEST_F(CrowdedPage, StillStartsInTheTerminalsWorkingFolder) {
  connect("s1");
  fs::create_directory(home() + "/here");
  backend.wait(type("s1", "cd here; echo rea''dy\r"));
  read_until("s1", "ready");
  // Both the privilege mode and the working folder have to be found out with the one channel that
  // is left.
  auto state = open({{"terminalSessionId", "s1"}});
  EXPECT_EQ(state.at("privilegeMode"), getuid() == 0 ? "elevated" : "standard");
  EXPECT_EQ(backend.call("sftp_get_session_state", {{"sessionId", state.at("sessionId")}}).as_string(),
            home() + "/here");
}

TEST_F(FileSessionsPage, RemovesUnfinishedUploadsWhenTheUserSignsOut) {
  auto state = open();
  std::string file = server.home() / "large";
  fs::create_directory(server.home() / "target");
  std::ofstream(file).close();
  // Resizing allocates no content, so the terabyte takes up hardly any space.
  fs::resize_file(file, 1ull << 40);  // too large to be uploaded during the test
  auto job = backend.call("sftp_enqueue_upload", {{"sessionId", state.at("sessionId")},
                                                  {"localPath", file},
                                                  {"remotePath", (server.home() / "target/file").string()}});
  // Progress shows that the upload has begun. Signing out earlier could find nothing to remove.
  backend.next_event("sftp-job-progress-" + std::string(job.as_string()));
  // The unfinished file must be gone by the time the server has lost its last connection, since it
  // can't be removed after that.
  backend.call("km_logout");
  while (server.connections() > 0) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_TRUE(fs::is_empty(server.home() / "target"));
}

TEST_F(FileSessionsPage, QueuesManyFilesAndSaysWhichMustBeCopiedOneByOne) {
  json::value session = open().at("sessionId");
  std::string home = server.home();
  for (auto& name : {"/a", "/b"}) std::ofstream(home + name) << name;
  fs::create_directory(home + "/folder");
  for (std::string direction : {"upload", "download"}) {
    // The host's files are on this computer, so the same paths serve for both sides and the
    // direction just swaps their roles.
    auto [from, to] =
        direction == "upload" ? std::pair("localPath", "remotePath") : std::pair("remotePath", "localPath");
    json::array files;
    // The folder is in the middle, at index 1, to show that the file after it is queued as well.
    for (std::string name : {"/a", "/folder", "/b"})
      files.push_back({{from, home + name}, {to, home + name + " after " + direction}});
    auto refused = backend.call("sftp.enqueue_files",
                                {{"sessionId", session}, {"direction", direction}, {"files", files}});
    // The reply lists the indexes of the entries that weren't queued. The two files are copied in
    // spite of it.
    EXPECT_EQ(refused, (json::array{1}));
    for (std::string name : {"/a", "/b"})
      while (!fs::exists(home + name + " after " + direction))
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
}

/// An upload that a lost connection has cut off.
struct CutOffUpload : FileSessionsPage {
  // Runs after the members below are initialized, so the session `lost` is already open. It leaves
  // behind a failed job and a source of 1 MB, which is small enough for a later attempt to
  // complete.
  void SetUp() override {
    std::ofstream(file).close();
    fs::resize_file(file, 1ull << 40);  // too large to be uploaded during the test
    auto job = backend.call("sftp_enqueue_upload",
                            {{"sessionId", lost}, {"localPath", file}, {"remotePath", file + " too"}});
    id = job.as_string();
    // The connection must not be dropped before the transfer has begun.
    backend.next_event("sftp-job-progress-" + id);
    server.drop_connections();
    wait_for("failed");
    fs::resize_file(file, 1'000'000);
  }
  // Skips other states on the way. It also ends once the test has failed, so that the loop doesn't
  // go on without hope of the wanted event.
  void wait_for(const char* wanted) {
    json::value status;
    while (status != wanted && !HasFailure())
      status = backend.next_payload("sftp-job-status-" + id).at("status");
  }
  json::value jobs_of(const json::value& session) {
    return backend.call("sftp_list_jobs", {{"sessionId", session}});
  }
  std::string file = server.home() / "large", id;
  // Naming the old sessionId asks for the same session again, not for a new one. The connectionId
  // "c" is what the tests use to cancel the attempt or to answer its question.
  std::shared_ptr<test::Backend::Pending> reconnect() {
    json::object input{{"hostEntryId", "box"}, {"connectionId", "c"}, {"sessionId", lost}};
    return backend.begin("sftp_open_session", {{"input", input}});
  }
  json::value lost = open().at("sessionId");
};

TEST_F(CutOffUpload, ContinuesAfterReconnecting) {
  // A session without the old id gets one of its own.
  EXPECT_NE(open().at("sessionId"), lost);
  EXPECT_EQ(jobs_of(lost).at(0).at("status"), "failed") << "another session has nothing to do with it";
  size_t before = server.connections();
  auto first = reconnect(), second = reconnect();
  // The third attempt begins while the list is built, before the first wait, so the three overlap.
  // They must end up in one session on one new connection.
  for (auto& pane : {first, second, reconnect()}) {
    auto opened = backend.wait(pane);
    ASSERT_TRUE(opened) << opened.error().text;
    EXPECT_EQ(json::parse(*opened).at("sessionId"), lost);
  }
  EXPECT_EQ(server.connections(), before + 1);
  // Nobody has retried the job: reopening its session is enough.
  wait_for("completed");
  EXPECT_EQ(fs::file_size(file + " too"), 1'000'000);
}

TEST_F(CutOffUpload, ContinuesAfterALaterAttemptIfTheFirstIsCancelled) {
  // The shell that the host starts for commands hangs here, which keeps the attempts unfinished.
  // The file "begun" tells the test when that point is reached.
  std::ofstream(server.home() / ".bashrc") << "touch begun; sleep 60";
  auto first = reconnect(), second = reconnect();
  while (!fs::exists(server.home() / "begun")) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  // Both attempts have the connectionId "c", so this one call ends both.
  backend.call("ssh_cancel_connection", {{"connectionId", "c"}});
  for (auto& pane : {first, second})
    EXPECT_THAT(backend.wait(pane).error().text, HasSubstr("Connection cancelled"));
  // Without this, the next attempt would hang in the same way.
  fs::remove(server.home() / ".bashrc");
  EXPECT_EQ(jobs_of(lost).at(0).at("status"), "failed");
  EXPECT_TRUE(backend.wait(reconnect()));
  wait_for("completed");
}

TEST_F(CutOffUpload, EndsIfItsSessionIsClosedWhileItReconnects) {
  // The shell waits for the file "closed", so the test decides when the opening may go on.
  std::ofstream(server.home() / ".bashrc") << "touch begun; while [ ! -e closed ]; do sleep 0.01; done";
  auto opening = reconnect();
  while (!fs::exists(server.home() / "begun")) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  backend.call("sftp_close_session", {{"sessionId", lost}});
  // The opening goes on after its session was closed. It must notice this, give up its connection
  // and leave no job behind.
  std::ofstream(server.home() / "closed").close();
  EXPECT_THAT(backend.wait(opening).error().text, HasSubstr("Connection cancelled"));
  while (server.connections() > 0) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_EQ(jobs_of(lost), json::array());
}

/// It may be another machine, with other files.
TEST_F(CutOffUpload, IsLeftToTheUserIfTheHostHasAnotherKey) {
  // The server gets a new host key, which makes the next connection ask about the changed
  // fingerprint.
  auto key = server.key().parent_path() / "host-ed25519";
  fs::remove(key);
  test::make_key(key);
  json::array more;  // so many that they are still being queued then
  for (int i = 0; i < 3000; ++i)
    more.push_back({{"localPath", file}, {"remotePath", fmt::format("{} {}", file, i)}});
  // Begun but not awaited, so that queuing and reconnecting overlap.
  auto queuing = backend.begin("sftp.enqueue_files",
                               {{"sessionId", lost}, {"direction", "upload"}, {"files", std::move(more)}});
  auto opening = reconnect();
  auto question = backend.next_payload("ssh-fingerprint-mismatch-c");
  backend.call("ssh_confirm_fingerprint", {{"connectionId", "c"},
                                           {"accept", true},
                                           {"hostId", "box"},
                                           {"questionId", question.at("questionId")}});
  ASSERT_TRUE(backend.wait(opening));
  (void)backend.wait(queuing);
  auto jobs = jobs_of(lost).as_array();
  // This includes the jobs that were queued while the session was reconnecting: none may start by
  // itself on what could be another machine.
  EXPECT_TRUE(std::ranges::all_of(jobs, [](auto& job) { return job.at("status") == "failed"; }));
  auto left = jobs.at(0);
  EXPECT_EQ(left.at("status"), "failed");
  EXPECT_EQ(left.at("errorMessage"), "The host's address, user or key has changed");
  // The retry is the user's decision, but it meets a file that isn't ours. That must be a conflict
  // and not be overwritten as a remnant of the first attempt.
  std::ofstream(file + " too") << "theirs";
  backend.call("sftp_retry_job", {{"jobId", id}});
  wait_for("conflict");
}

/// Servers with a shell, and with room for it only on another connection.
struct SavedFiles : FileSessionsPage, testing::WithParamInterface<std::string> {
  SavedFiles() : FileSessionsPage(GetParam()) {}
};
// With "MaxSessions 1" the SFTP channel uses up its connection, and a command needs a second one.
INSTANTIATE_TEST_SUITE_P(, SavedFiles, testing::Values("", "MaxSessions 1"));

TEST_P(SavedFiles, KeepAccessListsAttributesAndHardLinks) {
  // A list as the kernel stores it: another account may read the file, its group may not.
  struct [[gnu::packed]] {
    uint32_t version = 2;
    // The struct is packed because its bytes go to the kernel as they are: 4 for the version and 5
    // times 8 for the entries, 44 in total.
    struct {
      uint16_t who, permissions;
      uint32_t id;
    } entries[5] = {{1, 6, ~0u}, {2, 4, 65534}, {4, 0, ~0u}, {16, 4, ~0u}, {32, 0, ~0u}};
  } const access;
  constexpr const char* name = "system.posix_acl_access";
  auto content = [](const std::string& path) { return std::string(as_text(read_file(path).value())); };

  json::object on_host{{"sessionId", open().at("sessionId")}}, here;
  // The same checks apply to the host's command and to the local one. They differ in the sessionId
  // that the former needs.
  for (auto& [command, arguments] :
       {std::pair("sftp_write_file", on_host), std::pair("local_write_text_file", here)}) {
    // `listed` gets the access list and the attribute, `linked` a second name. A new file put in
    // their place would lose these unless they are carried over.
    std::string listed = server.home() / command, linked = listed + " linked";
    for (auto& path : {listed, linked}) std::ofstream(path) << "old";
    ASSERT_EQ(::setxattr(listed.c_str(), name, &access, sizeof access, 0), 0);
    ASSERT_EQ(::setxattr(listed.c_str(), "user.note", "text", 4, 0), 0);
    fs::create_hard_link(linked, linked + " too");
    for (auto& path : {listed, linked}) {
      json::object wish = arguments;
      wish.insert({{"path", path}, {"content", "new"}});
      backend.call(command, wish);
      EXPECT_EQ(content(path), "new");
    }
    // The buffer is larger than the list, so a list that had grown would show in the returned
    // size.
    std::string found(100, '\0');
    ASSERT_EQ(::getxattr(listed.c_str(), name, found.data(), found.size()), sizeof access);
    EXPECT_EQ(std::memcmp(found.data(), &access, sizeof access), 0);
    EXPECT_EQ(::getxattr(listed.c_str(), "user.note", found.data(), found.size()), 4);
    // The second name shows the new text only if both names still belong to the same file.
    EXPECT_EQ(content(linked + " too"), "new");
  }
}

/// A program for each of thousands of files would take longer than uploading them.
TEST_F(FileSessionsPage, StartsNoProgramForFilesWithoutAttributes) {
  fs::path home = server.home(), copier = home / "bin/cp", noted = home / "with a note";
  fs::create_directory(home / "bin");
  std::ofstream(home / ".bashrc") << "PATH=~/bin:$PATH";
  // This stands in for cp in the user's shell. A call with other than two arguments notes its
  // fourth one, the file concerned, in ~/copied; then the real cp does the work.
  std::ofstream(copier) << "#!/bin/sh\n[ $# = 2 ] || echo \"$4\" >> ~/copied\nexec /bin/cp \"$@\"";
  fs::permissions(copier, fs::perms(0700));

  std::string id(open().at("sessionId").as_string());
  std::vector<std::shared_ptr<test::Backend::Pending>> saves;
  // The apostrophe and the line break would spoil a command that doesn't quote its names, or a
  // list that separates them by lines.
  for (auto& file : {home / "plain", home / "it's", home / "two\nlines", noted, home / "last"}) {
    std::ofstream(file) << "old";
    if (file == noted) ASSERT_EQ(::setxattr(file.c_str(), "user.note", "text", 4, 0), 0);
    // The saves are begun together, so that those without attributes run beside the one that needs
    // the program.
    saves.push_back(
        backend.begin("sftp_write_file", {{"sessionId", id}, {"path", file.string()}, {"content", "new"}}));
  }
  for (auto& save : saves) EXPECT_TRUE(backend.wait(save));
  char note[4];
  EXPECT_EQ(::getxattr(noted.c_str(), "user.note", note, sizeof note), 4);
  // One line for five saves: cp ran for the file with the attribute and for no other.
  EXPECT_EQ(as_text(read_file(home / "copied").value()), noted.string() + "\n");
}

/// The SFTP server starts immediately, but the shell for commands hangs.
TEST_F(FileSessionsPage, CanBeCancelledWhileTheHostIsSlow) {
  std::ofstream(server.home() / ".bashrc") << "touch begun; sleep 60";
  auto opening = backend.begin(
      "sftp_open_session", {{"input", {{"hostEntryId", "box"}, {"connectionId", "c"}, {"sessionId", "f"}}}});
  while (!fs::exists(server.home() / "begun")) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  // The shell would sleep for a minute, so the opening has to end because of this call.
  backend.call("ssh_cancel_connection", {{"connectionId", "c"}});
  auto opened = backend.wait(opening);
  ASSERT_FALSE(opened);
  EXPECT_THAT(opened.error().text, HasSubstr("Connection cancelled"));
}

struct FilesWithoutSftp : FileSessionsPage {
  // For sshd this line is a comment, so it names no SFTP server.
  FilesWithoutSftp() : FileSessionsPage("# not the usual Subsystem sftp") {}
};

TEST_F(FilesWithoutSftp, AreNotOffered) {
  EXPECT_THAT(backend.error_of("sftp_open_session", {{"input", {{"hostEntryId", "box"}}}}),
              HasSubstr("The host offers no SFTP"));
}

/// A server whose SFTP server is started by the user's shell.
struct FilesThroughShell : FileSessionsPage {
  // sshd runs an external program like this one through the user's shell, which reads .bashrc
  // first. Whatever that prints arrives ahead of the SFTP server's first bytes.
  FilesThroughShell() : FileSessionsPage("Subsystem sftp /usr/lib/openssh/sftp-server") {}
};

TEST_F(FilesThroughShell, QuotesWhatStartUpFilesPrint) {
  std::ofstream(server.home() / ".bashrc") << "echo Welcome to box";
  EXPECT_THAT(backend.error_of("sftp_open_session", {{"input", {{"hostEntryId", "box"}}}}),
              HasSubstr("the host printed \"Welcome to box\" first. Something on the host"));
}

/// Such as a backup.
TEST_F(FilesThroughShell, RunAForcedCommandOnlyOnce) {
  // The terminal connects before .bashrc is written, so its own shell adds nothing to ~/runs.
  connect("s1");
  // One command prints something in place of an SFTP answer, the other ends the shell in silence.
  for (std::string command : {"echo Done.", "exit"}) {
    std::ofstream(server.home() / ".bashrc") << "echo run >>~/runs; " << command;
    EXPECT_THAT(backend.error_of("sftp_open_session",
                                 {{"input", {{"hostEntryId", "box"}, {"terminalSessionId", "s1"}}}}),
                HasSubstr(command == "exit" ? "A terminal on this host may show the reason" : "Done."));
    // A single "run" means that the failed opening wasn't tried again, not even on another
    // connection.
    EXPECT_EQ(as_text(read_file(server.home() / "runs").value()), "run\n") << command;
    fs::remove(server.home() / "runs");
  }
}

/// A server that allows SFTP but no shell.
struct FilesOnly : FileSessionsPage {
  // sshd starts its SFTP server in place of any command, so a script sent to this host gets no
  // answer that a shell would give.
  FilesOnly() : FileSessionsPage("ForceCommand internal-sftp") {}
};

TEST_F(FilesOnly, OpensAndUploadsWithoutAShell) {
  auto begin = std::chrono::steady_clock::now();
  auto state = open();
  // Opening must notice soon that there is no shell, and not wait for one until a long time limit
  // runs out.
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(4));
  EXPECT_EQ(state.at("privilegeMode"), "standard");  // guessed from the user name
  std::string file = server.home() / "large";
  std::ofstream(file) << std::string(3'000'000, 'x');
  auto job = backend.call(
      "sftp_enqueue_upload",
      {{"sessionId", state.at("sessionId")}, {"localPath", file}, {"remotePath", file + " too"}});
  json::value status;
  // The upload has to complete although the host can't compute a checksum for it.
  while (status != "completed" && !HasFailure())
    status = backend.next_payload("sftp-job-status-" + std::string(job.as_string())).at("status");
  EXPECT_EQ(fs::file_size(file + " too"), 3'000'000);

  // Saving over an existing file is timed as well, since keeping its attributes may call for a
  // shell.
  begin = std::chrono::steady_clock::now();
  backend.call("sftp_write_file",
               {{"sessionId", state.at("sessionId")}, {"path", file}, {"content", "replaced"}});
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(4));
}

}  // namespace
}  // namespace vostel
