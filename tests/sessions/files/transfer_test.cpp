// Transfers of single files.
#include <sys/stat.h>

#include <random>

#include "file_test.h"
#include "sessions/files/put_file.h"
#include "sessions/files/read_back.h"
#include "sessions/files/text_file.h"
#include "sessions/files/transfer_leftovers.h"

namespace vostel::sessions {
namespace {

using enum JobStatus;

// Copies single files both ways between two folders, here() for this computer and there() for the
// host, and checks their content, permissions and leftovers. Most tests queue a job with upload()
// or download() and let finished() run the context until the job rests; a few call put_file,
// run_transfer or make_room directly. Failures come from substitutes for Files, given to a session
// or to a queued file, that break one step and pass the others on. text_of() gives the same bytes
// for the same size, so pieces that are lost or swapped show up in a comparison.
std::string text_of(size_t size) {
  std::string text(size, ' ');
  std::minstd_rand random(unsigned(size) + 1);
  for (char& c : text) c = char(random() >> 8);
  return text;
}

uint32_t mode_of(const fs::path& path) { return uint32_t(fs::status(path).permissions()); }

class AnyServer : public TransferTest, public testing::WithParamInterface<ServerKind> {
 protected:
  // Each test of this suite runs once for every kind of server listed below.
  AnyServer() : TransferTest(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(, AnyServer, testing::Values(openssh, without_posix_rename, greenend));

TEST_P(AnyServer, TransfersFilesOfAllSizesBothWays) {
  // The sizes cover an empty file, a single byte, exact powers of two, at which pieces may end,
  // and a file of many pieces.
  for (size_t size : {0, 1, 32'768, 131'072, 3'000'000}) {
    SCOPED_TRACE(size);
    std::string text = text_of(size);
    write_text(here("file"), text);
    // The first round creates the targets, the second replaces them. The shorter "old" must not
    // leave traces in either.
    for (bool replaces : {false, true}) {
      if (replaces) write_text(there("file"), "old"), write_text(here("back"), "old");
      auto up = finished(upload("file", "file", ConflictPolicy::overwrite));
      EXPECT_EQ(up.status, completed) << up.errorMessage.value_or("");
      EXPECT_EQ(up.transferredBytes, size);
      EXPECT_TRUE(read_text(there("file")) == text);
      auto down = finished(download("file", "back", ConflictPolicy::overwrite));
      EXPECT_EQ(down.status, completed) << down.errorMessage.value_or("");
      EXPECT_TRUE(read_text(here("back")) == text);
    }
    fs::remove(there("file"));
    fs::remove(here("back"));
  }
  // Temporary files would be listed here, on either side.
  EXPECT_THAT(names_in(here()), ElementsAre("file"));
  EXPECT_THAT(names_in(there()), IsEmpty());
}

/// A server that doesn't read files that are open for writing: this removes the flag for reading.
class WriteOnly final : public test::ProcessStream {
 public:
  using ProcessStream::ProcessStream;
  // Changes the requests on their way to the server. It relies on each call carrying whole
  // packets, beginning at the first byte.
  Task<Result<void, wire::StreamError>> write(ByteView bytes) override {
    Bytes changed = to_bytes(bytes);
    auto number_at = [&](size_t at) { return wire::BlobReader(ByteView(changed).subspan(at)).u32(); };
    constexpr uint8_t open = 3, reads = 1, writes = 2;
    // A packet is its length in four bytes and then that many bytes, so the next one begins at 4 +
    // length.
    for (size_t at = 0; at < changed.size(); at += 4 + number_at(at)) {
      if (changed[at + 4] != open) continue;
      // An open request has its type at 4, an id at 5, the length of the path at 9, the path at
      // 13, and then the flags, whose lowest byte comes last. With a path of 4 bytes that is 13 +
      // 4 + 3 = 20.
      uint8_t& flags = changed[at + 13 + number_at(at + 9) + 3];
      // A request just for reading keeps its flag, so the upload can still be read back through a
      // second handle.
      if (flags & writes) flags &= ~reads;
    }
    co_return co_await ProcessStream::write(changed);
  }
};

TEST_F(TransferTest, ReadsNoFileThatIsOpenForWritingUnlessTheServerOffersFsync) {
  auto stream = std::make_unique<WriteOnly>(without_posix_rename.command);
  remote = std::make_shared<RemoteFiles>(run(wire::sftp::Client::start(std::move(stream))).value());
  sessions["s"] = remote;
  for (size_t size : {0, 1, 3'000'000})
    for (bool replaces : {false, true}) {
      write_text(here("file"), text_of(size));
      // The file from the round before is still there and is replaced now. The set-user-ID bit in
      // 04750 must be kept as well.
      if (replaces) chmod(there("file").c_str(), 04750);
      auto job = finished(upload("file", "file", ConflictPolicy::overwrite));
      EXPECT_EQ(job.status, completed) << job.errorMessage.value_or("");
      EXPECT_TRUE(read_text(there("file")) == read_text(here("file")));
      if (replaces) EXPECT_EQ(mode_of(there("file")), 04750);
      if (replaces) fs::remove(there("file"));
    }
}

/// Uploads a text and reads it back at the same time. Returns whether the checksum is right.
Task<bool> reads_back_while_it_writes(std::shared_ptr<wire::sftp::Client> client, std::string path,
                                      std::string text) {
  auto file = must(co_await client->open_writer(path, wire::sftp::Write::create));
  // Reads through the writer's own handle, on the same executor, while the loop below is still
  // sending.
  ReadBack early(co_await rt::asio::this_coro::executor, file);
  for (size_t sent = 0; sent < text.size(); sent += 100'000) {
    must(co_await file.write(as_bytes(std::string_view(text).substr(sent, 100'000))));
    // The reader may go as far as the file has been written, not as far as the text has been
    // handed over.
    early.grown(file.written());
  }
  // Writes may still be unanswered after the loop. They have to be settled before the rest can be
  // read back.
  must(co_await file.settle());
  Progress progress;
  co_return co_await early.finish(progress) == crypto::sha256(as_bytes(text));
}

TEST_F(TransferTest, ReadsBackAnUploadWhileItIsBeingSent) {
  auto stream = std::make_unique<test::ProcessStream>(openssh.command);
  auto client = run(wire::sftp::Client::start(std::move(stream))).value();
  // 25 MB are 250 pieces, which gives reading and writing time to overlap.
  EXPECT_TRUE(with_files(reads_back_while_it_writes(client, there("file"), text_of(25'000'000))));
}

TEST_P(AnyServer, KeepsThePermissionsOfAReplacedFile) {
  write_text(here("new"), "new");
  // None of these modes may give way to the one that a new file would get.
  for (uint32_t mode : {0600u, 0755u, 0444u}) {
    if (mode == 0444 && getuid() != 0) continue;  // only root may change it
    write_text(there("old"), "old");
    chmod(there("old").c_str(), mode);
    EXPECT_EQ(finished(upload("new", "old", ConflictPolicy::overwrite)).status, completed);
    EXPECT_EQ(read_text(there("old")), "new");
    EXPECT_EQ(mode_of(there("old")), mode);
    fs::remove(there("old"));
  }
}

TEST_P(AnyServer, GivesACopyThePermissionsOfItsSource) {
  // The owner can write to a copy even if the source was read-only, so 0444 becomes 0644. The
  // set-user-ID and set-group-ID bits aren't copied: 06711 becomes 0711.
  std::pair<uint32_t, uint32_t> modes[] = {{0600, 0600}, {0755, 0755}, {0444, 0644}, {06711, 0711}};
  for (auto [mode, expected] : modes) {
    SCOPED_TRACE(mode);
    write_text(here("file"), "content");
    chmod(here("file").c_str(), mode);
    EXPECT_EQ(finished(upload("file", "file")).status, completed);
    EXPECT_EQ(mode_of(there("file")), expected);
    // The upload may have changed the mode, as with 0444. The download has to start from the same
    // one.
    chmod(there("file").c_str(), mode);
    EXPECT_EQ(finished(download("file", "back")).status, completed);
    EXPECT_EQ(mode_of(here("back")), expected);
    fs::remove(here("file"));  // an ordinary user couldn't write to it again
    fs::remove(there("file"));
    fs::remove(here("back"));
  }
}

TEST_F(TransferTest, AppliesTheConflictPolicyToExistingFiles) {
  struct Case {
    ConflictPolicy policy;
    int newer;  ///< how many seconds the source is newer than the target
    // What the target's folder has in it afterwards, as name=content.
    std::vector<std::string> expected;
  } cases[] = {
      {ConflictPolicy::overwrite, -9, {"a.tar.gz=new"}},
      {ConflictPolicy::overwriteIfNewer, 9, {"a.tar.gz=new"}},
      {ConflictPolicy::overwriteIfNewer, 0, {"a.tar.gz=old"}},
      {ConflictPolicy::skip, 9, {"a.tar.gz=old"}},
      {ConflictPolicy::rename, 0, {"a.tar (1).gz=new", "a.tar.gz=old"}},
  };
  for (bool uploads : {true, false})
    for (auto& [policy, newer, expected] : cases) {
      fs::path source = uploads ? here("a.tar.gz") : there("a.tar.gz");
      fs::path target = uploads ? there("a.tar.gz") : here("a.tar.gz");
      write_text(source, "new");
      write_text(target, "old");
      // Set after both files were written, since writing sets the time as well.
      fs::last_write_time(source, fs::last_write_time(target) + std::chrono::seconds(newer));
      auto job = finished(
          (uploads ? upload("a.tar.gz", "a.tar.gz", policy) : download("a.tar.gz", "a.tar.gz", policy)));
      // A job that leaves the old file in place counts as completed, too.
      EXPECT_EQ(job.status, completed);
      std::vector<std::string> found;
      for (auto& name : names_in(target.parent_path())) {
        found.push_back(name + "=" + read_text(target.parent_path() / name));
        // Empties the folder for the next case.
        fs::remove(target.parent_path() / name);
      }
      EXPECT_EQ(found, expected);
      fs::remove(source);
    }
}

TEST_F(TransferTest, WaitsForTheUserToResolveAConflict) {
  write_text(here("file"), "new one");
  write_text(there("file"), "old");
  auto id = upload("file", "file");
  EXPECT_EQ(finished(id).status, conflict);
  auto met = queue.conflict(id).value();
  // "new one" has 7 bytes and "old" has 3: the conflict describes both files for the user.
  EXPECT_EQ(met.source.size, 7);
  EXPECT_EQ(met.target.size, 3);
  EXPECT_EQ(met.target.path.bytes, there("file"));
  // Asking again clears the conflict and starts the job anew, which then meets the same file.
  EXPECT_TRUE(queue.resolve(id, ConflictPolicy::ask));
  EXPECT_FALSE(queue.conflict(id));
  EXPECT_EQ(finished(id).status, conflict);
  // Resuming a job in conflict means to overwrite: the new content is in place afterwards.
  EXPECT_TRUE(queue.resume(id));
  EXPECT_EQ(finished(id).status, completed);
  EXPECT_EQ(read_text(there("file")), "new one");
}

TEST_F(TransferTest, RefusesLinksFoldersAndPipes) {
  write_text(here("file"), "new");
  write_text(there("secret"), "old");
  for (auto& side : {here(), there()}) {
    fs::create_directory(side + "folder");
    // The links on both sides lead to the same file on the host. Following either would change
    // "secret".
    fs::create_symlink(there("secret"), side + "link");
    mkfifo((side + "pipe").c_str(), 0600);
  }
  auto overwrite = ConflictPolicy::overwrite;
  // The braces queue all jobs before the first one is awaited. Their ids are kept with the
  // expected errors.
  std::pair<std::string, std::string> cases[] = {
      {upload("file", "link", overwrite),
       "Invalid input: Refusing to upload through a symbolic link: " + there("link")},
      {download("secret", "link", overwrite),
       "Invalid input: Refusing to download through a symbolic link: " + here("link")},
      {upload("file", "folder", overwrite),
       "Invalid input: The destination exists and is not a regular file: " + there("folder")},
      {upload("folder", "new"), "Invalid input: Directory transfer not supported yet."},
      {download("folder", "new"), "Invalid input: Directory transfer not supported yet."},
      {upload("pipe", "new"), "Invalid input: Not a regular file"},
      {download("pipe", "new"), "Invalid input: Not a regular file"},
      {upload("missing", "new"), "IO error: No such file or directory"},
      {download("missing", "new"), "IO error: Failed to open remote file: No such file"},
  };
  for (auto& [id, error] : cases) EXPECT_EQ(finished(id).errorMessage, error);
  // An error message alone wouldn't show that nothing was written before the refusal.
  EXPECT_EQ(read_text(there("secret")), "old");
  EXPECT_FALSE(fs::exists(there("new")) || fs::exists(here("new")));
}

/// If the user can't create files in the folder, the old file is overwritten in place.
TEST_F(TransferTest, OverwritesInPlaceWhenTheFolderIsReadOnly) {
  write_text(here("file"), "new");
  write_text(there("file"), "something old");
  // Root may create files in any folder. The server therefore runs as another account, which owns
  // the file but has no right to write to the folder.
  if (getuid() == 0) {
    constexpr uid_t nobody = 65534;
    ASSERT_EQ(chown(there("file").c_str(), nobody, nobody), 0);
    start_server({{"setpriv", "--reuid=65534", "--clear-groups", "/usr/lib/openssh/sftp-server"}});
    sessions["s"] = remote;
  }
  chmod(there().c_str(), 0555);
  auto job = finished(upload("file", "file", ConflictPolicy::overwrite));
  EXPECT_EQ(job.status, completed) << job.errorMessage.value_or("");
  EXPECT_EQ(read_text(there("file")), "new");
  // There is nothing to overwrite under this name, so the refusal to create a file is final.
  EXPECT_EQ(finished(upload("file", "other")).errorMessage,
            "IO error: Failed to create remote file: Permission denied");
  // An ordinary user couldn't delete the file from a read-only folder when the test is cleaned up.
  chmod(there().c_str(), 0755);
}

TEST_P(AnyServer, OverwritesAMountPointInPlace) {
  write_text(here("file"), "new");
  write_text(there("file"), "something old");
  // Mounts the file on itself and then becomes the server. sh takes the first argument after the
  // script, the file, as $0 and the server's command as "$@". A mount point can't be replaced by
  // renaming another file to it.
  std::string mount = "mount --bind \"$0\" \"$0\" && exec \"$@\"";
  std::vector<std::string> command{"unshare", "--user", "--map-root-user", "--mount", "sh",
                                   "-c",      mount,    there("file")};
  // Some systems don't let an ordinary user create namespaces or mounts.
  if (std::system("unshare --user --map-root-user --mount true") != 0) GTEST_SKIP() << "needs mounts";
  command.insert(command.end(), GetParam().command.begin(), GetParam().command.end());
  start_server({command});
  sessions["s"] = remote;
  // Opening a file for overwriting must not empty it yet.
  EXPECT_TRUE(with_files(remote->overwrite(there("file"), 3)));  // the connection could be lost now
  EXPECT_EQ(read_text(there("file")), "something old");
  auto job = finished(upload("file", "file", ConflictPolicy::overwrite));
  EXPECT_EQ(job.status, completed) << job.errorMessage.value_or("");
  EXPECT_EQ(read_text(there("file")), "new");
  EXPECT_THAT(names_in(there()), ElementsAre("file"));
}

/// A host with a file that can't be replaced, and a disk that fails while the file is being overwritten.
class FailingDisk final : public LocalFiles {
 public:
  Task<FileResult<void>> replace(std::string, std::string) override { co_return failed(); }
  // Opens the file for real, so that it is in the state of one that is about to be overwritten,
  // and then hands out a sink that fails at each step.
  Task<FileResult<std::unique_ptr<Sink>>> overwrite(std::string path, uint64_t size) override {
    CO_TRY(co_await LocalFiles::overwrite(path, size));
    co_return std::make_unique<Failing>();
  }

 private:
  static std::unexpected<FileFailure> failed() {
    return std::unexpected(FileFailure{FileFailure::Kind::unexplained, "Failure"});
  }
  struct Failing final : Sink {
    Task<FileResult<void>> write(ByteView) override { co_return failed(); }
    Task<FileResult<void>> set_attributes(Attributes) override { co_return failed(); }
    Task<FileResult<void>> flush() override { co_return failed(); }
    Task<FileResult<bool>> holds(crypto::Digest, Progress&) override { co_return failed(); }
    Task<FileResult<void>> close() override { co_return failed(); }
  };
};

TEST_F(TransferTest, SaysThatAFileMayBeDamagedWhenOverwritingInPlaceFails) {
  write_text(here("file"), "new");
  write_text(there("file"), "old");
  sessions["s"] = std::make_shared<FailingDisk>();
  // The plain reason isn't enough here, because part of the old content may be gone.
  EXPECT_EQ(finished(upload("file", "file", ConflictPolicy::overwrite)).errorMessage,
            "IO error: Failure. The file may be damaged");
}

/// A file that is a mount point.
struct MountPoint : LocalFiles {
  // Fails as a rename onto a mount point does, which makes the transfer turn to overwrite().
  Task<FileResult<void>> replace(std::string, std::string) override {
    co_return std::unexpected(FileFailure{FileFailure::Kind::refused, "Device or resource busy"});
  }
  Task<FileResult<std::unique_ptr<Sink>>> overwrite(std::string path, uint64_t size) override {
    // Tells the tests that the transfer has given up replacing and now changes the file itself.
    is_in_place = true;
    return LocalFiles::overwrite(std::move(path), size);
  }
  std::atomic<bool> is_in_place = false;
};

/// A mount point that someone else saves just after us.
struct SavedByOthers final : MountPoint {
  struct Shared final : Sink {
    explicit Shared(std::string path) : path(std::move(path)) {}
    Task<FileResult<void>> write(ByteView bytes) override {
      write_text(path, as_text(bytes));
      co_return FileResult<void>();
    }
    // Someone else saves between our writing and the check, so the check finds content that isn't
    // ours.
    Task<FileResult<bool>> holds(crypto::Digest, Progress&) override {
      write_text(path, "theirs");
      co_return false;
    }
    Task<FileResult<void>> set_attributes(Attributes) override { co_return FileResult<void>(); }
    Task<FileResult<void>> flush() override { co_return FileResult<void>(); }
    Task<FileResult<void>> close() override { co_return FileResult<void>(); }
    std::string path;
  };
  // Hands out the sink above instead of a real one.
  Task<FileResult<std::unique_ptr<Sink>>> overwrite(std::string path, uint64_t) override {
    co_return std::make_unique<Shared>(std::move(path));
  }
};

TEST_F(TransferTest, WritesNoOldContentOverThatOfOthers) {
  write_text(here("file"), "old");
  // Saving fails, but putting "old" back would now destroy what the other one saved.
  EXPECT_FALSE(with_files(write_text_file(std::make_shared<SavedByOthers>(), here("file"), "ours")));
  EXPECT_EQ(read_text(here("file")), "theirs");
}

/// A host with a file that can't be replaced, on a disk that no longer responds.
class SilentDisk final : public LocalFiles {
 public:
  Task<FileResult<void>> replace(std::string, std::string) override {
    co_return std::unexpected(FileFailure{FileFailure::Kind::unexplained, "Failure"});
  }
  // The sink keeps a reference to this object's flag, so the disk must outlive it. The test holds
  // the disk for that reason.
  Task<FileResult<std::unique_ptr<Sink>>> overwrite(std::string, uint64_t) override {
    co_return std::make_unique<Silent>(is_overwriting);
  }
  std::atomic<bool> is_overwriting = false;

 private:
  struct Silent final : Sink {
    explicit Silent(std::atomic<bool>& is_writing) : is_writing(is_writing) {}
    // Reports that overwriting has begun and then doesn't return within the time of the test. The
    // steps after it can't be reached, because they would need this one to finish.
    Task<FileResult<void>> write(ByteView) override {
      is_writing = true;
      co_await rt::sleep_for(1h);
      std::unreachable();
    }
    Task<FileResult<void>> set_attributes(Attributes) override { std::unreachable(); }
    Task<FileResult<void>> flush() override { std::unreachable(); }
    Task<FileResult<bool>> holds(crypto::Digest, Progress&) override { std::unreachable(); }
    Task<FileResult<void>> close() override { std::unreachable(); }
    std::atomic<bool>& is_writing;
  };
};

struct ImpatientTransfer : TransferTest {
  // The short time makes a transfer without any response fail by itself while the test waits.
  ImpatientTransfer() : TransferTest(openssh, 2s) {}
};

TEST_F(ImpatientTransfer, SaysThatAFileMayBeDamagedWhenOverwritingInPlaceStops) {
  write_text(here("file"), "new");
  // The first round ends the silence by cancelling, the second waits for the transfer to give up.
  for (bool cancels : {true, false}) {
    write_text(there("file"), "old");
    auto disk = std::make_shared<SilentDisk>();
    sessions["s"] = disk;
    auto id = upload("file", "file", ConflictPolicy::overwrite);
    while (!disk->is_overwriting) context.run_one();
    if (cancels) must(queue.cancel(id));
    auto job = finished(id);
    // Even a cancelled job has failed here. "cancelled" would suggest that the old file is intact.
    EXPECT_EQ(job.status, failed);
    EXPECT_THAT(job.errorMessage, testing::Optional(testing::EndsWith(". The file may be damaged")));

    // The disk responds again. A retry is refused for as long as the job hasn't come to rest, so
    // the loop below repeats it.
    sessions["s"] = remote;
    while (!queue.retry(id)) context.run_one();
    EXPECT_EQ(finished(id).status, completed);
    EXPECT_EQ(read_text(there("file")), "new");
  }
}

/// A folder in which files can be changed, but not created.
struct FixedFolder final : LocalFiles {
  // Leaves overwriting in place as the one way to store the new content.
  Task<FileResult<std::unique_ptr<Sink>>> create(std::string, Attributes, std::optional<uint64_t>) override {
    co_return std::unexpected(FileFailure{FileFailure::Kind::refused, "Permission denied"});
  }
};

/// A host's file. The connection is lost after `available` bytes.
struct Download final : Source {
  Download(std::string_view content, size_t available) : content(content), available(available) {}
  Task<FileResult<size_t>> read(std::span<uint8_t> into) override {
    // The failure comes only if bytes are missing. When `available` is the full size, the read
    // returns 0, which is the normal end of a file.
    if (at == available && at < content.size())
      co_return std::unexpected(FileFailure{FileFailure::Kind::lost, "Connection lost"});
    size_t count = std::min(into.size(), available - at);
    std::memcpy(into.data(), content.data() + at, count);
    at += count;
    co_return count;
  }
  std::string_view content;
  size_t available, at = 0;
};

TEST_F(TransferTest, KeepsAFileInPlaceUnlessTheNewOneArrives) {
  // 7 MiB replace 3 MiB, so a file that was overwritten too early would differ in both size and
  // content.
  std::string text = text_of(7 << 20), old = text_of(3 << 20);
  write_text(here("file"), old);
  auto put = [&](size_t available) {
    auto open = [&, available]() -> Task<FileResult<std::unique_ptr<Source>>> {
      co_return std::make_unique<Download>(text, available);
    };
    return with_files(put_file(std::make_shared<FixedFolder>(),
                               {.content = open,
                                .size = text.size(),
                                .path = here("file"),
                                .sibling = sibling_of(here("file")),
                                .replaces = Attributes{.size = old.size()}},
                               std::make_shared<Progress>()));
  };
  // The connection is lost after 3.5 MiB. The old file is still whole, so overwriting must not
  // begin before the new content has arrived in full.
  auto broken_off = put(text.size() / 2);
  ASSERT_FALSE(broken_off);
  EXPECT_EQ(broken_off.error().cause.reason, "Connection lost");
  EXPECT_TRUE(read_text(here("file")) == old);
  EXPECT_TRUE(put(text.size()));
  EXPECT_TRUE(read_text(here("file")) == text);
}

TEST_F(TransferTest, LeavesNoFileHalfOverwrittenWhilePaused) {
  // Large enough that the pause below comes while the file is being written.
  write_text(here("dump"), text_of(16 << 20));
  write_text(there("dump"), "old");
  auto host = std::make_shared<MountPoint>();
  sessions["s"] = host;
  auto id = upload("dump", "dump", ConflictPolicy::overwrite);
  while (!host->is_in_place) context.run_one_for(1ms);
  // The pause is accepted, but the job runs to its end: a rest at this point would leave a file
  // that is neither old nor new.
  must(queue.pause(id));
  EXPECT_EQ(finished(id).status, completed);
  EXPECT_TRUE(read_text(there("dump")) == read_text(here("dump")));
}

TEST_F(TransferTest, GivesAFileThatIsOverwrittenInPlaceItsNewPermissions) {
  write_text(here("file"), "old");
  fs::permissions(here("file"), fs::perms(0644));
  // The file stays the same one, so its old mode 0644 would remain unless 0600 is set explicitly.
  must(with_files(write_text_file(std::make_shared<MountPoint>(), here("file"), "secret", {.of_old = 0600})));
  EXPECT_EQ(read_text(here("file")), "secret");
  EXPECT_EQ(fs::status(here("file")).permissions(), fs::perms(0600));
}

/// A shared folder on a host, with a file of someone else in it.
class SharedFolder : public TransferTest {
 protected:
  static constexpr uid_t owner = 1, other = 2;
  static constexpr gid_t team = 3, others_own = 2;

  void SetUp() override {
    if (getuid() != 0) GTEST_SKIP() << "requires root, for other accounts";
    // The server runs as account 2 with its own group 2, and it is also a member of group 3, the
    // team.
    start_server({{"setpriv", "--reuid=2", "--regid=2", "--groups=3", "/usr/lib/openssh/sftp-server"}});
    sessions["s"] = remote;
    write_text(here("file"), "new");
  }
  /// `group` is the one that new files get.
  void share(gid_t group, uint32_t mode) {
    ASSERT_EQ(chown(there().c_str(), other, group), 0);
    // The set-group-ID bit of the folder gives new files the folder's group instead of that of the
    // account.
    chmod(there().c_str(), 02775);
    ASSERT_EQ(chown(there("file").c_str(), owner, team), 0);
    chmod(there("file").c_str(), mode);
  }
  // The group has to be the team in each case, even where the folder would give a new file another
  // one. The file is removed for the next round.
  void expect_file(uid_t uid, uint32_t mode) {
    struct stat found;
    ASSERT_EQ(stat(there("file").c_str(), &found), 0);
    EXPECT_EQ(found.st_uid, uid);
    EXPECT_EQ(found.st_gid, team);
    EXPECT_EQ(found.st_mode & 07777, mode);
    EXPECT_TRUE(with_files(remote->stat(there("file"))));  // answered after all earlier requests
    EXPECT_THAT(names_in(there()), ElementsAre("file"));
    fs::remove(there("file"));
  }
};

TEST_F(SharedFolder, KeepsTheOwnerAndRefusesReadOnlyFiles) {
  for (auto group : {others_own, team})
    for (uint32_t mode : {0640u, 0664u, 0620u}) {
      write_text(there("file"), "old");
      share(group, mode);
      auto job = finished(upload("file", "file", ConflictPolicy::overwrite));
      // 0020 is the group's right to write. Without it the upload must be refused, although the
      // folder's rights would allow the file to be replaced.
      bool may_write = mode & 0020;
      EXPECT_EQ(job.errorMessage.value_or(""), may_write ? "" : "IO error: Permission denied");
      EXPECT_EQ(read_text(there("file")), may_write ? "new" : "old");
      // The owner is still account 1, which a file newly created by account 2 couldn't have.
      expect_file(owner, mode);
    }
}

TEST_F(SharedFolder, KeepsPermissionsThatWritingClears) {
  write_text(there("file"), "old");
  share(team, 0);
  ASSERT_EQ(chown(there("file").c_str(), other, team), 0);
  // Set after chown, because changing the owner clears the set-user-ID bit. Writing as an ordinary
  // user clears it as well, so saving has to set it again.
  chmod(there("file").c_str(), 04755);
  must(with_files(write_text_file(remote, there("file"), "new")));
  expect_file(other, 04755);
}

/// It can't be overwritten in place. The new file can't keep its owner, but everyone else must have the same
/// access as before.
TEST_F(SharedFolder, KeepsTheGroupOfAProgramThatIsRunning) {
  for (auto group : {others_own, team})
    for (uint32_t mode : {0770u, 0775u}) {
      fs::copy_file("/bin/cat", there("file"));
      share(group, mode);
      // The kernel doesn't let anyone write to the file of a running program. cat keeps running
      // because it waits for input.
      test::ProcessStream program({there("file")});
      // Until the new process has started the program, its link in /proc still shows the test's
      // own one.
      while (fs::read_symlink("/proc/" + std::to_string(program.process()) + "/exe") != there("file"))
        std::this_thread::yield();
      EXPECT_EQ(finished(upload("file", "file", ConflictPolicy::overwrite)).status, completed);
      EXPECT_EQ(read_text(there("file")), "new");
      // The new file belongs to account 2, but its group and mode are those of the old one.
      expect_file(other, mode);
    }
}

/// This computer's files. Something happens to each between the pieces in which it is read.
class Interrupted final : public LocalFiles {
 public:
  using Event = std::function<Task<>(const std::string& path)>;
  /// Reads through `source`, if any.
  explicit Interrupted(Event event, std::shared_ptr<Files> source = nullptr)
      : event_(std::move(event)), source_(std::move(source)) {}

  // How often the source was opened, which tells whether a copy was begun anew.
  int copies = 0;
  Task<FileResult<std::unique_ptr<Source>>> read(std::string path, std::optional<uint64_t> size) override {
    ++copies;
    auto file = CO_TRY(co_await (source_ ? source_->read(path, size) : LocalFiles::read(path, size)));
    co_return std::make_unique<Pieces>(std::move(file), std::move(path), event_);
  }

 private:
  struct Pieces final : Source {
    Pieces(std::unique_ptr<Source> file, std::string path, Event event)
        : file(std::move(file)), path(std::move(path)), event(std::move(event)) {}
    Task<FileResult<size_t>> read(std::span<uint8_t> into) override {
      // The first read goes through undisturbed. The event then comes before each later one, when
      // part of the file has already been copied.
      if (std::exchange(has_begun, true)) co_await event(path);
      co_return co_await file->read(into);
    }
    // The question whether the file has changed goes to the real file, so the transfer sees what
    // the event did to it.
    Task<Change> change() override { return file->change(); }
    Task<bool> has(uint64_t offset, ByteView bytes) override { return file->has(offset, bytes); }
    std::unique_ptr<Source> file;
    std::string path;
    Event event;
    bool has_begun = false;
  };
  Event event_;
  std::shared_ptr<Files> source_;
};

class InterruptedUpload : public TransferTest {
 protected:
  /// Uploads a file over another one.
  std::string begin(Interrupted::Event event) {
    // Has to be more than one read takes, or the event would come too late to interrupt anything.
    write_text(here("file"), text_of(3'000'000));
    write_text(there("file"), "old");
    QueuedFile file{.local_path = here("file"),
                    .remote_path = there("file"),
                    .local = std::make_shared<Interrupted>(std::move(event))};
    // The session is still a real server. The interruptions are in the local file that is queued.
    return queue.add("s", TransferDirection::upload, file, ConflictPolicy::overwrite);
  }
  /// Waits until half of the file has been uploaded. It stays at that as long as `stops` is set.
  void wait_until_halfway() {
    while (!is_halfway.exchange(false)) context.run_one_for(1ms);
  }
  Task<> stop() {
    // Tells the test that the copy is halfway, then holds back the next read until `stops` is
    // cleared.
    is_halfway = true;
    while (stops) co_await rt::sleep_for(1ms);
  }
  /// Begins an upload and pauses it halfway.
  std::string pause_halfway() {
    auto id = begin([&](auto&) { return stop(); });
    wait_until_halfway();
    must(queue.pause(id));
    // The read that was held back may finish now. From here on the pause itself has to keep the
    // job at rest.
    stops = false;
    return id;
  }
  std::atomic<bool> stops = true, is_halfway = false;
};

TEST_F(InterruptedUpload, GoesOnWhereItWasPaused) {
  auto id = pause_halfway();
  auto begun = names_in(there());
  // The old file and the unfinished one beside it.
  EXPECT_EQ(begun.size(), 2);
  // Gives pieces that were already under way time to arrive before the count is taken.
  context.run_for(300ms);
  auto copied = job(id).transferredBytes;
  context.run_for(300ms);
  EXPECT_EQ(job(id).transferredBytes, copied) << "it still copies";
  EXPECT_EQ(job(id).status, paused);
  EXPECT_EQ(names_in(there()), begun);
  // Stops the copy once more after resuming, so that the name of the unfinished file can be
  // compared.
  stops = true;
  must(queue.resume(id));
  wait_until_halfway();
  EXPECT_EQ(names_in(there()), begun) << "it has begun anew";
  stops = false;
  EXPECT_EQ(finished(id).status, completed);
  EXPECT_TRUE(read_text(there("file")) == read_text(here("file")));
}

TEST_F(InterruptedUpload, BeginsAnewIfTheFileChangedWhileItWasPaused) {
  auto id = pause_halfway();
  // The new content has the same size as the old one, so the size can't reveal the change.
  write_text(here("file"), std::string(3'000'000, 'y'));
  // The time is different but lies in the past. A check for a newer file would miss it.
  fs::last_write_time(here("file"), fs::file_time_type::clock::now() - 1h);
  must(queue.resume(id));
  EXPECT_EQ(finished(id).status, completed);
  EXPECT_TRUE(read_text(there("file")) == read_text(here("file")));
}

/// The user may sign out during an upload, which closes the connections.
TEST_F(InterruptedUpload, IsRemovedWhenTheQueueCloses) {
  begin([&](auto&) { return stop(); });
  wait_until_halfway();
  // The queue closes first, while it still has its session. The unfinished file must be removed
  // even though nobody holds the entry for the session afterwards.
  queue.close();
  sessions.clear();
  while (names_in(there()).size() > 1) context.run_one_for(5ms);
  EXPECT_EQ(read_text(there("file")), "old");
}

TEST_F(InterruptedUpload, IsCompletedWhenTheQueueClosesWhileItOverwritesInPlace) {
  auto host = std::make_shared<MountPoint>();
  sessions["s"] = host;
  // Passes the reads until the file is being overwritten in place, and stops the copy there.
  begin([&](auto&) { return host->is_in_place ? stop() : rt::sleep_for(0h); });
  wait_until_halfway();
  queue.close();
  sessions.clear();
  // A transfer that wrongly gives up on closing gets the time to do so before the rest may follow.
  context.run_for(20ms);
  // The loop below ends only when the target is complete, since the old content can't be brought
  // back.
  stops = false;
  while (read_text(there("file")) != read_text(here("file"))) context.run_one_for(5ms);
}

/// The copy would have parts of two versions. Of a file that never rests, that is better than none.
TEST_F(InterruptedUpload, BeginsAnewOnceWhenTheFileChanges) {
  struct LacksTheFolderAtFirst final : LocalFiles {
    Task<FileResult<std::unique_ptr<Sink>>> create(std::string path, Attributes attributes,
                                                   std::optional<uint64_t> size) override {
      // The first attempt to create the file finds no folder, later ones succeed. The job must
      // complete all the same.
      if (!std::exchange(has_it, true))
        co_return std::unexpected(FileFailure{FileFailure::Kind::absent, "No such file or directory"});
      co_return co_await LocalFiles::create(std::move(path), attributes, size);
    }
    bool has_it = false;
  };
  for (auto host : {remote, std::shared_ptr<Files>(std::make_shared<LacksTheFolderAtFirst>())})
    for (int most_changes : {1, 99}) {
      sessions["s"] = host;
      int changes = 0;
      auto id = begin([&](const std::string& path) -> Task<> {
        if (changes == most_changes) co_return;
        // Overwrites the first three bytes and keeps the size. A copy begun after the first change
        // has them too, so it matches the source even if the file is touched again.
        std::fstream(path, std::ios::in | std::ios::out) << "new";
        // Each change gets a time one hour later than the last, which no coarse clock can blur.
        fs::last_write_time(path, fs::file_time_type::clock::now() + std::chrono::hours(++changes));
      });
      EXPECT_EQ(finished(id).status, completed);
      EXPECT_TRUE(read_text(there("file")) == read_text(here("file")));
    }
}

TEST_F(InterruptedUpload, FailsIfTheFileIsCutOffEachTime) {
  auto id = begin([](const std::string& path) -> Task<> {
    // The file is shorter each time than it was when the copy began, so no attempt can be
    // complete. The job must fail and leave the old file alone.
    fs::resize_file(path, fs::file_size(path) - 1);
    co_return;
  });
  EXPECT_THAT(finished(id).errorMessage.value_or(""),
              testing::HasSubstr("changed while it was being copied"));
  EXPECT_EQ(read_text(there("file")), "old");
}

/// A file that was saved anew meanwhile may be longer, too, and may begin like the old one.
TEST_F(TransferTest, CopiesALogOnceWhileItGrowsAndAFileThatWasSavedAnewAgain) {
  std::string old = text_of(3'000'000), more(old.size(), 'n');
  struct Case {
    bool uploads, is_log;
    // How many bytes at the beginning of the old file the new one shares.
    size_t same = 0;
  } cases[] = {{true, true}, {false, true}, {true, false}, {false, false}, {true, false, 64 * 1024}};
  // A log and a newly saved file in both directions, and one more upload in which the first 64 KiB
  // stay the same.
  for (auto& [uploads, is_log, same] : cases) {
    SCOPED_TRACE(fmt::format("{} {} {}", uploads, is_log, same));
    auto from = uploads ? here("file") : there("file"), to = uploads ? there("file") : here("file");
    write_text(from, old);
    bool is_saved = false;
    auto save = [&](const std::string& path) -> Task<> {
      // Changes the file once, so that a second copy finds it at rest.
      if (std::exchange(is_saved, true)) co_return;
      if (is_log)
        std::ofstream(path, std::ios::app) << more;
      else
        write_text(path, old.substr(0, same) + more + more);
    };
    // For a download, the interrupted reads go through the real server.
    auto files = std::make_shared<Interrupted>(save, uploads ? nullptr : remote);
    sessions["s"] = uploads ? remote : files;
    QueuedFile file{.local_path = here("file"), .remote_path = there("file")};
    if (uploads) file.local = files;
    auto direction = uploads ? TransferDirection::upload : TransferDirection::download;
    EXPECT_EQ(finished(queue.add("s", direction, file)).status, completed);
    // What was appended to the log has to be in the copy as well.
    EXPECT_TRUE(read_text(to) == read_text(from));
    // The beginning of a log is still valid, so one copy is enough. A file that was saved anew has
    // to be read a second time.
    EXPECT_EQ(files->copies, is_log ? 1 : 2);
    fs::remove(here("file"));
    fs::remove(there("file"));
  }
}

TEST_F(TransferTest, CountsNoCopyOfAFileThatWasCutOffMeanwhile) {
  struct CutOffAtFirst final : LocalFiles {
    Task<FileResult<std::unique_ptr<Source>>> read(std::string path, std::optional<uint64_t> size) override {
      // The first opening gets the empty file, as if the content had been cut off after its size
      // was looked up. Later ones get the real content.
      if (std::exchange(begun, true)) co_return co_await LocalFiles::read(std::move(path), size);
      co_return co_await LocalFiles::read(path + ".empty", size);
    }
    bool begun = false;
  };
  write_text(here("file"), "content");
  write_text(here("file.empty"), "");
  QueuedFile file{here("file"), there("file")};
  file.local = std::make_shared<CutOffAtFirst>();
  // The job may be completed only with the content, not with the empty copy of the first attempt.
  EXPECT_EQ(finished(queue.add("s", TransferDirection::upload, file)).status, completed);
  EXPECT_EQ(read_text(there("file")), "content");
}

TEST_F(TransferTest, GivesSimultaneousCopiesDifferentNames) {
  write_text(here("file"), "new");
  // Two sessions on the same host: their jobs have to avoid each other's names, too.
  sessions["other"] = remote;
  std::vector<std::string> ids;
  for (auto session : {"s", "other"})
    for (int i = 0; i < 12; ++i)
      ids.push_back(queue.add(session, TransferDirection::upload,
                              {.local_path = here("file"), .remote_path = there("file")},
                              ConflictPolicy::rename));
  for (auto& id : ids) EXPECT_EQ(finished(id).status, completed);
  // 24 jobs ask for the same name. If two had chosen the same free one, there would be fewer
  // files.
  EXPECT_EQ(names_in(there()).size(), ids.size());
}

/// The expected size may be outdated, or always 0.
TEST_F(FileTest, ReadsAFileThatHasGrownInLargePieces) {
  struct Growing final : Source {
    explicit Growing(int& reads) : reads(reads) {}
    Task<FileResult<size_t>> read(std::span<uint8_t> into) override {
      ++reads;
      // Gives as much as is asked for, so the number of reads shows how large the pieces are. At
      // the end it returns 0.
      size_t count = std::min(into.size(), rest);
      rest -= count;
      co_return count;
    }
    int& reads;
    size_t rest = 1'000'000;
  };
  int reads = 0;
  auto open = [&]() -> Task<FileResult<std::unique_ptr<Source>>> {
    co_return std::make_unique<Growing>(reads);
  };
  NewFile file{.content = open, .size = 0, .path = here("file"), .sibling = here("sibling")};
  EXPECT_TRUE(with_files(put_file(std::make_shared<LocalFiles>(), file, std::make_shared<Progress>())));
  EXPECT_EQ(fs::file_size(here("file")), 1'000'000);
  // At most 19 reads for 1,000,000 bytes means more than 50,000 bytes each on average, although
  // the expected size is 0.
  EXPECT_LT(reads, 20);
}

TEST_F(InterruptedUpload, KeepsTheOldFileWhenPausedOrCancelled) {
  auto id = begin([&](auto&) { return stop(); });
  wait_until_halfway();
  EXPECT_TRUE(queue.pause(id));
  EXPECT_EQ(job(id).status, paused);
  // A paused job is resumed, not retried.
  EXPECT_FALSE(queue.retry(id));
  EXPECT_EQ(read_text(there("file")), "old");
  EXPECT_TRUE(queue.resume(id));
  EXPECT_EQ(job(id).status, running);
  EXPECT_TRUE(queue.cancel(id));
  EXPECT_EQ(finished(id).status, cancelled);
  EXPECT_TRUE(with_files(remote->stat(there("file"))));  // answered after all earlier requests
  EXPECT_THAT(names_in(there()), ElementsAre("file"));
  EXPECT_EQ(read_text(there("file")), "old");
  // The event is still attached to the file, so the retry would otherwise stop halfway like the
  // first attempt.
  stops = false;
  EXPECT_TRUE(queue.retry(id));
  EXPECT_EQ(finished(id).status, completed);
  EXPECT_TRUE(read_text(there("file")) == read_text(here("file")));
}

TEST_F(TransferTest, RestartsFailedJobsAfterReconnecting) {
  write_text(here("file"), "content");
  // The server is gone before the jobs are queued, so none of them can succeed until the session
  // is replaced.
  kill(server, SIGKILL);
  auto failed_job = upload("file", "file"), paused_job = upload("file", "other"),
       stopped_job = upload("file", "third");
  must(queue.pause(paused_job));
  lost.insert("s");
  for (auto& id : {failed_job, stopped_job}) EXPECT_EQ(finished(id).status, failed);
  // The job has already failed. Cancelling it leaves that state but keeps it from being restarted
  // below.
  must(queue.cancel(stopped_job));

  start_server(openssh);
  sessions["s"] = remote;
  lost.clear();
  // Called after the new session is in place and no longer counts as lost, because the jobs start
  // again from here.
  queue.reconnected("s", true);
  EXPECT_EQ(finished(failed_job).status, completed);
  EXPECT_EQ(job(paused_job).status, paused);
  EXPECT_EQ(job(stopped_job).status, failed);
}

/// A host whose connection is lost right after a step was carried out, before the result arrives.
class LostAfter final : public LocalFiles {
 public:
  enum Step { comparing, placing, writing_in_place };
  explicit LostAfter(Step step) : step_(step) {}

  Task<FileResult<Attributes>> lstat(std::string path) override {
    if (lost_) co_return gone();
    co_return co_await LocalFiles::lstat(path);
  }
  Task<FileResult<void>> rename(std::string from, std::string to) override {
    // Makes the transfer write to the target itself, which create() below then interrupts.
    if (step_ == writing_in_place)
      co_return std::unexpected(FileFailure{FileFailure::Kind::refused, "Permission denied"});
    // The file gets its final name, but the caller hears of a lost connection and can't know that.
    CO_TRY(co_await LocalFiles::rename(from, to));
    co_return lose();
  }
  Task<FileResult<std::unique_ptr<Source>>> read(std::string, std::optional<uint64_t>) override {
    // Breaks off the comparison of the file that is already there with the one to be sent.
    co_return lose();
  }
  Task<FileResult<std::unique_ptr<Sink>>> create(std::string path, Attributes attributes,
                                                 std::optional<uint64_t> size) override {
    if (lost_) co_return gone();
    // A name that isn't a temporary one means that the target itself is being written. It is left
    // with 4 of its 7 bytes.
    bool in_place = !is_sibling(fs::path(path).filename().native());
    if (in_place) write_text(path, "cont");
    if (in_place) co_return lose();
    co_return co_await LocalFiles::create(path, attributes, size);
  }
  void discard(const std::string& path) override {
    // Nothing can be removed over a lost connection, so the leftovers stay for the next attempt to
    // deal with.
    if (!lost_) LocalFiles::discard(path);
  }

 private:
  static std::unexpected<FileFailure> gone() {
    return std::unexpected(FileFailure{FileFailure::Kind::other, "The line was lost"});
  }
  std::unexpected<FileFailure> lose() {
    // The loss is permanent for this object. Tests continue with a new one.
    lost_ = true;
    return gone();
  }

  Step step_;
  bool lost_ = false;
};

TEST_F(TransferTest, ReportsNoConflictWithItsOwnFileAfterALostConnection) {
  using enum ConflictPolicy;
  struct Case {
    LostAfter::Step step;
    size_t size;
    ConflictPolicy policy;
  } cases[] = {
      {LostAfter::placing, 7, ask},
      {LostAfter::placing, small_file + 1, ask},
      {LostAfter::placing, 7, rename},
      {LostAfter::writing_in_place, 7, ask},
      {LostAfter::writing_in_place, 7, overwriteIfNewer},
  };
  for (auto& [step, size, policy] : cases) {
    SCOPED_TRACE(fmt::format("{} {} {}", int(step), size, int(policy)));
    // "content" has 7 bytes, and dots fill it up to the wanted size.
    write_text(here("file"), "content" + std::string(size - 7, '.'));
    sessions["s"] = std::make_shared<LostAfter>(step);
    lost = {"s"};
    auto id = queue.add("s", TransferDirection::upload,
                        {.local_path = here("file"), .remote_path = there("file")}, policy);
    EXPECT_EQ(finished(id).status, failed);
    // The first reconnection is lost again during the comparison, the second one lasts. What the
    // job knows about its possibly finished file must survive the failure in between.
    for (auto& next : {std::shared_ptr<Files>(std::make_shared<LostAfter>(LostAfter::comparing)), remote}) {
      sessions["s"] = next;
      lost.clear();
      queue.reconnected("s", true);
      // Set again only after the job was restarted, so that its next failure counts as a lost
      // connection.
      if (next != remote) lost = {"s"};
      EXPECT_EQ(finished(id).status, next == remote ? completed : failed);
    }
    EXPECT_TRUE(read_text(there("file")) == read_text(here("file")));
    // With the policy `rename`, a job that took its own file for another one would leave a second,
    // numbered copy.
    EXPECT_THAT(names_in(there()), ElementsAre("file"));
    fs::remove(there("file"));
  }
}

TEST_F(TransferTest, ReportsAConflictWithAnotherFileAfterALostConnection) {
  write_text(here("file"), "content");
  // "another" is as long as "content", so the size can't tell them apart.
  write_text(there("file"), "another");
  Transfer transfer{.from = std::make_shared<LocalFiles>(),
                    .to = remote,
                    .direction = TransferDirection::upload,
                    .source = here("file"),
                    .target = there("file"),
                    .sibling = sibling_of(there("file"))};
  auto progress = std::make_shared<Progress>();
  // Says that an earlier attempt may have put the file there. That is a reason to compare, not to
  // take whatever is there for our own.
  progress->may_be_there = true;
  EXPECT_TRUE(std::holds_alternative<InTheWay>(with_files(run_transfer(transfer, progress))));
}

TEST_F(TransferTest, RemovesOldTemporaryFilesOfAKilledProgram) {
  auto left = [&](std::string_view kind, std::chrono::hours age) {
    auto path = sibling_of(there("file"));
    // The temporary name ends in four characters that are replaced here, which gives leftovers of
    // another kind the same form.
    path.replace(path.size() - 4, 4, kind);
    write_text(path, "half");
    fs::last_write_time(path, fs::file_time_type::clock::now() - age);
    return path;
  };
  // The age limit lies between 23 and 25 hours. A younger file may belong to a running upload, and
  // an old one that ends in .old is kept regardless of its age.
  auto forgotten = left(".tmp", 25h), perhaps_in_use = left(".tmp", 23h), old_version = left(".old", 25h);
  write_text(here("file"), "content");
  finished(upload("file", "file"));
  while (fs::exists(forgotten)) context.run_one();
  // The answer comes after those to earlier requests, so a wrong removal would have happened by
  // now.
  EXPECT_TRUE(with_files(remote->stat(there("file"))));
  EXPECT_TRUE(fs::exists(perhaps_in_use));
  EXPECT_TRUE(fs::exists(old_version));
}

// Without being asked, it would fill the mount point of a disk that was disconnected meanwhile.
TEST_F(TransferTest, CreatesADeletedTargetFolderAgainOnceTheUserRetries) {
  // The first attempt has to fail, because the folder is missing. The retry then creates it.
  auto retried = [&](const std::string& id) {
    EXPECT_EQ(finished(id).status, failed);
    must(queue.retry(id));
    return finished(id).status;
  };
  fs::create_directories(here("mine/private"));
  fs::permissions(here("mine/private"), fs::perms(0700));
  write_text(here("mine/private/file"), "content");
  EXPECT_EQ(retried(upload("mine/private/file", "yours/private/file")), completed);
  EXPECT_EQ(retried(download("yours/private/file", "back/private/file")), completed);
  EXPECT_EQ(read_text(here("back/private/file")), "content");
  // The created folder is as private as the one that the file came from, but the folder above it
  // isn't.
  EXPECT_EQ(mode_of(there("yours/private")), 0700);
  EXPECT_EQ(mode_of(there("yours")), 0755);
}

/// A disk that is full as soon as it has an unfinished file.
struct SmallDisk final : LocalFiles {
  Task<FileResult<std::unique_ptr<Sink>>> create(std::string path, Attributes attributes,
                                                 std::optional<uint64_t> size) override {
    // Any unfinished file in the folder uses up the space, no matter which file it belongs to.
    for (auto& name : names_in(fs::path(path).parent_path()))
      if (is_sibling(name))
        co_return std::unexpected(FileFailure{FileFailure::Kind::no_space, "No space left on device"});
    co_return co_await LocalFiles::create(path, attributes, size);
  }
};

TEST_F(TransferTest, MakesRoomOnAFullDiskForTheSameFile) {
  sessions["s"] = std::make_shared<SmallDisk>();
  write_text(here("file"), text_of(3'000'000));
  auto leave = [&](std::string name) {
    auto path = sibling_of(there(name));
    write_text(path, "its beginning");
    // Two minutes without a change, which marks the file as abandoned.
    fs::last_write_time(path, fs::file_time_type::clock::now() - 2min);
    return path;
  };
  // This is left from an earlier upload of the same file, so it may be deleted to make room.
  leave("file");
  EXPECT_EQ(finished(upload("file", "file")).status, completed);
  EXPECT_THAT(names_in(there()), ElementsAre("file"));

  // A leftover of another file isn't ours to delete. The upload fails for lack of space and leaves
  // it there.
  auto other = leave("other file");
  EXPECT_EQ(finished(upload("file", "file", ConflictPolicy::overwrite)).errorKind, ErrorKind::noSpace);
  EXPECT_TRUE(fs::exists(other));
}

TEST_F(FileTest, KeepsUnfinishedFilesThatAreStillWritten) {
  auto idle = sibling_of(there("file")), growing = sibling_of(there("file"));
  for (auto& path : {idle, growing}) write_text(path, "its beginning");
  fs::last_write_time(idle, fs::file_time_type::clock::now() - 2min);
  // Keeps adding to one of the two files while make_room looks at them. Both belong to the same
  // target, so activity is what sets them apart.
  std::jthread writer([&](std::stop_token stop) {
    while (!stop.stop_requested()) std::ofstream(growing, std::ios::app) << "more";
  });
  Progress progress;
  EXPECT_TRUE(with_files(make_room(*remote, there("file"), progress)));
  // The writer has to end before the folder is listed, and before the file can be cleaned up for
  // good.
  writer.request_stop();
  writer.join();
  EXPECT_THAT(names_in(there()), ElementsAre(growing.substr(there().size())));
}

}  // namespace
}  // namespace vostel::sessions
