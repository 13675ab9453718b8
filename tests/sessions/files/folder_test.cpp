// Transfers of whole folders, and deleting them.
#include <unistd.h>

#include <csignal>

#include "file_test.h"
#include "sessions/files/changes.h"
#include "sessions/files/prepare_folder.h"

namespace vostel::sessions {
namespace {

using enum JobStatus;
using testing::Pair;

/// Returns every file and folder below a folder, with the files' content.
std::map<std::string, std::string> tree(const fs::path& root) {
  // Keys are paths relative to the root, so trees in different places can be compared. A link to a
  // file counts as a file with its target's content; whatever else isn't a regular file is "/",
  // and links to folders aren't entered.
  std::map<std::string, std::string> found;
  for (auto& entry : fs::recursive_directory_iterator(root))
    found[entry.path().lexically_relative(root)] = entry.is_regular_file() ? read_text(entry.path()) : "/";
  return found;
}

// Copies whole folders in the two steps that the program has: prepare_folder() looks at the source
// and returns a FolderTransfer, and the queue then takes its batch and files. copy() does both and
// waits; tests that must interfere in between call prepare_folder() and add() themselves.
class FolderTest : public TransferTest {
 protected:
  /// Queues a folder, waits for its files and returns the errors.
  std::vector<std::string> copy(Task<SftpResult<FolderTransfer>> preparation) {
    // If the preparation fails, its error is the whole result: nothing is queued, and `last` keeps
    // the previous batch.
    auto folder = with_files(std::move(preparation));
    if (!folder) return {folder.error().text()};
    // Kept before the folder is moved away, for the filter below and for tests that retry the
    // batch or check its totals.
    last = folder->batch;
    add(std::move(*folder));
    settle();
    std::vector<std::string> errors;
    // The session also lists jobs of earlier copies, whose errors don't belong to this result.
    for (auto& job : queue.jobs("s"))
      if (job.parentBatchId == last.batchId && job.errorMessage) errors.push_back(*job.errorMessage);
    return errors;
  }
  std::vector<std::string> upload_folder(std::string from, std::string to) {
    return copy(prepare_folder(remote, {"s", TransferDirection::upload, here(from), there(to)}));
  }
  std::vector<std::string> download_folder(std::string from, std::string to) {
    return copy(prepare_folder(remote, {"s", TransferDirection::download, here(to), there(from)}));
  }

  // Returns once the queue has taken all files, not once they are copied. The coroutine gets the
  // queue and the folder as parameters, as these live in its frame while captures would live in
  // the lambda.
  void add(FolderTransfer folder) {
    run([](TransferQueue& queue, FolderTransfer folder) -> Task<bool> {
      co_await queue.add(std::move(folder.batch), std::move(folder.files));
      co_return true;
    }(queue, std::move(folder)));
  }

  /// Waits until no job is queued or running.
  void settle() {
    // Jobs that are paused or in conflict don't count as moving, so this returns with them still
    // open. Tests then answer the conflicts and settle again.
    auto moves = [](auto& job) { return job.status == queued || job.status == running; };
    while (std::ranges::any_of(queue.jobs("s"), moves)) context.run_one();
  }

  TransferBatch last;
};

TEST_F(FolderTest, PausesCancelsAndRetriesAllItsFiles) {
  fs::create_directory(here("many"));
  // With this many files, some are still waiting when the batch is paused right after it was
  // added.
  for (int i = 0; i < 40; ++i) write_text(here("many/" + std::to_string(i)), "content");
  auto folder =
      with_files(prepare_folder(remote, {"s", TransferDirection::upload, here("many"), there("many")}))
          .value();
  std::string id = folder.batch.batchId;
  add(std::move(folder));
  auto count = [&](JobStatus status) {
    return std::ranges::count(queue.jobs("s"), status, &TransferJob::status);
  };

  must(queue.pause(id));
  // `context` doesn't run between pause() and this line, so the pause must take effect at once: no
  // job may still be queued or running.
  EXPECT_EQ(count(paused) + count(completed), 40);
  EXPECT_GT(count(paused), 0);
  must(queue.cancel(id));
  EXPECT_EQ(count(paused), 0);
  // Retry, pause and resume follow each other without running `context`, so they meet jobs that
  // have hardly started. In the end all 40 files must have arrived, whether before the first pause
  // or after the retry.
  must(queue.retry(id));
  must(queue.pause(id));
  must(queue.resume(id));
  settle();
  EXPECT_EQ(count(completed), 40);
  EXPECT_EQ(tree(here("many")), tree(there("many")));
}

TEST_F(FolderTest, AppliesTheLastActionToFilesThatAreStillBeingAdded) {
  write_text(here("file"), "content");
  constexpr size_t count = 2500;
  auto begin = [&](const std::string& id) {
    FolderTransfer folder{{.batchId = id, .sessionId = "s", .direction = TransferDirection::upload}, {}};
    // All entries share one local file and differ in the remote name, from "cancelled0" to
    // "cancelled2499" in the first case.
    for (size_t i = 0; i < count; ++i)
      folder.files.push_back({.local_path = here("file"), .remote_path = there(id + std::to_string(i))});
    // Spawned instead of run to its end, because the test must act while the queue is still
    // adding. The check below makes sure that begin() returns in that state.
    rt::spawn(context.get_executor(), queue.add(std::move(folder.batch), std::move(folder.files)));
    while (queue.jobs("s").empty()) context.run_one();
    EXPECT_LT(queue.jobs("s").size(), count);
  };
  auto all_are_added = [&] {
    while (queue.jobs("s").size() < count) context.run_one();
    settle();
    return queue.jobs("s");
  };

  begin("cancelled");
  must(queue.cancel("cancelled"));
  // The last job was added after the cancellation and must have got it nevertheless. No file may
  // reach the host, not even one of those added before.
  EXPECT_EQ(all_are_added().back().status, cancelled);
  EXPECT_THAT(names_in(there()), IsEmpty());
  // Both loops above look at the number of jobs in the session, so it must be empty again before
  // the next batch begins.
  queue.clear_finished("s");

  begin("paused");
  // Any job of the batch can stand for it. The job added last must end up with both this policy
  // and the pause that follows.
  must(queue.resolve_batch(queue.jobs("s").at(0).jobId, ConflictPolicy::skip));
  must(queue.pause("paused"));
  auto last = all_are_added().back();
  EXPECT_EQ(last.status, paused);
  EXPECT_EQ(last.conflictPolicy, ConflictPolicy::skip);
}

TEST_F(FolderTest, StaysCancelledWhenTheConnectionReturns) {
  fs::create_directory(here("folder"));
  write_text(here("folder/file"), "content");
  auto folder = must(
      with_files(prepare_folder(remote, {"s", TransferDirection::upload, here("folder"), there("folder")})));
  auto id = folder.batch.batchId;
  // The server dies after the preparation has created the folder on the host, but before the file
  // is queued. So the job must fail, and the folder can still be listed at the end.
  kill(server, SIGKILL);
  lost.insert("s");
  add(std::move(folder));
  settle();
  EXPECT_EQ(queue.jobs("s").at(0).status, failed);
  // The job has already failed when its batch is cancelled, and its state stays failed. What the
  // cancellation must change is that reconnected() doesn't start it again.
  must(queue.cancel(id));
  start_server(openssh);
  sessions["s"] = remote;
  // is_connected must be true again before the queue hears of the reconnection, or the job could
  // stay failed for want of a connection.
  lost.clear();
  queue.reconnected("s", true);
  settle();
  EXPECT_EQ(queue.jobs("s").at(0).status, failed);
  EXPECT_THAT(names_in(there("folder")), IsEmpty());
}

TEST_F(FolderTest, KeepsUnusualNamesAndDeepFolders) {
  std::string deep = "deep";
  // Gives "deep/0/1" and so on to 58, which is 60 folders inside each other.
  for (int level = 0; level < 59; ++level) deep += "/" + std::to_string(level);
  fs::create_directories(here("all/" + deep));
  fs::create_directories(here("all/empty"));
  for (std::string name : {"-rf", " blank ", "quote'\"", "line\nbreak", "tab\t", "back\\slash", "a:b",
                           "%s*?[", "$HOME`id`", "\xff\xfe", "caf\xc3\xa9", "\xf0\x9f\x98\x80",
                           "\xf4\x8f\xbe\x80", "...", ".hidden", "~", "#", "\x01\x7f"}) {
    write_text(here("all/" + name), "content of " + name);
    fs::create_directory(here("all/folder of " + name));
    write_text(here("all/folder of " + name + "/" + name), name);
  }
  // 255 bytes is the longest name that common Linux file systems take, so a temporary name made by
  // adding to it wouldn't fit.
  write_text(here("all/" + std::string(255, 'x')), "long");
  write_text(here("all/" + deep + "/file"), "deep");

  EXPECT_THAT(upload_folder("all", "all"), IsEmpty());
  EXPECT_EQ(tree(there("all")), tree(here("all")));
  // 18 unusual names, each once in "all" and once in a folder of its own, make 36 files; the long
  // name and the deep file make 38.
  EXPECT_EQ(last.totalFiles, 38);
  // These are 60 deep folders, 18 with unusual names, "empty" and "all" itself.
  EXPECT_EQ(last.totalDirectories, 80);
  EXPECT_THAT(download_folder("all", "back"), IsEmpty());
  EXPECT_EQ(tree(here("back")), tree(here("all")));

  // Upload again over the existing files.
  write_text(here("all/-rf"), "changed");
  EXPECT_THAT(upload_folder("all", "all"), IsEmpty());
  // Files that exist on the host end in a conflict, which settle() doesn't wait for. They are
  // answered here, and the second settle() waits for the copies.
  for (auto& job : queue.jobs("s"))
    if (job.status == conflict) must(queue.resolve_batch(job.jobId, ConflictPolicy::overwrite));
  settle();
  EXPECT_EQ(tree(there("all")), tree(here("all")));
}

/// A host that takes long to look at one of the files.
struct SlowHost final : LocalFiles {
  // Holds up only paths that end in "slow", so the other file reaches its conflict first. The loop
  // sleeps in between instead of blocking its thread.
  Task<FileResult<Attributes>> lstat(std::string path) override {
    while (path.ends_with("slow") && !responds) co_await rt::sleep_for(1ms);
    co_return co_await LocalFiles::lstat(path);
  }
  std::atomic<bool> responds = false;
};

TEST_F(FolderTest, AsksOnlyOnceAboutAllFilesThatExist) {
  auto host = std::make_shared<SlowHost>();
  // LocalFiles can play the host here, because the folder behind there() is on this computer as
  // well.
  sessions["s"] = host;
  FolderTransfer folder{{.batchId = "b", .sessionId = "s", .direction = TransferDirection::upload}, {}};
  for (auto* name : {"quick", "slow"}) {
    write_text(here(name), "new");
    write_text(there(name), "old");
    folder.files.push_back({.local_path = here(name), .remote_path = there(name)});
  }
  add(std::move(folder));
  auto quick = queue.jobs("s").at(0).jobId;
  wait_for(quick, {conflict});
  // Answered while the host still hasn't said whether "slow" exists. The answer must hold for that
  // file too: if it got a conflict of its own, settle() would return with "old" still in it.
  must(queue.resolve_batch(quick, ConflictPolicy::overwrite));
  host->responds = true;
  settle();
  for (auto* name : {"quick", "slow"}) EXPECT_EQ(read_text(there(name)), "new");
}

TEST_F(FolderTest, KeepsFilesApartWhoseNamesDifferOnlyInCase) {
  fs::create_directory(here("photos"));
  for (auto name : {"1.JPG", "1.jpg", "1 (1).jpg"}) write_text(here("photos/") + name, name);
  // prepare_folder() gets `remote` while the queue takes its files from `sessions`, so both must
  // be the same disk.
  remote = std::make_shared<CaselessDisk>(there());
  sessions["s"] = remote;
  for (bool replaces : {false, true}) {
    // The second pass uploads onto the files of the first, and must arrive at the same names
    // rather than count on to new ones.
    if (replaces) fs::create_directory(there("photos/.case.vostel"));  // left by a lost connection
    EXPECT_THAT(upload_folder("photos", "photos"), IsEmpty());
    for (auto& job : queue.jobs("s"))
      if (job.status == conflict) must(queue.resolve_batch(job.jobId, ConflictPolicy::overwrite));
    settle();
    // On this disk 1.JPG is stored as 1.jpg, so the file 1.jpg needs another name. "1 (1).jpg"
    // belongs to a file of the source, which leaves "1 (2).jpg".
    EXPECT_THAT(tree(there("photos")), ElementsAre(Pair("1 (1).jpg", "1 (1).jpg"), Pair("1 (2).jpg", "1.jpg"),
                                                   Pair("1.jpg", "1.JPG")))
        << replaces;
  }
}

TEST_F(FolderTest, GivesOnlyNewFoldersThePermissionsOfTheirSource) {
  // umask() can't be read without setting it, so the old value is put back at once.
  uint32_t mask = umask(0);
  umask(mask);
  // `mode` is what the source folder has and `expected` what a new target gets. With a mask of
  // 022, 0777 becomes 0755. A source with 0555 also gives 0755: its owner gets write permission,
  // without which no file could be put into the new folder.
  struct Folder {
    std::string name;
    uint32_t mode, expected;
  } folders[] = {{"", 0700, 0700}, {"/open", 0777, 0777 & ~mask}, {"/read-only", 0555, 0755 & ~mask}};
  auto mode_of = [](const std::string& path) { return uint32_t(fs::status(path).permissions()); };
  for (bool uploads : {true, false}) {
    std::string source = uploads ? here("up") : there("down"), target = uploads ? there("up") : here("down");
    auto copy = [&] { return uploads ? upload_folder("up", "up") : download_folder("down", "down"); };
    for (auto& [name, mode, expected] : folders) {
      fs::create_directory(source + name);
      write_text(source + name + "/file", "content");
    }
    // Set after the files are written, as a read-only folder wouldn't take them from a user other
    // than root.
    for (auto& [name, mode, expected] : folders) fs::permissions(source + name, fs::perms(mode));
    EXPECT_THAT(copy(), IsEmpty());
    EXPECT_EQ(tree(target), tree(source));
    for (auto& [name, mode, expected] : folders) EXPECT_EQ(mode_of(target + name), expected) << name;

    // No source folder has this mode. If it's still there after the second copy, the permissions
    // of an existing folder were left alone.
    fs::permissions(target + "/open", fs::perms(0711));
    EXPECT_THAT(copy(), IsEmpty());
    EXPECT_EQ(mode_of(target + "/open"), 0711);
    // Without this, a user other than root couldn't delete the file inside.
    fs::permissions(source + "/read-only", fs::perms(0755));
  }
}

TEST_F(FolderTest, CreatesTheFoldersAboveOnThisComputer) {
  fs::create_directory(there("folder"));
  write_text(there("folder/file"), "content");
  EXPECT_THAT(download_folder("folder", "a/b/folder"), IsEmpty());
  EXPECT_EQ(read_text(here("a/b/folder/file")), "content");
}

TEST_F(FolderTest, NeverWritesThroughLinksOrUploadsThem) {
  write_text(there("outside"), "secret");
  fs::create_directories(there("folder/sub"));
  write_text(there("folder/file"), "content");
  fs::create_symlink("../outside", there("folder/link to file"));
  fs::create_directory_symlink("..", there("folder/sub/circle"));
  fs::create_symlink("nowhere", there("folder/broken"));
  // Opening a pipe for reading waits for a writer, so a download that tried would hang. It must be
  // reported instead.
  mkfifo(there("folder/pipe").c_str(), 0600);
  EXPECT_THAT(download_folder("folder", "folder"), ElementsAre("Not a regular file"));
  // The link to a file arrives as a file with the target's content. The broken link and the one
  // that leads in a circle are left out without an error.
  std::map<std::string, std::string> expected{{"file", "content"}, {"link to file", "secret"}, {"sub", "/"}};
  EXPECT_EQ(tree(here("folder")), expected);

  fs::create_directory(here("target"));
  // The target already has a link where "file" should go. Following it would overwrite "outside",
  // so the whole download is refused.
  fs::create_symlink(there("outside"), here("target/file"));
  EXPECT_THAT(
      download_folder("folder", "target"),
      ElementsAre("Invalid input: Refusing to download through a symbolic link: " + here("target/file")));

  fs::create_directory(here("linked"));
  fs::create_directory_symlink(here("folder"), here("linked/sub"));
  EXPECT_THAT(
      upload_folder("linked", "linked"),
      ElementsAre("Invalid input: Folder upload does not support symbolic links: " + here("linked/sub")));
  // The link is found before anything is created on the host.
  EXPECT_FALSE(fs::exists(there("linked")));
  EXPECT_THAT(
      download_folder("folder", "linked"),
      ElementsAre("Invalid input: Refusing to download through a symbolic link: " + here("linked/sub")));
}

TEST_F(FolderTest, UploadsTheRestOfAFolderWithLinks) {
  fs::create_directories(here("trip/day 1"));
  write_text(here("trip/day 1/photo"), "content");
  write_text(here("secret"), "secret");
  fs::create_symlink(here("secret"), here("trip/day 1/link"));
  fs::create_directory_symlink("day 1", here("trip/first"));
  auto refuses = [&](std::string link) {
    return "Invalid input: Folder upload does not support symbolic links: " + here("trip/" + link);
  };
  std::vector<std::string> refused{refuses("day 1/link"), refuses("first")};
  FolderToCopy trip{"s", TransferDirection::upload, here("trip"), there("trip")};
  // Without this, one link makes the whole upload fail, as in
  // NeverWritesThroughLinksOrUploadsThem. With it, each link becomes a failed job of its own and
  // the rest is copied.
  trip.parts_may_fail = true;
  EXPECT_EQ(copy(prepare_folder(remote, trip)), refused);
  // Links are the only failures here, so a job has an error exactly if it's of this kind.
  for (auto& job : queue.jobs("s"))
    EXPECT_EQ(job.errorKind == ErrorKind::linkNotCopied, job.errorMessage.has_value());
  std::map<std::string, std::string> expected{{"day 1", "/"}, {"day 1/photo", "content"}};
  EXPECT_EQ(tree(there("trip")), expected);

  // Retrying the batch must not copy the links either, however often it's done.
  for (int time = 0; time < 2; ++time) {
    must(queue.retry(last.batchId));
    settle();
    EXPECT_EQ(tree(there("trip")), expected);
  }
}

TEST_F(FolderTest, DownloadsTheRestOfAFolderWithLinksToFolders) {
  fs::create_directories(there("www/releases"));
  write_text(there("www/releases/app"), "content");
  fs::create_symlink("releases/app", there("www/app"));
  fs::create_directory_symlink("releases", there("www/current"));
  fs::create_symlink("nowhere", there("www/broken"));
  FolderToCopy www{"s", TransferDirection::download, here("www"), there("www")};
  // Unless parts may fail, links that aren't followed are left out silently. The same folder is
  // then copied again, where they must be reported.
  EXPECT_THAT(copy(prepare_folder(remote, www)), IsEmpty());
  // Removed so that the second download finds no existing files, which would end in conflicts.
  fs::remove_all(here("www"));

  www.parts_may_fail = true;
  auto left_out = [&](std::string link) {
    return "Invalid input: Folder download only follows links to files: " + there("www/" + link);
  };
  // A slash at the end of the local path must make no difference.
  www.local_path += '/';
  EXPECT_THAT(copy(prepare_folder(remote, www)),
              testing::UnorderedElementsAre(left_out("current"), left_out("broken")));
  for (auto& job : queue.jobs("s"))
    EXPECT_EQ(job.errorKind == ErrorKind::linkNotCopied, job.errorMessage.has_value());
  // "app" is a link to a file and arrives with its content. "current" leads to a folder and is
  // missing, so "releases" isn't copied twice.
  std::map<std::string, std::string> expected{
      {"app", "content"}, {"releases", "/"}, {"releases/app", "content"}};
  EXPECT_EQ(tree(here("www")), expected);
}

TEST_F(FolderTest, DownloadsTheRestOfAFolderOntoOneWithLinks) {
  fs::create_directories(there("www/current/images"));
  for (auto* file : {"www/config", "www/current/app", "www/current/images/logo", "www/readme"})
    write_text(there(file), "new");
  write_text(here("shared"), "old");
  fs::create_directory(here("release"));
  fs::create_directory(here("www"));
  fs::create_symlink(here("shared"), here("www/config"));
  fs::create_directory_symlink(here("release"), here("www/current"));
  FolderToCopy www{"s", TransferDirection::download, here("www"), there("www"), true};
  // The host's "current" has a file and a subfolder, but the link in its place gives a single
  // error for all of it.
  EXPECT_THAT(
      copy(prepare_folder(remote, www)),
      ElementsAre("Invalid input: Refusing to download through a symbolic link: " + here("www/current")));
  auto found = queue.jobs("s");
  auto config = std::ranges::find(found, here("www/config"), [](auto& job) { return job.localPath.bytes; });
  // A link in the place of a file first looks like a file that exists. Choosing to overwrite it
  // must still not write through it, which the error below shows.
  ASSERT_EQ(config->status, conflict);
  must(queue.resolve(config->jobId, ConflictPolicy::overwrite));
  settle();
  EXPECT_EQ(job(config->jobId).errorMessage,
            "Invalid input: Refusing to download through a symbolic link: " + here("www/config"));
  EXPECT_EQ(read_text(here("shared")), "old");
  EXPECT_THAT(names_in(here("release")), IsEmpty());
  EXPECT_EQ(read_text(here("www/readme")), "new");
}

TEST_F(FolderTest, FailsWhenATargetFolderIsReplacedByALink) {
  fs::create_directories(there("folder/sub"));
  write_text(there("folder/sub/file"), "content");
  auto folder = must(with_files(
      prepare_folder(remote, {"s", TransferDirection::download, here("folder"), there("folder")})));
  // The preparation has already created this empty folder. Replacing it before the files are
  // queued shows that the queue looks for links again when it writes, and doesn't rely on the
  // earlier check.
  fs::remove(here("folder/sub"));
  fs::create_directory(here("elsewhere"));
  fs::create_directory_symlink(here("elsewhere"), here("folder/sub"));
  add(std::move(folder));
  settle();
  EXPECT_EQ(queue.jobs("s").at(0).errorMessage,
            "IO error: Refusing to download through a symbolic link: " + here("folder/sub"));
  EXPECT_THAT(names_in(here("elsewhere")), IsEmpty());
}

/// A host on which the user can't read everything.
class StrangersHost : public FolderTest {
 protected:
  // Permissions don't hold root back, so a test run as root needs a server with another user.
  // Otherwise the server runs as the test's own user, who is also stopped by missing permissions
  // on their own files.
  StrangersHost() {
    if (geteuid() == 0) start_server({{"setpriv", "--reuid=65534", "--clear-groups", openssh.command[0]}});
    // The base class has stored the connection to the first server here, which may just have been
    // replaced.
    sessions["s"] = remote;
    // The server's user may be a stranger to this folder and must be able to enter and list it.
    fs::permissions(remote_folder.path(), fs::perms(0755));
  }
};

TEST_F(StrangersHost, FollowsNoLinkThatHasReplacedAFolderWhenRetried) {
  fs::create_directories(there("folder/locked"));
  fs::permissions(there("folder/locked"), fs::perms::none);
  fs::create_directory(there("elsewhere"));
  write_text(there("elsewhere/file"), "not chosen");
  // The unreadable folder becomes a failed job, which the retry below starts from. Its error isn't
  // of interest here.
  copy(prepare_folder(remote, {"s", TransferDirection::download, here("folder"), there("folder"), true}));
  fs::remove(there("folder/locked"));
  // By the time of the retry, the path leads to a folder that wasn't part of the download, and
  // that can be read. The job must fail rather than fetch its file.
  fs::create_directory_symlink("../elsewhere", there("folder/locked"));
  must(queue.retry(last.batchId));
  settle();
  EXPECT_EQ(queue.jobs("s").at(0).status, failed);
  EXPECT_FALSE(fs::exists(here("folder/locked/file")));
}

TEST_F(StrangersHost, DownloadsUnreadablePartsWhenRetried) {
  fs::create_directories(there("folder/locked/deep"));
  write_text(there("folder/file"), "content");
  write_text(there("folder/locked/deep/file"), "hidden");
  write_text(there("folder/secret"), "hidden");
  for (auto name : {"folder/locked", "folder/secret"}) fs::permissions(there(name), fs::perms::none);
  EXPECT_THAT(download_folder("folder", "folder"),
              ElementsAre("IO error: Failed to read directory: Permission denied"));
  // Without parts_may_fail, the unreadable folder is found before anything is created on this
  // computer.
  EXPECT_FALSE(fs::exists(here("folder")));

  FolderToCopy all{"s", TransferDirection::download, here("folder"), there("folder"), true};
  EXPECT_THAT(copy(prepare_folder(remote, all)),
              ElementsAre("IO error: Failed to read directory: Permission denied",
                          "IO error: Failed to open remote file: Permission denied"));
  EXPECT_EQ(std::ranges::count(queue.jobs("s"), ErrorKind::noPermission, &TransferJob::errorKind), 2);
  // "locked" can't be looked into and counts as one, next to "file" and "secret".
  EXPECT_EQ(last.totalFiles, 3);
  EXPECT_EQ(tree(here("folder")), (std::map<std::string, std::string>{{"file", "content"}}));

  for (auto name : {"folder/locked", "folder/secret"}) fs::permissions(there(name), fs::perms(0755));
  must(queue.retry(last.batchId));
  settle();
  EXPECT_EQ(tree(here("folder")), tree(there("folder")));
  // The retry lists "locked" and adds the file inside it. Its own job completes too, which makes
  // four with "file", "secret" and the deep file.
  EXPECT_EQ(std::ranges::count(queue.jobs("s"), completed, &TransferJob::status), 4);
}

TEST_F(StrangersHost, GetsTheRestOfAFolderWhenAPartCantBeCreated) {
  fs::create_directories(here("folder/locked/new/deep"));
  for (auto name : {"folder/file", "folder/locked/new/deep/file"}) write_text(here(name), "content");
  fs::create_directories(there("folder/locked"));
  // The folders belong to the test's user. The server may run as another one, who must be able to
  // write here but not in "locked".
  fs::permissions(there("folder"), fs::perms::all);
  fs::permissions(there("folder/locked"), fs::perms(0555));
  FolderToCopy all{"s", TransferDirection::upload, here("folder"), there("folder"), true};
  // "new" can't be created, and gives one error for itself and all that is below it.
  EXPECT_THAT(copy(prepare_folder(remote, all)),
              ElementsAre("IO error: Failed to create remote directory: Permission denied"));
  EXPECT_EQ(queue.jobs("s").at(0).errorKind, ErrorKind::noPermission);
  EXPECT_EQ(tree(there("folder")),
            (std::map<std::string, std::string>{{"file", "content"}, {"locked", "/"}}));

  fs::permissions(there("folder/locked"), fs::perms::all);
  // The retry has to create "new" and "deep" before it can upload the file in them.
  must(queue.retry(last.batchId));
  settle();
  EXPECT_EQ(tree(there("folder")), tree(here("folder")));
}

/// This computer's files, with one folder that can't be read.
struct WithLockedFolder : LocalFiles {
  // Compared with the path as it is given. An override is used because missing permissions
  // wouldn't stop a test that runs as root.
  std::string locked;
  Task<FileResult<std::vector<Entry>>> list(std::string folder) override {
    if (folder == locked)
      co_return std::unexpected(FileFailure{FileFailure::Kind::refused, "Permission denied"});
    co_return co_await LocalFiles::list(folder);
  }
};

TEST_F(FolderTest, UploadsUnreadablePartsWhenRetried) {
  fs::create_directories(here("folder/locked"));
  write_text(here("folder/file"), "content");
  write_text(here("folder/locked/file"), "hidden");
  auto files = std::make_shared<WithLockedFolder>();
  files->locked = here("folder/locked");
  EXPECT_THAT(copy(prepare_folder(
                  remote, {"s", TransferDirection::upload, here("folder"), there("folder"), true, files})),
              ElementsAre("IO error: Failed to read '" + files->locked + "': Permission denied"));
  EXPECT_EQ(tree(there("folder")), (std::map<std::string, std::string>{{"file", "content"}}));

  // No folder of the test matches any longer, so the retry can list the one that failed.
  files->locked.clear();
  must(queue.retry(last.batchId));
  settle();
  EXPECT_EQ(tree(there("folder")), tree(here("folder")));
}

TEST_F(FolderTest, FailsForFilesAndInvalidDestinations) {
  write_text(here("file"), "");
  write_text(there("file"), "");
  fs::create_directory(here("folder"));
  fs::create_directory(there("folder"));
  // Each of these is refused by the preparation, so copy() returns its one error and the queue
  // gets nothing.
  EXPECT_THAT(upload_folder("file", "new"),
              ElementsAre("Invalid input: Folder upload requires a directory: " + here("file")));
  EXPECT_THAT(upload_folder("folder", "file"),
              ElementsAre("Invalid input: Cannot upload folder because '" + there("file") +
                          "' is a file on the remote host."));
  EXPECT_THAT(download_folder("file", "new"),
              ElementsAre("Invalid input: Folder download requires a directory: " + there("file")));
  EXPECT_THAT(
      download_folder("folder", "../x"),
      ElementsAre("Invalid input: Rejected download destination containing parent-directory traversal: " +
                  here("../x")));
}

TEST_F(FileTest, ChangesTheCaseOfANameOnADiskThatIgnoresIt) {
  auto rename = [&](std::shared_ptr<Files> files, std::string_view from, std::string_view to) {
    return with_files(rename_entry(files, there(from), there(to))).has_value();
  };
  auto disk = std::make_shared<CaseKeepingDisk>();
  write_text(there("img.jpg"), "photo");
  write_text(there("other"), "");
  // This disk refuses a direct rename, as it finds img.jpg itself in the way. The change of case
  // must succeed nevertheless.
  EXPECT_TRUE(rename(disk, "img.jpg", "IMG.JPG"));
  // Here the similar name belongs to a different file, which must not be replaced.
  EXPECT_FALSE(rename(disk, "other", "img.jpg"));
  EXPECT_FALSE(rename(disk, "other", "other"));
  EXPECT_THAT(names_in(there()), ElementsAre("IMG.JPG", "other"));

  // Two hard links look like one file under two spellings, just as on a disk that ignores case. A
  // plain POSIX rename between them does nothing and reports success, so the refusal has to come
  // from looking closer.
  fs::create_hard_link(there("other"), there("OTHER"));  // on another disk, these are two
  for (auto& files : {remote, std::shared_ptr<Files>(std::make_shared<LocalFiles>())})
    EXPECT_FALSE(rename(files, "other", "OTHER"));
  EXPECT_THAT(names_in(there()), ElementsAre("IMG.JPG", "OTHER", "other"));
}

/// Like ProFTPD, describes a link by its target. The user may not delete links.
struct DescribesTargets final : LocalFiles {
  // Makes a link to a folder look like a folder, so that deleting it could go on to delete the
  // files behind it.
  Task<FileResult<Attributes>> lstat(std::string path) override { return stat(std::move(path)); }
  Task<FileResult<void>> remove(std::string path) override {
    if (!fs::is_symlink(path)) co_return co_await LocalFiles::remove(std::move(path));
    co_return std::unexpected(FileFailure{FileFailure::Kind::refused, "Permission denied"});
  }
};

TEST_F(FolderTest, IsntDeletedThroughALink) {
  fs::create_directory(there("folder"));
  write_text(there("folder/file"), "content");
  fs::create_directory_symlink("folder", there("link"));
  auto files = std::make_shared<DescribesTargets>();
  // The link must be tried as a file first. When that is refused, the deletion has to end there
  // instead of emptying the folder that the link leads to.
  EXPECT_EQ(with_files(delete_entry(files, there("link"))).error().message,
            "Failed to remove file: Permission denied");
  EXPECT_EQ(read_text(there("folder/file")), "content");
  // A real folder is still deleted with its content on such a host.
  EXPECT_TRUE(with_files(delete_entry(files, there("folder"))));
  EXPECT_FALSE(fs::exists(there("folder")));
}

}  // namespace
}  // namespace vostel::sessions
