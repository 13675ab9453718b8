// Switching a file session to root, with real sudo and doas.
#include <gmock/gmock.h>
#include <sys/xattr.h>

#include "private_host.h"
#include "support/must.h"
#include "support/terminal_page.h"
#include "swapper.h"
#include "wire/keys/public_key.h"

namespace vostel {
namespace {

using testing::HasSubstr, testing::Not;

constexpr uid_t alice = 5001;

std::string content(const fs::path& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator(file), {}};
}

class RootView : public testing::Test {
 protected:
  void SetUp() override {
    if (!test::PrivateHost::is_possible()) GTEST_SKIP() << "needs root and mounts of its own";
    host.emplace();
    host->add_account(alice);
    start_page();
    open_files();
  }

  void start_page(std::string config = {}) {
    page.emplace(
        test::SshdOptions{.config = "Subsystem sftp /usr/lib/openssh/sftp-server\n" + config, .uid = alice});
    home = fs::canonical(page->server.home());
  }
  void open_files(bool confirms_key = true) {
    state = page->backend.call("sftp_open_session", {{"input", {{"hostEntryId", "box"}}}}).as_object();
    EXPECT_EQ(state.at("privilegeMode"), "standard");
    if (confirms_key) call("sftp.confirm_host_key", {{"fingerprint", fingerprint()}});
  }
  std::string fingerprint() {
    return test::must(wire::PublicKey::from_line(page->server.host_key())).fingerprint();
  }

  json::object with(json::object more = {}) {
    more["sessionId"] = state.at("sessionId");
    return more;
  }
  json::value call(std::string name, json::object more = {}) {
    return page->backend.call(std::move(name), with(std::move(more)));
  }
  std::string error_of(std::string name, json::object more = {}) {
    return page->backend.error_of(std::move(name), with(std::move(more)));
  }
  /// Switches to root. Returns "elevated by sudo", another outcome or the error.
  std::string elevate(std::optional<std::string> password = {}, std::optional<std::string> account = {}) {
    json::object arguments = with();
    if (password) arguments["password"] = *password;
    if (account) arguments["account"] = *account;
    auto answer = page->backend.wait(page->backend.begin("sftp_enable_elevation", arguments));
    if (!answer) return answer.error().text;
    auto outcome = json::parse(*answer);
    std::string status(outcome.at("status").as_string());
    if (outcome.as_object().contains("hostKey")) return "unconfirmed key";
    if (auto* account = outcome.as_object().if_contains("account"))
      return status + " of " + std::string(account->as_string());
    if (status != "elevated") return status;
    return status + " by " + std::string(outcome.at("session").at("elevatedVia").as_string());
  }
  void allow_without_password() { host->write("sudoers", "alice ALL=(ALL) NOPASSWD: ALL\n"); }

  std::optional<test::PrivateHost> host;
  std::optional<test::TerminalPage> page;
  json::object state;
  std::string home;
};

TEST_F(RootView, OverwritesMountPointsOnlyInFoldersOfRoot) {
  allow_without_password();
  EXPECT_EQ(elevate(), "elevated by sudo");
  test::TempFolder folder;
  for (std::string path : {std::string("/etc/mounted"), home + "/mounted"}) {
    std::ofstream(path) << "old";
    std::ofstream(folder / "disk") << "old";
    host->cover(folder / "disk", path);
    json::object wish{{"path", path}, {"content", "new"}};
    if (path.starts_with("/etc"))
      call("sftp_write_file", wish);
    else
      EXPECT_THAT(error_of("sftp_write_file", wish), HasSubstr("does not overwrite files in place"));
    EXPECT_EQ(content(path), path.starts_with("/etc") ? "new" : "old");
    EXPECT_EQ(content(folder / "disk"), content(path));
    host->uncover();
  }
}

TEST_F(RootView, LeavesNoCopyOfAnUploadedFileWhenTheVaultIsLocked) {
  allow_without_password();
  ASSERT_EQ(elevate(), "elevated by sudo");
  host->write("secret", "old", 0600);
  test::TempFolder folder;
  std::ofstream(folder / "program") << "#!/bin/sh\necho new > \"$1\"";
  fs::permissions(folder / "program", fs::perms::owner_all);
  call("sftp_open_with_external",
       {{"remotePath", "/etc/secret"}, {"programPath", (folder / "program").string()}});
  auto saved = page->backend.next_payload("sftp://file-watcher-changed");
  fs::path copy(std::string(saved.at("localPath").as_string()));
  auto job = call(
      "sftp_enqueue_upload",
      {{"localPath", saved.at("localPath")}, {"remotePath", "/etc/secret"}, {"conflictPolicy", "overwrite"}});
  json::value status;
  do status = page->backend.next_payload("sftp-job-status-" + std::string(job.as_string()));
  while (status.at("status") == "running");
  EXPECT_EQ(content("/etc/secret"), "new\n");
  page->backend.call("km_logout");
  page->backend.restart();  // which waits until the copies are deleted
  EXPECT_FALSE(fs::exists(copy.parent_path()));
}

/// Not one of root: that is a script on the host.
TEST_F(RootView, StopsADeletionOfTheUser) {
  std::string folder = home + "/many";
  auto fill = [&] {
    fs::create_directory(folder);
    fs::permissions(folder, fs::perms::all);
    for (int i = 0; i < 20'000; ++i) std::ofstream(folder + "/" + std::to_string(i)).close();
  };
  auto count = [&] { return std::distance(fs::directory_iterator(folder), {}); };
  for (std::string command : {"sftp.stop_deleting", "sftp_close_session"}) {
    fill();
    auto deletion = page->backend.begin("sftp_delete", with({{"path", folder}}));
    while (count() == 20'000) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    call(command);
    auto done = page->backend.wait(deletion);
    ASSERT_FALSE(done);
    EXPECT_EQ(done.error().kind, ErrorKind::cancelled);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));  // requests that were under way
    auto left = count();
    EXPECT_GT(left, 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_EQ(count(), left);
    fs::remove_all(folder);
  }
}

TEST_F(RootView, KeepsAttributesAndHardLinksOfRootsFiles) {
  allow_without_password();
  ASSERT_EQ(elevate(), "elevated by sudo");
  host->write("linked", "old", 0600);
  fs::create_hard_link("/etc/linked", "/etc/linked too");
  call("sftp_write_file", {{"path", "/etc/linked"}, {"content", "new"}});
  EXPECT_EQ(content("/etc/linked too"), "new");
  for (auto path : {std::string("/etc/plain"), home + "/plain"}) {
    std::ofstream(path) << "old";
    ASSERT_EQ(::setxattr(path.c_str(), "user.note", "text", 4, 0), 0);
    call("sftp_write_file", {{"path", path}, {"content", "new"}});
    EXPECT_EQ(content(path), "new");
    char found[4];
    EXPECT_EQ(::getxattr(path.c_str(), "user.note", found, sizeof found), 4) << path;
  }
}

TEST_F(RootView, RemovesUnfinishedUploadsWhenTheVaultIsLocked) {
  allow_without_password();
  ASSERT_EQ(elevate(), "elevated by sudo");
  test::TempFolder folder;
  std::ofstream(folder / "large").close();
  fs::resize_file(folder / "large", 1ull << 40);  // too large to be uploaded during the test
  fs::create_directory("/etc/target");
  auto job = call("sftp_enqueue_upload",
                  {{"localPath", (folder / "large").string()}, {"remotePath", "/etc/target/large"}});
  page->backend.next_event("sftp-job-progress-" + std::string(job.as_string()));
  page->backend.call("km_logout");
  while (page->server.connections() > 0) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_TRUE(fs::is_empty("/etc/target"));
}

TEST_F(RootView, FollowsTheHostsSudoAndDoasRules) {
  const std::string secret = fs::canonical("/root");
  struct Rule {
    const char *sudoers, *doas;
    std::optional<std::string> password;
    const char* outcome;
  };
  const char* by_password = "Defaults use_pty\nalice ALL=(ALL:ALL) ALL\n";
  for (auto& [sudoers, doas, password, outcome] : std::initializer_list<Rule>{
           {by_password, "", {}, "passwordRequired"},
           {by_password, "", "wrong", "wrongPassword"},
           {by_password, "", "secret", "elevated by sudo"},
           {"alice ALL=(ALL) ALL\n", "", "secret", "elevated by sudo"},
           {"alice ALL=(ALL) /usr/lib/openssh/sftp-server\n", "", "secret", "elevated by sudo"},
           {"Defaults use_pty\nalice ALL=(ALL) NOPASSWD: ALL\n", "", {}, "elevated by sudo"},
           {"root ALL=(ALL) ALL\n", "", "secret", "sudo refused: alice is not in the sudoers file."},
           {"root ALL=(ALL) ALL\n", "permit nopass alice\n", "secret", "elevated by doas"},
           {by_password, "permit alice\n", {}, "passwordRequired"}}) {
    host->write("sudoers", sudoers);
    host->write("doas.conf", doas);
    EXPECT_THAT(elevate(password), HasSubstr(outcome)) << sudoers << doas;
    if (std::string_view(outcome).starts_with("elevated")) {
      EXPECT_EQ(call("sftp_list_dir", {{"path", secret}}).at("path").as_string(), secret);
      EXPECT_EQ(call("sftp_disable_elevation").at("privilegeMode"), "standard");
    }
    for (auto [command, path] : {std::pair("sftp_list_dir", secret), {"sftp_mkdir", secret + "/new"}}) {
      auto refused = page->backend.wait(page->backend.begin(command, with({{"path", path}})));
      EXPECT_THAT(refused.error().text, HasSubstr("Permission denied"));
      EXPECT_EQ(refused.error().kind, ErrorKind::noPermission);  // by which pages offer to switch to root
    }
  }
  host->cover("/dev/null", "/usr/bin/sudo");
  host->write("doas.conf", "permit alice\n");
  EXPECT_THAT(elevate("secret"), HasSubstr("only through a `permit nopass` rule"));
  host->cover("/dev/null", "/usr/bin/doas");
  EXPECT_EQ(elevate(), "Neither sudo nor doas is installed on this host.");
}

TEST_F(RootView, SendsEachPasswordOnlyForItsAccount) {
  host->set_password("root", "root's");
  for (std::string rule : {"rootpw", "targetpw"}) {
    host->write("sudoers", "Defaults " + rule + ", timestamp_timeout=0\nalice ALL=(ALL) ALL\n");
    EXPECT_EQ(elevate("secret"), "passwordRequired of root");
    EXPECT_EQ(elevate("secret", "root"), "wrongPassword");
    ASSERT_EQ(elevate("root's", "root"), "elevated by sudo");
    std::ofstream(home + "/file") << "x";
    call("sftp_delete", {{"path", home + "/file"}});
    call("sftp_disable_elevation");
  }
  host->write("sudoers", "alice ALL=(ALL) ALL\n");
  EXPECT_EQ(elevate("root's", "root"), "passwordRequired of alice");

  // A second question, as for a one-time code.
  host->write("pam.d/sudo", "auth required pam_unix.so\nauth required pam_userdb.so db=/none\n");
  EXPECT_THAT(elevate("secret"), HasSubstr("a second question"));
}

TEST_F(RootView, SendsAWrongPasswordOnce) {
  host->write("sudoers", "alice ALL=(ALL) ALL\n");
  host->write("note", "#!/bin/sh\necho \"$(cat)\" >> /etc/rejected\n", 0755);
  host->write("pam.d/sudo",
              "auth [success=2 default=ignore] pam_unix.so nodelay\n"
              "auth optional pam_exec.so seteuid quiet expose_authtok /etc/note\n"
              "auth requisite pam_deny.so\nauth required pam_permit.so\n");
  EXPECT_EQ(elevate("wrong"), "wrongPassword");
  test::run_program({"sh", "-c", "while pgrep -x sudo >/dev/null; do sleep 0.01; done"});
  EXPECT_EQ(content("/etc/rejected"), "wrong\n");
}

/// Three failures lock the account, and each sudo that doesn't get an answer counts as one.
TEST_F(RootView, LocksNoAccountWhosePasswordHasChanged) {
  host->write("sudoers", "Defaults timestamp_timeout=0, logfile=/etc/sudo.log\nalice ALL=(ALL) ALL\n");
  fs::create_directory("/etc/failures");
  host->write("pam.d/sudo",
              "auth required pam_faillock.so preauth dir=/etc/failures\n"
              "auth sufficient pam_unix.so nodelay\n"
              "auth [default=die] pam_faillock.so authfail dir=/etc/failures\n"
              "account required pam_unix.so\n");
  ASSERT_EQ(elevate("secret"), "elevated by sudo");
  auto editor = std::exchange(state, {});
  open_files();
  ASSERT_EQ(elevate("secret"), "elevated by sudo");
  std::ofstream(home + "/file") << "old";
  call("sftp_chmod", {{"path", home + "/file"}, {"mode", 0640}});
  // Administrators get a mail for each such line.
  EXPECT_THAT(content("/etc/sudo.log"), Not(HasSubstr("password is required")));

  host->set_password("alice", "new secret");
  auto rejected = HasSubstr("sudo no longer accepts the password this session was elevated with.");
  std::vector<std::shared_ptr<test::Backend::Pending>> calls;
  for (int i = 0; i < 3; ++i)
    calls.push_back(page->backend.begin("sftp_chmod", with({{"path", home + "/file"}, {"mode", 0600}})));
  for (auto& call : calls) EXPECT_THAT(page->backend.wait(call).error().text, rejected);
  // Without its access control list, the group could read it.
  state = editor;
  EXPECT_THAT(error_of("sftp_write_file", {{"path", home + "/file"}, {"content", "new"}}), rejected);
  EXPECT_EQ(content(home + "/file"), "old");
  EXPECT_EQ(elevate("new secret"), "elevated by sudo");
  call("sftp_write_file", {{"path", home + "/file"}, {"content", "new"}});
}

TEST_F(RootView, ReportsThatThePasswordHasExpired) {
  host->write("sudoers", "alice ALL=(ALL) ALL\n");
  test::run_program({"sed", "-i", "s/^\\(alice:.*\\):19000:/\\1:0:/", "/etc/shadow"});
  EXPECT_THAT(elevate("secret"), HasSubstr("password is expired"));
}

/// A host that is reached by key is trusted without a question, so an impostor could ask for the password.
TEST_F(RootView, RequiresAConfirmedHostKeyBeforeThePassword) {
  host->write("sudoers", "alice ALL=(ALL) ALL\n");
  start_page();
  open_files(false);
  for (auto password : {std::optional<std::string>(), std::optional<std::string>("secret")})
    EXPECT_EQ(elevate(password), "unconfirmed key");
  EXPECT_THAT(error_of("sftp.confirm_host_key", {{"fingerprint", "SHA256:other"}}),
              HasSubstr("another connection"));
  EXPECT_EQ(elevate("secret"), "unconfirmed key");
  call("sftp.confirm_host_key", {{"fingerprint", fingerprint()}});
  EXPECT_EQ(elevate(), "passwordRequired");
  EXPECT_EQ(elevate("secret"), "elevated by sudo");

  // It's remembered for the next connection.
  open_files(false);
  EXPECT_EQ(elevate("secret"), "elevated by sudo");
}

TEST_F(RootView, ChangesRootsFilesButFollowsNoLinksOfOthers) {
  host->write("sudoers", "Defaults use_pty, timestamp_timeout=0\nalice ALL=(ALL) ALL\n");
  std::ofstream(home + "/roots") << "old";
  fs::permissions(home + "/roots", fs::perms(0600));
  EXPECT_THAT(error_of("sftp_read_file", {{"path", home + "/roots"}}), HasSubstr("Permission denied"));
  ASSERT_EQ(elevate("secret"), "elevated by sudo");

  EXPECT_EQ(call("sftp_read_file", {{"path", home + "/roots"}}), "old");
  call("sftp_write_file", {{"path", home + "/roots"}, {"content", "new"}});
  struct stat now;
  ASSERT_EQ(stat((home + "/roots").c_str(), &now), 0);
  EXPECT_EQ(now.st_uid, 0);
  EXPECT_EQ(now.st_mode & 07777, 0600);
  call("sftp_chmod", {{"path", home + "/roots"}, {"mode", 0644}, {"listedUid", 0}});
  EXPECT_EQ(fs::status(home + "/roots").permissions(), fs::perms(0644));
  EXPECT_THAT(error_of("sftp_chmod", {{"path", home + "/roots"}, {"mode", 0666}, {"listedUid", alice}}),
              HasSubstr("Failed to change permissions: IO error: The entry's owner is not the one"));

  // Root follows no links that other accounts created.
  fs::create_directory(home + "/elsewhere");
  std::ofstream(home + "/elsewhere/file") << "kept";
  fs::create_symlink(home + "/elsewhere/file", home + "/link");
  fs::create_symlink(home + "/elsewhere", home + "/folder");
  lchown((home + "/link").c_str(), alice, alice);
  EXPECT_THAT(error_of("sftp_write_file", {{"path", home + "/link"}, {"content", "x"}}),
              HasSubstr("links that other users created"));
  fs::remove(home + "/elsewhere/file");
  EXPECT_THAT(error_of("sftp_write_file", {{"path", home + "/link"}, {"content", "x"}}),
              HasSubstr("links that other users created"));
  std::ofstream(home + "/elsewhere/file") << "kept";
  for (auto [command, more] : std::initializer_list<std::pair<const char*, json::object>>{
           {"sftp_write_file", {{"path", home + "/folder/file"}, {"content", "x"}}},
           {"sftp_create_file", {{"path", home + "/folder/new"}}},
           {"sftp_mkdir", {{"path", home + "/folder/new"}}},
           {"sftp_rename", {{"from", home + "/roots"}, {"to", home + "/folder/new"}}},
           {"sftp_delete", {{"path", home + "/folder/file"}}}})
    EXPECT_THAT(error_of(command, more), HasSubstr("something on its path was replaced by a link"))
        << command;
  EXPECT_EQ(std::distance(fs::directory_iterator(home + "/elsewhere"), {}), 1);
  for (auto path : {"/none/new", "/none/deeper/new", "/roots/new"})
    EXPECT_EQ(error_of("sftp_create_file", {{"path", home + path}}),
              "Failed to create file: IO error: Failed to create file: No such file")
        << path;

  call("sftp_delete", {{"path", home + "/folder"}});
  call("sftp_delete", {{"path", home + "/elsewhere"}});
  EXPECT_FALSE(fs::exists(home + "/elsewhere"));
  call("sftp_mkdir", {{"path", home + "/elsewhere/"}});
  EXPECT_TRUE(fs::exists(home + "/elsewhere"));
  EXPECT_THAT(error_of("sftp_delete", {{"path", "//"}}),
              HasSubstr("Refusing to delete the remote root directory."));

  // The user's password may have changed since.
  host->write("shadow", "alice:*:19000:0:99999:7:::\n");
  EXPECT_THAT(error_of("sftp_delete", {{"path", home + "/roots"}}),
              HasSubstr("sudo no longer accepts the password this session was elevated with."));
}

TEST_F(RootView, ChangesNothingElsewhereWhenAFolderIsSwappedForALink) {
  allow_without_password();
  ASSERT_EQ(elevate(), "elevated by sudo");
  fs::path folder = home + "/folder", link = home + "/link", outside = home + "/outside";
  auto give = [](const fs::path& path) { ASSERT_EQ(lchown(path.c_str(), alice, alice), 0); };
  fs::create_directory(folder);
  fs::create_directory(outside);
  std::ofstream(outside / "file") << "kept";
  fs::create_directory_symlink(outside, link);
  give(folder);
  give(link);
  std::string inside = folder.string() + "/";
  std::optional<test::Swapper> swapper(std::in_place, alice, folder, link);
  for (int i = 0; i < 25; ++i) {
    auto number = std::to_string(i);
    for (auto begun :
         {page->backend.begin("sftp_write_file", with({{"path", inside + "file"}, {"content", "alice's"}})),
          page->backend.begin("sftp_mkdir", with({{"path", inside + "made" + number}})),
          page->backend.begin("sftp_create_file", with({{"path", inside + "new" + number}}))})
      page->backend.wait(begun);
  }
  swapper.reset();
  EXPECT_EQ(content(outside / "file"), "kept");
  EXPECT_EQ(std::distance(fs::directory_iterator(outside), {}), 1);

  auto swapped = fs::is_symlink(folder) ? link : folder;
  for (auto& entry : fs::directory_iterator(swapped)) EXPECT_NE(entry.path().extension(), ".tmp") << entry;
  auto real = swapped / "file";
  call("sftp_write_file", {{"path", real.string()}, {"content", "new"}});
  EXPECT_EQ(content(real), "new");
}

/// Otherwise its file would belong to another account.
TEST_F(RootView, RunsEachTransferAsTheAccountThatStartedIt) {
  allow_without_password();
  test::TempFolder folder;
  std::ofstream(folder / "file") << "new";
  for (auto* name : {"alices", "roots"}) std::ofstream(home + "/" + name) << "old";
  auto wait_for = [&](const std::string& job, const char* wanted) {
    json::value status;
    do status = page->backend.next_payload("sftp-job-status-" + job);
    while (status.at("status") != wanted && !HasFailure());
    return status;
  };
  /// Starts an upload that waits for an answer, as there is a file with its name.
  auto upload = [&](std::string name) {
    auto job = call("sftp_enqueue_upload",
                    {{"localPath", (folder / "file").string()}, {"remotePath", home + "/" + name}});
    wait_for(std::string(job.as_string()), "conflict");
    return std::string(job.as_string());
  };
  auto finish = [&](const std::string& job) {
    call("sftp_resolve_conflict", {{"jobId", job}, {"policy", "rename"}});
  };
  auto owner_of = [&](std::string name) {
    struct stat found{};
    EXPECT_EQ(stat((home + "/" + name).c_str(), &found), 0);
    return found.st_uid;
  };
  auto needs_root = HasSubstr("was started as root");

  auto alices = upload("alices");
  ASSERT_EQ(elevate(), "elevated by sudo");
  finish(alices);
  wait_for(alices, "completed");
  EXPECT_EQ(owner_of("alices (1)"), alice);

  auto roots = upload("roots");
  host->write("secret", "old", 0600);
  std::ofstream(folder / "program") << "#!/bin/sh\necho new > \"$1\"";
  fs::permissions(folder / "program", fs::perms::owner_all);
  call("sftp_open_with_external",
       {{"remotePath", "/etc/secret"}, {"programPath", (folder / "program").string()}});
  auto saved = page->backend.next_payload("sftp://file-watcher-changed");

  page->server.drop_connections();
  while (page->backend.wait(page->backend.begin("sftp_list_dir", with({{"path", "/"}})))) {
  }
  page->backend.call("sftp_open_session", {{"input", with({{"hostEntryId", "box"}})}});
  finish(roots);
  EXPECT_THAT(json::serialize(wait_for(roots, "failed")), needs_root);
  auto back = call(
      "sftp_enqueue_upload",
      {{"localPath", saved.at("localPath")}, {"remotePath", "/etc/secret"}, {"conflictPolicy", "overwrite"}});
  std::string copy(back.as_string());
  EXPECT_THAT(json::serialize(wait_for(copy, "failed")), needs_root);
  EXPECT_FALSE(fs::exists(home + "/roots (1)"));

  ASSERT_EQ(elevate(), "elevated by sudo");
  for (auto& job : {roots, copy}) {
    call("sftp_retry_job", {{"jobId", job}});
    wait_for(job, "completed");
  }
  EXPECT_EQ(owner_of("roots (1)"), 0);
  EXPECT_EQ(content("/etc/secret"), "new\n");
}

TEST_F(RootView, SavesOnHostsWithoutProc) {
  allow_without_password();
  ASSERT_EQ(elevate(), "elevated by sudo");
  fs::create_directory(home + "/folder");
  test::TempFolder nothing;
  host->cover(nothing.path(), "/proc");
  call("sftp_write_file", {{"path", home + "/folder/file"}, {"content", "new"}});
  host->uncover();
  EXPECT_EQ(content(home + "/folder/file"), "new");
}

TEST_F(RootView, WorksOnHostsWithOnlyBusybox) {
  allow_without_password();
  host->cover("/bin/busybox", "/bin/sh");
  host->cover("/bin/busybox", "/usr/bin/rm");
  host->cover("/dev/null", "/usr/bin/python3");
  ASSERT_EQ(elevate(), "elevated by sudo");
  fs::create_directories(home + "/tree/deep");
  std::ofstream(home + "/tree/deep/file") << "x";
  call("sftp_chmod", {{"path", home + "/tree"}, {"mode", 0700}, {"listedUid", 0}});
  EXPECT_EQ(fs::status(home + "/tree").permissions(), fs::perms(0700));
  call("sftp_delete", {{"path", home + "/tree"}});
  EXPECT_FALSE(fs::exists(home + "/tree"));
}

/// With a terminal on the same connection and eight commands at once.
TEST_F(RootView, WorksWithAnyLimitOfSessionsPerConnection) {
  host->write("sudoers", "alice ALL=(ALL) ALL\n");
  struct Limit {
    int sessions;
    size_t connections;
  };
  for (auto [sessions, connections] : {Limit{10, 1}, Limit{3, 2}, Limit{2, 2}, Limit{1, 4}}) {
    SCOPED_TRACE(sessions);
    start_page("MaxSessions " + std::to_string(sessions));
    page->connect("terminal");
    open_files();
    ASSERT_EQ(elevate("secret"), "elevated by sudo");
    std::vector<std::shared_ptr<test::Backend::Pending>> calls;
    for (auto name : {"a", "b", "c", "d", "e", "f", "g", "h"}) {
      std::ofstream(home + "/" + name) << "x";
      calls.push_back(page->backend.begin("sftp_delete", with({{"path", home + "/" + name}})));
    }
    for (auto& call : calls) {
      auto answer = page->backend.wait(call);
      EXPECT_TRUE(answer) << answer.error().text;
    }
    EXPECT_TRUE(fs::is_empty(home));
    EXPECT_EQ(page->server.connections(), connections);
  }
}

TEST_F(RootView, RefusesAnotherServerWhenItNeedsMoreSessions) {
  allow_without_password();
  start_page("MaxSessions 2");
  page->connect("terminal");
  open_files();
  test::Sshd other({.authorized_keys = content(page->server.key().string() + ".pub"), .uid = alice});
  page->add_host("other", other.port());
  page->connect("at the other", {{"hostEntryId", "other"}});
  page->add_host("box", other.port());
  EXPECT_THAT(
      elevate(),
      HasSubstr("Another connection is needed. Failed to connect: The host now leads to another server"));
}

TEST_F(RootView, ReopensWhenRootsServerHasEnded) {
  allow_without_password();
  host->write("short-sudo", "#!/bin/sh\nshift 2\nexec timeout 3 \"$@\"\n", 0755);
  host->cover("/etc/short-sudo", "/usr/bin/sudo");
  ASSERT_EQ(elevate(), "elevated by sudo");
  while (page->backend.wait(page->backend.begin("sftp_list_dir", with({{"path", "/"}})))) {
  }
  host->uncover();
  EXPECT_EQ(elevate(), "elevated by sudo");
  call("sftp_list_dir", {{"path", "/root"}});
}

TEST_F(RootView, EndsWithItsSession) {
  allow_without_password();
  auto both = {page->backend.begin("sftp_enable_elevation", with()),
               page->backend.begin("sftp_enable_elevation", with())};
  for (auto& call : both) EXPECT_THAT(page->backend.wait(call).value_or(""), HasSubstr("elevated"));
  call("sftp_close_session");
  EXPECT_THAT(error_of("sftp_enable_elevation"), HasSubstr("Not found: SFTP session"));
  EXPECT_THAT(error_of("sftp_disable_elevation"), HasSubstr("Not found: SFTP session"));
}

}  // namespace
}  // namespace vostel
