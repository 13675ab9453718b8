// When copies count as completed, and what happens to those that the disk can't store after all.
#include "file_test.h"
#include "sessions/files/text_file.h"

namespace vostel::sessions {
namespace {

using enum JobStatus;
using testing::UnorderedElementsAre;

/// This computer's disk. While it's full, it loses what it hasn't stored yet.
struct Disk final : LocalFiles {
  // Records the names before anything can wait or fail, so that a test sees each attempt. Folders
  // are dropped from the paths: photos/a is recorded as "a". A set per call lets tests compare
  // names in any order, while the length of `flushed` tells how many calls there were. is_flushing
  // is raised before the slow loop, so a test can act while a flush hangs.
  Task<FileResult<void>> flush(std::vector<std::string> paths) override {
    std::set<std::string> names;
    for (auto& path : paths) names.insert(fs::path(path).filename());
    flushed.push_back(names);
    is_flushing = true;
    while (is_slow) co_await rt::sleep_for(1ms);
    if (!is_full) co_return co_await LocalFiles::flush(paths);
    // Emptying the files makes the loss visible: a copy that isn't written again can't pass a
    // comparison of contents.
    for (auto& path : paths) fs::resize_file(path, 0);
    co_return std::unexpected(FileFailure{FileFailure::Kind::no_space, "No space left on device"});
  }
  std::vector<std::set<std::string>> flushed;
  // Atomic, so that a test can change and read them while flush() is running, whichever thread
  // runs it.
  std::atomic<bool> is_full = false, is_slow = false, is_flushing = false;
};

class DiskTest : public TransferTest {
 protected:
  // Queues one download per name, with the same name on both sides and `disk` as the local files.
  // The ids keep the order of the names, so settled() returns the states in that order too.
  std::vector<std::string> fetch(std::initializer_list<const char*> names) {
    std::vector<std::string> ids;
    for (auto name : names)
      ids.push_back(queue.add("s", TransferDirection::download,
                              {.local_path = here(name), .remote_path = there(name), .local = disk}));
    return ids;
  }
  std::vector<JobStatus> settled(const std::vector<std::string>& ids) {
    while (queue.unfinished() > 0) context.run_one();
    std::vector<JobStatus> found;
    for (auto& id : ids) found.push_back(job(id).status);
    return found;
  }
  std::shared_ptr<Disk> disk = std::make_shared<Disk>();
};

TEST_F(DiskTest, WaitsForTheDiskOnceAfterTheLastFile) {
  for (auto name : {"a", "b", "c", "large"}) write_text(there(name), name);
  // The file is one byte longer than small_file; the rest after its name is zero bytes.
  fs::resize_file(there("large"), small_file + 1);
  disk->is_slow = true;
  auto ids = fetch({"a", "large", "b", "c"});
  while (!disk->is_flushing) context.run_one_for(1ms);
  // The flush hangs at this point, and unfinished() is 1 rather than 4 for the copies that wait
  // for it.
  EXPECT_EQ(queue.unfinished(), 1);
  disk->is_slow = false;
  EXPECT_THAT(settled(ids), testing::Each(completed));
  EXPECT_THAT(disk->flushed, ElementsAre(UnorderedElementsAre("a", "b", "c", "large")));

  // Those that have arrived are also flushed if the last one fails.
  fs::remove(here("a"));
  // "a" was removed above, so its second download meets no existing file. "missing" isn't on the
  // host and fails, yet "a" must still be flushed.
  EXPECT_THAT(settled(fetch({"a", "missing"})), ElementsAre(completed, failed));
  EXPECT_THAT(disk->flushed.back(), ElementsAre("a"));
}

TEST_F(DiskTest, HasWhatIsCompletedWhileAnotherCopyIsStillRunning) {
  fs::create_directories(there("photos"));
  for (auto name : {"photos/a", "photos/b", "film"}) write_text(there(name), name);
  // This is 1 TiB, so the copy of the film can't end while the photos are fetched.
  fs::resize_file(there("film"), 1ull << 40);
  auto film = fetch({"film"});
  fs::create_directory(here("photos"));
  auto photos = fetch({"photos/a", "photos/b"});
  for (auto& id : photos) EXPECT_EQ(finished(id).status, completed);
  // One flush with both photos shows that they were stored without waiting for the film.
  EXPECT_THAT(disk->flushed, ElementsAre(UnorderedElementsAre("a", "b")));
  must(queue.cancel(film[0]));
}

TEST_F(DiskTest, HasNothingOnceItIsRemoved) {
  // The folder "stick" doesn't exist. Both a single path and several must be reported as absent.
  for (auto& paths :
       std::vector<std::vector<std::string>>{{here("stick/a")}, {here("stick/a"), here("stick/b")}})
    EXPECT_EQ(with_files(disk->flush(paths)).error().kind, FileFailure::Kind::absent);
}

TEST_F(DiskTest, WritesFilesAgainThatItCouldntStore) {
  for (auto name : {"a", "b"}) write_text(there(name), name);
  disk->is_full = true;
  auto ids = fetch({"a", "b"});
  // Both downloads have written their bytes by the time flush() fails, and must count as failed
  // nevertheless.
  EXPECT_THAT(settled(ids), ElementsAre(failed, failed));
  for (auto& id : ids) EXPECT_EQ(job(id).errorMessage, "IO error: No space left on device");
  disk->is_full = false;
  for (auto& id : ids) must(queue.retry(id));
  EXPECT_THAT(settled(ids), ElementsAre(completed, completed));
  for (auto name : {"a", "b"}) EXPECT_EQ(read_text(here(name)), name);
}

/// With the content alone on its disk, a host that loses power has the old file again, or none.
TEST_F(TransferTest, FlushesAnUploadAndASavedTextAgainOnceTheyHaveTheirNames) {
  auto log = here("log");
  // The shell is there to send the server's log to a file. With exec the server takes over the
  // shell's process, so `server` still holds the id of the SFTP server itself.
  start_server({{"/bin/sh", "-c", "exec /usr/lib/openssh/sftp-server -e -l VERBOSE 2>" + log}});
  sessions["s"] = remote;
  write_text(here("file"), "content");
  auto steps = [&] {
    EXPECT_TRUE(with_files(remote->stat(there())));  // answered after all earlier requests
    std::vector<std::string> steps;
    std::istringstream lines(read_text(log));
    // The space after a step keeps it from matching a longer word, as "close" would in "closedir".
    for (std::string line; std::getline(lines, line);)
      for (auto step : {"fsync", "rename", "close"})
        if (line.find(std::string(step) + " ") != line.npos) steps.push_back(step);
    // The next call shall see new lines only. The server keeps its position in the log, as 2>
    // doesn't append, so its next line follows a run of zero bytes; find() still matches in it.
    fs::resize_file(log, 0);
    return steps;
  };
  // The first pass creates both names, the second replaces them. Both need the same steps.
  for (bool replaces : {false, true}) {
    SCOPED_TRACE(replaces);
    EXPECT_EQ(finished(upload("file", "file", ConflictPolicy::overwrite)).status, completed);
    EXPECT_THAT(steps(), ElementsAre("fsync", "rename", "fsync", "close"));
    EXPECT_TRUE(with_files(write_text_file(remote, there("text"), "text")));
    EXPECT_THAT(steps(), ElementsAre("fsync", "rename", "fsync", "close"));
  }
}

TEST_F(DiskTest, HasASavedTextUnderItsName) {
  // The name recorded must be the final one, not that of a temporary file.
  EXPECT_TRUE(with_files(write_text_file(disk, here("key.pem"), "key")));
  EXPECT_THAT(disk->flushed, ElementsAre(UnorderedElementsAre("key.pem")));
}

/// A host that can't rename files while they are open.
struct LockingHost final : LocalFiles {
  // Counts as open from its construction until close() is called. It refers to the host's counter,
  // so the host must outlive it, and dropping it without close() leaves renames refused.
  struct Locked final : Sink {
    Locked(std::unique_ptr<Sink> file, int& open) : file(std::move(file)), open(open) { ++open; }
    Task<FileResult<void>> write(ByteView bytes) override { return file->write(bytes); }
    Task<FileResult<void>> set_attributes(Attributes changes) override {
      return file->set_attributes(changes);
    }
    Task<FileResult<void>> flush() override { return file->flush(); }
    bool stores_name() const override { return true; }
    Task<FileResult<bool>> holds(crypto::Digest, Progress&) override { co_return true; }
    Task<FileResult<void>> close() override {
      // Counted down before the wrapped file is closed, so a failing close doesn't block later
      // renames.
      --open;
      return file->close();
    }
    std::unique_ptr<Sink> file;
    int& open;
  };
  Task<FileResult<std::unique_ptr<Sink>>> create(std::string path, Attributes attributes,
                                                 std::optional<uint64_t> size) override {
    // If create() fails, CO_TRY returns before a Locked exists, and the count stays as it was.
    co_return std::make_unique<Locked>(CO_TRY(co_await LocalFiles::create(path, attributes, size)), open);
  }
  Task<FileResult<void>> rename(std::string from, std::string to) override {
    if (open > 0) co_return std::unexpected(FileFailure{FileFailure::Kind::unexplained, "Failure"});
    co_return co_await LocalFiles::rename(from, to);
  }
  int open = 0;
};

TEST_F(FileTest, SavesATextOnAHostThatRenamesNoOpenFiles) {
  // A rename while the new file is still open gets a bare "Failure" here, and the text must be
  // saved all the same.
  EXPECT_TRUE(with_files(write_text_file(std::make_shared<LockingHost>(), there("text"), "text")));
  EXPECT_EQ(read_text(there("text")), "text");
}

}  // namespace
}  // namespace vostel::sessions
