// Remote files that are open in local programs.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <fstream>

#include "base/file.h"
#include "sessions/files/edit_copy.h"
#include "support/terminal_page.h"

namespace vostel {
namespace {

using namespace std::chrono_literals;

// Gives each test an SFTP session on the host entry "box" and one remote file. Both members use
// the server and backend of the base class, which exist before these initializers run. `remote`
// can change: open() reads its current value, so a test reassigns it or appends to it before
// opening a second file.
struct WatchedCopiesPage : testing::Test, test::TerminalPage {
  std::string session{
      backend.call("sftp_open_session", {{"input", {{"hostEntryId", "box"}}}}).at("sessionId").as_string()};
  // The colon and the space are deliberate. The local copy gets another name, "notes_ 1.txt",
  // while the path on the host must stay as it is.
  std::string remote = server.home() / "notes: 1.txt";

  // The stream is a temporary, so the text is flushed and the file closed by the end of the
  // statement. Opening it empties an existing file first.
  void write(const fs::path& path, std::string_view text) { std::ofstream(path) << text; }
  // A file that can't be read gives an empty string instead of an error, so a missing copy shows
  // up as a failed comparison.
  std::string read(const fs::path& path) { return std::string(as_text(read_file(path).value_or(Bytes()))); }

  /// Creates a program that runs this script with the file as "$1".
  std::string program(std::string_view script) {
    // The counter outlives the single call, so each script gets a path of its own and one that is
    // still running isn't overwritten.
    static int last = 0;
    fs::path path = server.home() / ("program" + std::to_string(++last));
    write(path, "#!/bin/sh\n" + std::string(script));
    fs::permissions(path, fs::perms::owner_all);
    return path;
  }
  json::value open(const std::string& program) {
    return backend.call("sftp_open_with_external",
                        {{"sessionId", session}, {"remotePath", remote}, {"programPath", program}});
  }
  /// Sends a saved copy to its host, as the page does. If someone else has changed the file there, gives this
  /// answer.
  void upload(const json::value& saved, std::string_view answer = "") {
    // The paths come from the reported save, not from `remote`, which may name another file by
    // now.
    json::object wish{{"sessionId", saved.at("sessionId")},
                      {"localPath", saved.at("localPath")},
                      {"remotePath", saved.at("remotePath")}};
    std::string job(backend.call("sftp_enqueue_upload", wish).as_string());
    // Follows the job's events until it is completed. The check for failures ends the loop after a
    // failed expectation, when the awaited event might not come.
    for (json::string status; status != "completed" && !HasFailure();) {
      status = backend.next_payload("sftp-job-status-" + job).at("status").as_string();
      ASSERT_NE(status, "failed");
      if (status != "conflict") continue;
      ASSERT_NE(answer, "") << "Someone else has changed the file";
      backend.call("sftp_resolve_conflict", {{"jobId", job}, {"policy", answer}});
      // Marks the answer as used. A second conflict then fails the assertion above, and an answer
      // that was not needed fails the check after the loop: upload(save, "skip") without a
      // conflict still has "skip" there.
      answer = "";
    }
    EXPECT_EQ(answer, "") << "Nobody else has changed the file";
  }
  json::value next_save() { return backend.next_payload("sftp://file-watcher-changed"); }
  /// Waits until the state of the only copy is this one.
  void becomes(std::string_view state) {
    // Asks for the state instead of taking it from an event, and asks before it waits, so a change
    // that happened before the call isn't missed. It looks at the first entry, so the session must
    // have a copy.
    auto now = [&] {
      return backend.call("sftp_list_file_watchers", {{"sessionId", session}}).at(0).at("state").as_string();
    };
    while (now() != state && !HasFailure()) backend.next_event("sftp://file-watcher-updated");
  }
  // Needed after a logout or a restart, before a test waits for reports about copies that were
  // kept.
  void unlock() {
    backend.call("km_local_vault_unlock", {{"input", {{"userId", user_id}, {"password", ""}}}});
    backend.call("sftp_list_file_watchers",
                 {{"sessionId", session}});  // a vault's states are created when they are first used
  }
  std::string changed() { return std::string(next_save().at("localPath").as_string()); }
};

TEST_F(WatchedCopiesPage, ReportsEverySave) {
  write(remote, "old");
  // Programs save by writing or by renaming, sometimes twice in quick succession. This one does all of that
  // and ends.
  auto info =
      open(program("echo one > \"$1\"; sleep 1; echo two > \"$1.new\"; mv \"$1.new\" \"$1\"; sleep 0.1; "
                   "echo three > \"$1\""));
  fs::path copy(std::string(info.at("localPath").as_string()));
  EXPECT_EQ(copy.filename(), "notes_ 1.txt");
  // Two levels up is the folder in which each copy has a folder of its own. Only its owner may
  // enter it.
  EXPECT_EQ(fs::status(copy.parent_path().parent_path()).permissions(), fs::perms::owner_all);
  // On a busy machine, saves in quick succession may be reported one by one.
  auto hear_of = [&](std::string_view content) {
    // Each round takes one report and then reads the copy. If "two" and "three" are reported
    // together, one round covers both; if not, the loop goes on until the content matches.
    do EXPECT_EQ(changed(), copy);
    while (read(copy) != content && !HasFailure());
  };
  hear_of("three\n");

  // Changes by the page itself are not reported, but one right after them is.
  json::object watch{{"watchId", info.at("watchId")}};
  backend.call("sftp_write_watched_file", {{"watchId", info.at("watchId")}, {"content", "ours"}});
  // Puts the user's write shortly after the page's, which is when the two could be mistaken for
  // one change.
  std::this_thread::sleep_for(50ms);
  write(copy, "the user's");
  hear_of("the user's");

  // When the file is opened again, unsaved changes stay.
  EXPECT_EQ(open(program("")).at("watchId"), info.at("watchId"));
  // The file on the host still has "old" here, so fetching it again would have replaced the user's
  // text.
  EXPECT_EQ(read(copy), "the user's");
  // The text was never uploaded, so the end of the session has to report the copy and leave it on
  // the disk.
  backend.call("sftp_close_session", {{"sessionId", session}});
  EXPECT_EQ(backend.next_payload("sftp://file-watcher-kept").at("localPath").as_string(), copy.string());
  EXPECT_EQ(read(copy), "the user's");
}

TEST_F(WatchedCopiesPage, DeletesCopiesWithoutUnsavedChanges) {
  write(remote, "old");
  auto info = open(program("echo new > \"$1\""));
  fs::path copy(std::string(info.at("localPath").as_string()));
  // After this, the host has the same content as the copy, so nothing would be lost with it.
  upload(next_save());
  json::object of_session{{"sessionId", session}};
  EXPECT_EQ(backend.call("sftp_list_file_watchers", of_session).as_array().size(), 1);
  backend.call("sftp_close_session", of_session);
  // The folder above the copy's own has to go as well, so nothing of the session stays on the
  // disk.
  EXPECT_FALSE(fs::exists(copy.parent_path().parent_path()));
  EXPECT_EQ(backend.call("sftp_list_file_watchers", of_session).as_array().size(), 0);
  // The list is already empty, so this stops a watcher that no longer exists.
  backend.call("sftp_stop_file_watcher", {{"watchId", info.at("watchId")}});
}

TEST_F(WatchedCopiesPage, LeavesACopyToItsProgramWhenTheSessionEnds) {
  write(remote, "old");
  std::string end = server.home() / "end";
  // The scripts wait for a file that the test creates. They thus outlive the session and the first
  // restart, and go on exactly when the test wants it.
  auto wait = "while [ ! -e " + end + " ]; do sleep 0.01; done; ";
  fs::path untouched(std::string(open(program(wait)).at("localPath").as_string()));
  // Another remote path, and therefore a second copy with its own program.
  remote += ".conf";
  write(remote, "old");
  fs::path saved(std::string(open(program(wait + "echo new > \"$1\"")).at("localPath").as_string()));

  backend.call("sftp_close_session", {{"sessionId", session}});
  backend.restart();
  unlock();
  // A missing copy would read as empty text, so "oldold" shows that both are there and unchanged.
  EXPECT_EQ(read(untouched) + read(saved), "oldold");
  // Releases both programs: one saves "new", the other ends without a change.
  write(end, "");
  while (sessions::is_in_use(saved) || sessions::is_in_use(untouched)) std::this_thread::sleep_for(10ms);
  // This restart must come after both programs have ended. While a program uses its copy, the copy
  // stays even without changes, as the first restart has shown; only now does it matter whether
  // there is something to keep.
  backend.restart();
  unlock();
  EXPECT_EQ(backend.next_payload("sftp://file-watcher-kept").at("localPath").as_string(), saved.string());
  EXPECT_FALSE(fs::exists(untouched));
}

TEST_F(WatchedCopiesPage, ReportsWhatAProgramSavesAfterTheSessionHasEnded) {
  write(remote, "old");
  std::string end = server.home() / "end";
  auto info = open(program("while [ ! -e " + end + " ]; do sleep 0.01; done; echo new > \"$1\""));
  backend.call("sftp_close_session", {{"sessionId", session}});
  // The program saves only now, after the session has been closed, so the copy must still be
  // watched without a session.
  write(end, "");
  auto kept = backend.next_payload("sftp://file-watcher-kept");
  EXPECT_EQ(kept.at("localPath"), info.at("localPath"));
  EXPECT_TRUE(kept.at("hasChanges").as_bool());
}

TEST_F(WatchedCopiesPage, KeepsACopyThatCantBeRead) {
  write(remote, "text");
  fs::path copy(std::string(open(program("")).at("localPath").as_string()));
  fs::remove(copy);
  ASSERT_EQ(::mknod(copy.c_str(), S_IFSOCK | 0600, 0), 0);  // root, too, can't open a socket like a file
  // Content that can't be read can't be compared with the host's, so the copy must not be deleted
  // as unchanged.
  backend.call("sftp_close_session", {{"sessionId", session}});
  EXPECT_TRUE(fs::exists(copy));
}

TEST_F(WatchedCopiesPage, KeepsOnlyUnsavedChangesWhenTheVaultIsLocked) {
  write(remote, "old");
  write(remote + ".conf", "old");
  open(program("echo new > \"$1\""));
  auto saved = next_save();
  // Makes the first copy equal to the host's file, while the second one below is never uploaded.
  // The logout has to tell them apart.
  upload(saved);
  EXPECT_EQ(read(remote), "new\n");
  remote += ".conf";
  open(program("echo unsaved > \"$1\""));
  fs::path unsaved = changed();

  backend.call("km_logout");
  // The first round unlocks the vault in the running backend, the second after a restart, when
  // what is known about the copy can only come from the disk. Both must report the same copy.
  for (bool restarts : {false, true}) {
    if (restarts) backend.restart();
    unlock();
    auto kept = backend.next_payload("sftp://file-watcher-kept");
    EXPECT_EQ(kept.at("localPath").as_string(), unsaved.string());
    EXPECT_EQ(kept.at("remotePath").as_string(), remote);
    // After this, vostel leaves the copy to the user.
    if (restarts) backend.call("sftp_stop_file_watcher", {{"watchId", kept.at("watchId")}});
  }
  // The uploaded copy is gone together with its folder.
  EXPECT_FALSE(fs::exists(fs::path(std::string(saved.at("localPath").as_string())).parent_path()));
  EXPECT_EQ(read(unsaved), "unsaved\n");
  // Nothing but the copy is left in its folder, so vostel leaves no file of its own beside what
  // now belongs to the user.
  EXPECT_EQ(paths_in(unsaved.parent_path()), std::vector{unsaved});
}

TEST_F(WatchedCopiesPage, KeepsFilesThatTheUserSavedBesideACopy) {
  write(remote, "text");
  fs::path copy(std::string(open(program("")).at("localPath").as_string()));
  fs::path exported = copy.parent_path() / "notes.pdf";
  write(exported, "exported");
  // A second extra file, hidden and empty. The test demands nothing about what becomes of it.
  write(copy.parent_path() / ".notes.lock", "");
  backend.call("sftp_close_session", {{"sessionId", session}});
  for (bool restarts : {false, true}) {
    if (restarts) {
      backend.restart();
      unlock();
    }
    // `hasChanges` speaks of the copy alone, which still equals the host's file. It is the
    // exported file that keeps the folder, and the copy is reported again after a restart.
    EXPECT_FALSE(backend.next_payload("sftp://file-watcher-kept").at("hasChanges").as_bool());
    EXPECT_EQ(read(exported), "exported");
  }
}

TEST_F(WatchedCopiesPage, DeletesUnsavedCopiesWithTheirVault) {
  write(remote, "old");
  open(program("echo unsaved > \"$1\""));
  fs::path unsaved = changed();
  backend.call("km_logout");
  json::object vault{{"userId", user_id}};
  // The vault is locked by now, so the list has to be available by user without a session. It
  // names remote paths, not local ones.
  EXPECT_EQ(backend.call("sftp.list_unsaved_copies", vault), json::array{remote});
  // Removing the account deletes even unsaved changes, unlike a logout.
  backend.call("accounts_remove", vault);
  EXPECT_FALSE(fs::exists(unsaved.parent_path()));
}

TEST_F(WatchedCopiesPage, KeepsWhatIsSavedWhileTheFileIsOpenedAgain) {
  write(remote, "old");
  fs::path copy(std::string(open(program("sleep 60")).at("localPath").as_string()));
  write(remote, "newer");
  // The host doesn't respond from here on, so opening the file again stays unfinished while the
  // user saves.
  server.freeze();
  auto opening = backend.begin("sftp_open_with_external",
                               {{"sessionId", session}, {"remotePath", remote}, {"programPath", "true"}});
  // Lets the opening get under way, so that the save falls in the middle of it and not before.
  std::this_thread::sleep_for(200ms);
  write(copy, "the user's");
  server.thaw();
  EXPECT_TRUE(backend.wait(opening));
  // The host has "newer", but the user's text was saved in the meantime and must not be replaced
  // by it.
  EXPECT_EQ(read(copy), "the user's");
}

TEST_F(WatchedCopiesPage, ReportsHowMuchOfALargeFileHasArrived) {
  write(remote, "text");
  // 500 MiB, below the limit of 512 MiB for opening a file. Resizing avoids writing that much, yet
  // the transfer lasts long enough to be watched and stopped.
  fs::resize_file(remote, 500 << 20);
  auto opening = backend.begin("sftp_open_with_external",
                               {{"sessionId", session}, {"remotePath", remote}, {"programPath", "true"}});
  json::value progress;
  // The first reports may still say 0 bytes, so they are passed over.
  do progress = backend.next_payload("sftp://opening-progress");
  while (progress.at("transferredBytes") == 0 && !HasFailure());
  EXPECT_EQ(progress.at("remotePath"), json::string(remote));
  // A stop applies to one path of one session. This one names another file, so more progress is
  // expected after it.
  backend.call("sftp.stop_opening", {{"sessionId", session}, {"remotePath", "another"}});
  backend.next_payload("sftp://opening-progress");
  backend.call("sftp.stop_opening", {{"sessionId", session}, {"remotePath", remote}});
  EXPECT_FALSE(backend.wait(opening));
}

TEST_F(WatchedCopiesPage, OpensNothingOnceTheUserHasCancelled) {
  write(remote, "text");
  fs::path opened = server.home() / "opened";
  json::object wish{
      {"sessionId", session}, {"remotePath", remote}, {"programPath", program("touch " + opened.string())}};
  // In the first round there is no copy yet, so a cancelled opening must leave no entry behind. In
  // the second there is one, but the host has a newer version to fetch, and cancelling must work
  // there too.
  for (bool again : {false, true}) {
    server.freeze();
    auto opening = backend.begin("sftp_open_with_external", wish);
    backend.call("sftp.stop_opening", {{"sessionId", session}, {"remotePath", remote}});
    // Waits while the host is still frozen, so cancelling has to work without any response from
    // it.
    auto done = backend.wait(opening);
    server.thaw();
    ASSERT_FALSE(done);
    EXPECT_EQ(done.error().kind, ErrorKind::cancelled);
    EXPECT_FALSE(fs::exists(opened));
    if (again) break;
    EXPECT_EQ(backend.call("sftp_list_file_watchers", {{"sessionId", session}}), json::array());
    fs::path copy(std::string(open(program("sleep 60")).at("localPath").as_string()));
    auto copies = copy.parent_path().parent_path();
    // One entry means that the cancelled attempt has left no folder of its own.
    EXPECT_EQ(std::distance(fs::directory_iterator(copies), {}), 1);
    // Makes the copy outdated, so that the second round has something to fetch.
    write(remote, "newer");
  }
}

TEST_F(WatchedCopiesPage, OpensTheHostsVersionOnceTheUserHasAnsweredAConflict) {
  for (std::string_view answer : {"rename", "skip"}) {
    write(remote, "old");
    fs::path copy(std::string(open(program("sleep 60")).at("localPath").as_string()));
    write(remote, "someone else's");
    // The user's text is the name of the answer, so the checks below can tell which round a file
    // comes from.
    write(copy, answer);
    upload(next_save(), answer);
    // After either answer, opening the file shows the host's content, and the next check shows
    // that the user's copy wasn't overwritten for it. The two versions therefore have separate
    // local files.
    EXPECT_EQ(read(std::string(open(program("")).at("localPath").as_string())), "someone else's");
    EXPECT_EQ(read(copy), answer);
  }
  // The number goes before the extension: "notes: 1.txt" becomes "notes: 1 (1).txt".
  EXPECT_EQ(read(server.home() / "notes: 1 (1).txt"), "rename");
  backend.call("sftp_close_session", {{"sessionId", session}});
  auto kept = backend.next_payload("sftp://file-watcher-kept");
  // The text of the "skip" round never reached the host, so it is still unsaved when the session
  // ends. The text of the "rename" round did.
  EXPECT_EQ(read(std::string(kept.at("localPath").as_string())), "skip");
}

TEST_F(WatchedCopiesPage, AsksNoMoreOnceTheUserHasKeptBothVersions) {
  write(remote, "old");
  fs::path copy(std::string(open(program("sleep 60")).at("localPath").as_string()));
  write(remote, "someone else's");
  // Skipping leaves the copy different from the host, so the next save asks again. After "rename"
  // the copy belongs to the new file, and the third save must go there without a question.
  for (std::string_view answer : {"skip", "rename", ""}) {
    write(copy, "before " + std::string(answer));
    upload(next_save(), answer);
    becomes(answer == "skip" ? "left" : "same");
  }
  EXPECT_EQ(read(remote), "someone else's");
  // The text of the third round, so that save went to the second file and not to the one that
  // someone else has changed.
  EXPECT_EQ(read(server.home() / "notes: 1 (1).txt"), "before ");
}

/// On a distant host, an upload takes so long that it may already have the next save.
TEST_F(WatchedCopiesPage, UploadsSavesInQuickSuccession) {
  write(remote, "old");
  fs::path copy(std::string(open(program("sleep 60")).at("localPath").as_string()));
  for (std::string text : {"1", "2", "3"}) {
    write(copy, text + " first");
    auto saved = next_save();
    // The second save comes before the upload is requested. The job is asked for because of "1
    // first" but finds "1 second" in the copy, and the state must still become "same" without
    // another upload.
    write(copy, text + " second");
    upload(saved);
    becomes("same");
    EXPECT_EQ(read(remote), text + " second");
  }
}

TEST_F(WatchedCopiesPage, FollowsFilesThatAreRenamed) {
  auto folder = server.home() / "folder", moved = server.home() / "moved";
  fs::create_directory(folder);
  remote = folder / "a";
  write(remote, "old");
  // Not a usual default, so the check at the end shows that the uploads kept the file's
  // permissions.
  fs::permissions(remote, fs::perms(0640));
  fs::path copy(std::string(open(program("sleep 60")).at("localPath").as_string()));
  auto rename = [&](const fs::path& from, const fs::path& to) {
    // Renames through the backend, not on the disk, so that the open copies can be told their new
    // remote path.
    backend.call("sftp_rename", {{"sessionId", session}, {"from", from.string()}, {"to", to.string()}});
  };
  rename(remote, folder / "b");
  write(copy, "one");
  upload(next_save());
  EXPECT_EQ(read(folder / "b"), "one");

  // An upload that waits for the user's answer begins anew.
  write(folder / "b", "someone else's");
  write(copy, "two");
  // Calls the backend directly because upload() would answer the conflict, and here the job has to
  // be waiting when the folder is renamed.
  backend.call(
      "sftp_enqueue_upload",
      {{"sessionId", session}, {"localPath", copy.string()}, {"remotePath", next_save().at("remotePath")}});
  becomes("conflict");
  // Renames the folder, not the file, so a copy's path must also follow when only its beginning
  // changes.
  rename(folder, moved);
  // The save is reported again with the path in "moved". The host's version still differs, so the
  // new job asks again and gets its answer this time.
  upload(next_save(), "overwrite");
  EXPECT_EQ(read(moved / "b"), "two");
  EXPECT_EQ(fs::status(moved / "b").permissions(), fs::perms(0640));
  // No temporary file or second version may stay beside the file.
  EXPECT_EQ(paths_in(moved), std::vector{moved / "b"});
  EXPECT_FALSE(fs::exists(folder));
}

TEST_F(WatchedCopiesPage, UploadsNothingToTheFormerNameOfAFileThatIsJustRenamed) {
  write(remote, "old");
  fs::path copy(std::string(open(program("sleep 60")).at("localPath").as_string()));
  write(copy, "new");
  auto save = next_save();
  auto renamed = remote + " renamed";
  // begin() doesn't wait for the result, so the upload below, which still names the former path,
  // meets a rename that may be under way.
  auto renaming = backend.begin("sftp_rename", {{"sessionId", session}, {"from", remote}, {"to", renamed}});
  upload(save);
  EXPECT_TRUE(backend.wait(renaming));
  EXPECT_EQ(read(renamed), "new");
  // An upload to the former name would have created this file again.
  EXPECT_FALSE(fs::exists(remote));
}

TEST_F(WatchedCopiesPage, CreatesADeletedFileAgainWithItsPermissions) {
  write(remote, "old");
  // Must be set before the file is opened: once it is deleted, the host can no longer tell its
  // permissions.
  fs::permissions(remote, fs::perms(0644));
  fs::path copy(std::string(open(program("sleep 60")).at("localPath").as_string()));
  fs::remove(remote);
  write(copy, "new");
  // No answer is given, so a file that was deleted on the host must not count as a conflict.
  upload(next_save());
  EXPECT_EQ(read(remote), "new");
  EXPECT_EQ(fs::status(remote).permissions(), fs::perms(0644));
}

/// Programs show the folder's name beside the file's.
TEST_F(WatchedCopiesPage, NamesTheHostInThePath) {
  write(remote, "text");
  fs::path copy(std::string(open(program("")).at("localPath").as_string()));
  EXPECT_TRUE(copy.parent_path().filename().native().starts_with("box-"));
}

/// Otherwise, servers would wait for a killed vostel until the program ends.
TEST_F(WatchedCopiesPage, KeepsConnectionsFromPrograms) {
  write(remote, "text");
  // Sends its output to the copy, then prints where each of its open descriptors from 3 upwards
  // leads. An inherited connection would appear as "socket:" and a number.
  open(program("exec > \"$1\"; for f in /proc/$$/fd/*; do [ ${f##*/} -lt 3 ] || readlink $f; done"));
  EXPECT_THAT(read(std::string(next_save().at("localPath").as_string())),
              testing::Not(testing::HasSubstr("socket")));
}

TEST_F(WatchedCopiesPage, FetchesACopyAgainThatTheUserHasDeleted) {
  write(remote, "text");
  fs::path copy(std::string(open(program("sleep 60")).at("localPath").as_string()));
  // Only the copy is gone, its folder remains, so the file can be fetched to the same path again.
  fs::remove(copy);
  open(program(""));
  EXPECT_EQ(read(copy), "text");
  // Without the folder there is no place for the copy, and opening has to report that instead of
  // succeeding.
  fs::remove_all(copy.parent_path());
  EXPECT_THAT(backend.error_of("sftp_open_with_external",
                               {{"sessionId", session}, {"remotePath", remote}, {"programPath", "true"}}),
              testing::HasSubstr("No such file or directory"));
}

TEST_F(WatchedCopiesPage, SavesThroughALink) {
  fs::create_directory(server.home() / "real");
  fs::path file = fs::canonical(server.home()) / "real/file";
  write(file, "old");
  auto link = remote, folder = (server.home() / "folder").string();
  fs::create_symlink("real/file", link);
  fs::create_directory_symlink("real", folder);
  // In the first case the file itself is a link, in the second a folder on the way to it. Both
  // lead to `file`.
  for (auto& [path, text] : {std::pair(link, "one"), std::pair(folder + "/file", "two")}) {
    remote = path;
    open(program(fmt::format("echo {} > \"$1\"", text)));
    auto saved = next_save();
    // The save is reported under the path that was opened, not under the one that the link leads
    // to.
    EXPECT_EQ(saved.at("remotePath").as_string(), path);
    upload(saved);
    EXPECT_EQ(read(file), text + std::string("\n"));
  }
  // The upload must write to the link's target. Replacing the link with a regular file would give
  // the same text when read.
  EXPECT_TRUE(fs::is_symlink(link));
}

TEST_F(WatchedCopiesPage, KeepsOnlyCopiesThatAProgramHasOpened) {
  write(remote, "text");
  json::object of_session{{"sessionId", session}};
  json::object wish{{"sessionId", session}, {"remotePath", remote}, {"programPath", "/no/program"}};
  backend.error_of("sftp_open_with_external", wish);
  EXPECT_EQ(backend.call("sftp_list_file_watchers", of_session), json::array());

  auto first = open(program("sleep 6"));  // one that ends sooner counts as having passed the file on
  // Waits until the first program counts as ended, so the second opening meets a copy that no
  // program uses.
  backend.next_event("sftp://file-watcher-stopped");
  std::string other = program("");
  auto second = open(other);
  EXPECT_EQ(second.at("programPath").as_string(), other);
  EXPECT_EQ(second.at("localPath"), first.at("localPath"));
  auto copies = fs::path(std::string(first.at("localPath").as_string())).parent_path().parent_path();
  // Opening again used the existing folder, and the failed start left none.
  EXPECT_EQ(std::distance(fs::directory_iterator(copies), {}), 1);
}

TEST_F(WatchedCopiesPage, ReportsASaveOnceTheHostCanBeReached) {
  write(remote, "old");
  fs::path copy(std::string(open(program("sleep 60")).at("localPath").as_string()));
  server.drop_connections();
  write(copy, "new");
  becomes("away");
  // Signs in under the same session id, which is how the waiting copy finds its host again.
  backend.call("sftp_open_session", {{"input", {{"hostEntryId", "box"}, {"sessionId", session}}}});
  upload(next_save());
  EXPECT_EQ(read(remote), "new");
}

TEST_F(WatchedCopiesPage, LeavesASaveToTheUserIfTheHostIsAnotherServerNow) {
  write(remote, "old");
  auto copy = open(program("sleep 60")).at("localPath");
  server.drop_connections();
  write(std::string(copy.as_string()), "new");
  becomes("away");
  // The entry keeps its id and port but has another host name. It may be another server now, so
  // the save must not be sent there by itself.
  add_host("box", server.port(), {{"host", "localhost"}});
  backend.call("sftp_open_session", {{"input", {{"hostEntryId", "box"}, {"sessionId", session}}}});
  EXPECT_EQ(backend.next_payload("sftp://file-watcher-kept").at("localPath"), copy);
  EXPECT_EQ(read(remote), "old");
}

TEST_F(WatchedCopiesPage, ReportsASaveOnceASilentHostResponds) {
  write(remote, "old");
  fs::path copy(std::string(open(program("sleep 60")).at("localPath").as_string()));
  server.freeze();
  write(copy, "new");
  // Unlike after drop_connections(), the connection isn't cut here; the host is just silent for 12
  // seconds. The save must still be reported afterwards.
  std::this_thread::sleep_for(12s);
  server.thaw();
  upload(next_save());
}

TEST_F(WatchedCopiesPage, ExplainsWhyAFileCantBeOpened) {
  write(remote, "text");
  auto error_of = [&](const std::string& path, const std::string& program) {
    return backend.error_of("sftp_open_with_external",
                            {{"sessionId", session}, {"remotePath", path}, {"programPath", program}});
  };
  std::string failed = "Failed to open with external program: ";
  // Uses begin() and wait() because this case also checks the kind of the error, not only its
  // text.
  auto start =
      backend.begin("sftp_open_with_external",
                    {{"sessionId", session}, {"remotePath", remote}, {"programPath", "/no/program"}});
  auto not_started = backend.wait(start).error();
  EXPECT_EQ(not_started.text, failed + "IO error: Failed to launch '/no/program': No such file or directory");
  EXPECT_EQ(not_started.kind, ErrorKind::notStarted);
  EXPECT_EQ(error_of(server.home(), "true"), failed + "Invalid input: Not a regular file");
  EXPECT_EQ(error_of(remote + "x", "true"), failed + "IO error: Failed to open remote file: No such file");
  // 512 MiB and one byte, the smallest size that is too large.
  fs::resize_file(remote, (512 << 20) + 1);
  // The path is spelled with "/./" to check that the message repeats it as it was given.
  EXPECT_EQ(error_of(server.home().string() + "/./notes: 1.txt", "true"),
            failed + "Invalid input: " + server.home().string() +
                "/./notes: 1.txt is larger than 512 MiB and cannot be opened this way.");
}

}  // namespace
}  // namespace vostel
