/*
 * Provides fixtures for copying between two temporary folders on one computer, one of them reached
 * through an SFTP server process. FileTest starts the server and keeps its connection in `remote`;
 * with_files() runs one file operation to its end. TransferTest adds a TransferQueue, which finds
 * the files of a session in the `sessions` map, so a test that starts another server must store
 * the new `remote` there too. wait_for() runs `context` until a job has a wanted state. The disks
 * derived from LocalFiles imitate hosts on which upper and lower case are the same.
 */
#pragma once

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>
#include <fstream>

#include "base/file.h"
#include "rt/threads.h"
#include "sessions/files/remote_files.h"
#include "sessions/files/transfer_queue.h"
#include "support/command_test.h"
#include "support/must.h"
#include "support/process_stream.h"
#include "support/temp_folder.h"

namespace vostel::sessions {

using namespace std::chrono_literals;
using test::must;
using testing::ElementsAre;
using testing::IsEmpty;

/// SFTP servers that support different extensions.
struct ServerKind {
  std::vector<std::string> command;
};
inline const ServerKind openssh{{"/usr/lib/openssh/sftp-server"}};
// With -P the server refuses the listed requests, so the same program also stands for servers that
// lack them.
inline const ServerKind without_posix_rename{
    {"/usr/lib/openssh/sftp-server", "-P", "posix-rename,fsync,limits"}};
inline const ServerKind greenend{{"/usr/libexec/gesftpserver"}};

// Replaces what the file had. The folder must exist, otherwise the stream fails to open and this
// throws.
inline void write_text(const fs::path& path, std::string_view text) {
  if (!(std::ofstream(path, std::ios::binary) << text)) throw std::runtime_error("can't write a test's file");
}
inline std::string read_text(const fs::path& path) { return std::string(as_text(must(read_file(path)))); }
// Sorted, as a directory_iterator has no defined order. Hidden names are included, so a temporary
// file that was left behind shows up in a comparison.
inline std::vector<std::string> names_in(const fs::path& folder) {
  std::vector<std::string> names;
  for (auto& entry : fs::directory_iterator(folder)) names.push_back(entry.path().filename());
  std::ranges::sort(names);
  return names;
}

/// Limits the size of files that a process can write; 0 stands for this process.
inline void limit_files(pid_t process, uint64_t bytes) {
  // Ignoring the signal makes a write beyond the limit fail with "File too large" instead of
  // ending the process. This affects the calling process; a server must have been started after
  // the signal was ignored, to inherit that.
  signal(SIGXFSZ, SIG_IGN);
  // Only the soft limit is lowered. The hard one stays infinite, so a later call with
  // RLIM_INFINITY can lift the limit again.
  rlimit limit{bytes, RLIM_INFINITY};
  if (prlimit(process, RLIMIT_FSIZE, &limit, nullptr) != 0) throw std::runtime_error("no limit for the test");
}

/// A disk that takes names with other cases for the same, and stores them in lower case.
class CaselessDisk final : public LocalFiles {
 public:
  explicit CaselessDisk(std::string root) : root_(std::move(root)) {}
  // Only the part below the root changes, because the root's own name may have capitals that
  // really exist on the disk. With the root "/tmp/aB/", "/tmp/aB/Photos/1.JPG" becomes
  // "/tmp/aB/photos/1.jpg". Paths elsewhere stay as they are.
  std::string stored(const std::string& path) const {
    return path.starts_with(root_) ? root_ + lower_case(path.substr(root_.size())) : path;
  }

  // Like the overrides below, this maps the path and leaves the work to LocalFiles. An operation
  // that skipped the mapping would miss files stored under lower-case names.
  Task<FileResult<Attributes>> stat(std::string path) override { return LocalFiles::stat(stored(path)); }
  Task<FileResult<Attributes>> lstat(std::string path) override { return LocalFiles::lstat(stored(path)); }
  Task<FileResult<std::vector<Entry>>> list(std::string folder) override {
    return LocalFiles::list(stored(folder));
  }
  Task<FileResult<void>> make_folder(std::string path, Attributes attributes) override {
    return LocalFiles::make_folder(stored(path), attributes);
  }
  Task<FileResult<void>> remove_folder(std::string path) override {
    return LocalFiles::remove_folder(stored(path));
  }
  Task<FileResult<void>> remove(std::string path) override { return LocalFiles::remove(stored(path)); }
  void discard(const std::string& path) override { LocalFiles::discard(stored(path)); }
  Task<FileResult<void>> rename(std::string from, std::string to) override {
    return LocalFiles::rename(stored(from), stored(to));
  }
  Task<FileResult<void>> replace(std::string from, std::string to) override {
    return LocalFiles::replace(stored(from), stored(to));
  }
  Task<FileResult<std::unique_ptr<Source>>> read(std::string path, std::optional<uint64_t> size) override {
    return LocalFiles::read(stored(path), size);
  }
  Task<FileResult<std::unique_ptr<Sink>>> create(std::string path, Attributes attributes,
                                                 std::optional<uint64_t> size) override {
    return LocalFiles::create(stored(path), attributes, size);
  }
  Task<FileResult<void>> check_writable(std::string path) override {
    return LocalFiles::check_writable(stored(path));
  }
  Task<FileResult<bool>> copy_attributes(std::string from, std::string to) override {
    return LocalFiles::copy_attributes(stored(from), stored(to));
  }
  Task<FileResult<std::unique_ptr<Sink>>> overwrite(std::string path, uint64_t size) override {
    return LocalFiles::overwrite(stored(path), size);
  }

 private:
  std::string root_;
};

/// Likewise, but stores names as they are given. Renames nothing to a name that is taken.
struct CaseKeepingDisk final : LocalFiles {
  // The comparison also finds the file that is being renamed: from img.jpg to IMG.JPG is refused,
  // since img.jpg itself takes the name.
  Task<FileResult<void>> rename(std::string from, std::string to) override {
    for (auto& name : names_in(fs::path(to).parent_path()))
      if (lower_case(name) == lower_case(fs::path(to).filename().native()))
        co_return std::unexpected(FileFailure{FileFailure::Kind::unexplained, "Failure"});
    co_return co_await LocalFiles::rename(from, to);
  }
};

/// Two folders: a local one, and one that is accessed through a real SFTP server.
class FileTest : public test::CommandTest {
 protected:
  explicit FileTest(const ServerKind& kind = openssh) { start_server(kind); }

  // Can be called again in the middle of a test, after killing the server or to get one of another
  // kind. It replaces `server` and `remote`, but `sessions` keeps the old connection until the
  // test updates it.
  void start_server(const ServerKind& kind) {
    auto stream = std::make_unique<test::ProcessStream>(kind.command);
    // Must be read before the stream is moved into the client. Tests use it to kill the server or
    // to limit its files.
    server = stream->process();
    remote = std::make_shared<RemoteFiles>(run(wire::sftp::Client::start(std::move(stream))).value());
  }

  /// Runs a task on a file_strand().
  template <class T>
  T with_files(Task<T> task) {
    return run(rt::on(file_strand(), std::move(task)));
  }

  // Without a name, the result ends in a slash, so here() + "target" is a path in the folder.
  std::string here(std::string_view name = "") const { return (local_folder / name).string(); }
  std::string there(std::string_view name = "") const { return (remote_folder / name).string(); }

  test::TempFolder local_folder, remote_folder;
  pid_t server;
  std::shared_ptr<Files> remote;
};

/// Adds a transfer queue with the session "s".
class TransferTest : public FileTest {
 protected:
  explicit TransferTest(const ServerKind& kind = openssh, std::chrono::seconds longest_standstill = 60s)
      : FileTest(kind), longest_standstill(longest_standstill) {}
  void TearDown() override {
    queue.close();  // a paused transfer would never end
    FileTest::TearDown();
  }

  std::string upload(std::string_view from, std::string_view to, std::optional<ConflictPolicy> policy = {}) {
    return queue.add("s", TransferDirection::upload, {.local_path = here(from), .remote_path = there(to)},
                     policy);
  }
  // `from` is the name on the host and `to` the local one, the reverse of upload().
  std::string download(std::string_view from, std::string_view to,
                       std::optional<ConflictPolicy> policy = {}) {
    return queue.add("s", TransferDirection::download, {.local_path = here(to), .remote_path = there(from)},
                     policy);
  }

  // Searches the sessions in `sessions`, so a job of a session that has no entry there isn't found
  // and this throws.
  TransferJob job(const std::string& id) {
    for (auto& [session, files] : sessions)
      for (auto& job : queue.jobs(session))
        if (job.jobId == id) return job;
    throw std::runtime_error("no such job");
  }
  /// Waits until a job has one of these states, and returns it.
  TransferJob wait_for(const std::string& id, std::initializer_list<JobStatus> wanted) {
    while (std::ranges::find(wanted, job(id).status) == wanted.end()) context.run_one();
    return job(id);
  }
  // A conflict counts as an end, since the job then waits for an answer. A paused job doesn't, so
  // waiting for one here would go on until something resumes it.
  TransferJob finished(const std::string& id) {
    using enum JobStatus;
    return wait_for(id, {completed, failed, cancelled, conflict});
  }

  std::chrono::seconds longest_standstill;
  std::vector<bridge::Event> events_sent;
  bridge::Events events{[this](bridge::Event event) { events_sent.push_back(std::move(event)); }};
  std::map<std::string, std::shared_ptr<Files>> sessions{{"s", remote}};
  // files_of looks here instead of in `sessions` when it's asked for root's view. A session
  // without an entry gets a null pointer.
  std::map<std::string, std::shared_ptr<Files>> roots;  ///< of sessions that show root's view
  // An id in this set makes is_connected false but leaves the server running; tests that need it
  // dead kill it as well.
  std::set<std::string> lost;                           ///< sessions that have lost their connection
  // Declared last, as it refers to the members above: they exist before it and are destroyed after
  // it.
  TransferQueue queue{
      {.back_end = context.get_executor(),
       .events = events,
       .spawn = [this](Task<> task) { rt::spawn(context.get_executor(), std::move(task)); },
       .files_of = [this](auto& id, bool as_root) { return (as_root ? roots : sessions)[id]; },
       .is_connected = [this](auto& id) { return !lost.contains(id); },
       .longest_standstill = longest_standstill}};
};

}  // namespace vostel::sessions
