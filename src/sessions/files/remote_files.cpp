/*
 * Carries out file operations on a host through an SFTP client and turns the client's errors into
 * FileFailure. Where a full or read-only disk may be the cause, the result goes through
 * explained(), which may send one more request; elsewhere told() only translates it. create() and
 * overwrite() open a writer and wrap it in a RemoteSink, which takes the content by write() and
 * then compares the host's file with the expected checksum in holds(). The size given to create()
 * decides how that checksum is obtained.
 */
#include "sessions/files/remote_files.h"

#include "base/log.h"
#include "sessions/files/changes.h"
#include "sessions/files/checksum.h"
#include "sessions/files/names.h"
#include "sessions/files/put_file.h"
#include "sessions/files/read_back.h"
#include "sessions/files/side_by_side.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::sftp::manager"};

using wire::sftp::Failure;
using wire::sftp::Status;

// The size from which two more requests take no time that could be measured: see RemoteSource::change().
constexpr uint64_t worth_watching = 256 * 1024;
// The size from which a program on the host is worth starting: smaller files are read back sooner.
constexpr uint64_t worth_a_program = 2 * 1024 * 1024;
// The size from which it saves time to read a file back while it is still being written.
constexpr uint64_t worth_reading_early = 32 * 1024 * 1024;

// With less free space than this, a disk counts as full: the failed write may have been larger than the rest.
constexpr uint64_t nearly_nothing = 256 * 1024;
constexpr uint64_t read_only = 1;  // among a disk's flags

// The message of a listing that is too large is tested before the general failure status, so that
// it keeps its own kind even if it comes with that status. `unexplained` is left for a bare
// "Failure", `other` for the rest.
FileFailure::Kind kind_of(const Failure& failure) {
  using Kind = FileFailure::Kind;
  if (failure.is(Status::no_such_file)) return Kind::absent;
  if (failure.is(Status::permission_denied)) return Kind::refused;
  if (failure.is(Status::unsupported)) return Kind::unsupported;
  if (failure.kind == Failure::Kind::timed_out) return Kind::timed_out;
  if (failure.kind == Failure::Kind::channel) return Kind::lost;
  if (failure.kind == Failure::Kind::status && failure.message == wire::sftp::listing_too_large)
    return Kind::too_large;
  if (failure.is(Status::failure)) return Kind::unexplained;
  return Kind::other;
}

/// Turns an SFTP error into a FileFailure.
template <class T>
FileResult<T> told(std::expected<T, Failure> result) {
  return with_error(std::move(result),
                    [](const Failure& failure) { return FileFailure{kind_of(failure), failure.text()}; });
}

/// The same for a change at a path. SFTP has no status for a disk that is full or read-only, and servers only
/// report "Failure". So asks for the disk's state to find out.
template <class T>
Task<FileResult<T>> explained(std::shared_ptr<wire::sftp::Client> client, std::string path,
                              std::expected<T, Failure> result) {
  // Successes and errors that already name their cause pass without a further request.
  if (result || !result.error().is(Status::failure)) co_return told(std::move(result));
  // Asks about the part of the path before the name, since the file itself may not exist, for
  // example after a failed create().
  auto disk = co_await client->file_system(path.substr(0, name_begins(path)));
  if (disk && disk->flags & read_only) co_return other_failure("Read-only file system");
  // 50 free blocks of 4096 bytes are 204,800 bytes and count as full; 64 such blocks are 262,144
  // and don't.
  if (disk && disk->available_blocks * disk->fragment_size < nearly_nothing)
    co_return std::unexpected(FileFailure{FileFailure::Kind::no_space, "No space left on device"});
  // If the disk can't be queried or has room, the original error stands.
  co_return told(std::move(result));
}

// Reads a file and, if it is watched, tells whether its attributes changed between the first and
// the last look at it. An unwatched file reports no change, and so does one for which nothing was
// seen.
class RemoteSource final : public Source {
 public:
  RemoteSource(wire::sftp::FileReader file, bool is_watched)
      : file_(std::move(file)), is_watched_(is_watched) {
    if (is_watched) file_.watch();
  }
  Task<FileResult<size_t>> read(std::span<uint8_t> into) override {
    co_return told(co_await file_.read(into));
  }
  Task<Change> change() override {
    if (!is_watched_) co_return Change::none;
    auto seen = co_await file_.seen();
    co_return seen ? change_between(seen->first, seen->last) : Change::none;
  }
  Task<bool> has(uint64_t offset, ByteView bytes) override {
    // A failed read counts as "no", and so does a shorter one, since the lengths are compared too.
    // The length must fit into 32 bits.
    auto now = co_await file_.read_at(offset, uint32_t(bytes.size()));
    co_return now.has_value() && std::ranges::equal(*now, bytes);
  }

 private:
  wire::sftp::FileReader file_;
  bool is_watched_;
};

// Writes one file, either a new one from create() or an old one from overwrite(). The two differ
// in `is_new_`, which decides how the file is read back, and in `new_size_`, which makes the first
// write cut the old file off. `path_` must keep leading to the file, as errors are explained and
// some files reopened by it.
class RemoteSink final : public Sink {
 public:
  /// With `new_size`, a longer file is overwritten in place.
  RemoteSink(std::shared_ptr<wire::sftp::Client> client, std::string path, wire::sftp::FileWriter file,
             bool is_new, std::unique_ptr<HostChecksum> checksum = nullptr,
             std::unique_ptr<ReadBack> early = nullptr, std::optional<uint64_t> new_size = {})
      : client_(std::move(client)),
        path_(std::move(path)),
        file_(std::move(file)),
        is_new_(is_new),
        checksum_(std::move(checksum)),
        early_(std::move(early)),
        new_size_(new_size) {}

  Task<FileResult<void>> write(ByteView bytes) override {
    // `new_size_` is cleared by the first write, so later ones go straight to the file. The result
    // is explained only after both checksum helpers have learned the new size.
    auto written = new_size_ ? co_await shorten_and_write(bytes) : co_await file_.write(bytes);
    if (checksum_) co_await checksum_->grown(file_.written());
    if (early_) early_->grown(file_.written());
    co_return co_await with_reason(std::move(written));
  }
  Task<FileResult<void>> set_attributes(Attributes changes) override {
    co_return told(co_await file_.set_stat(changes));
  }
  Task<FileResult<void>> flush() override {
    // If nothing was written yet, the old file still has its old length. An empty write cuts it
    // off, so that replacing 10 bytes by an empty file leaves 0 bytes.
    if (new_size_) CO_TRY(co_await write({}));
    co_return co_await with_reason(co_await file_.flush());
  }
  bool stores_name() const override { return file_.can_flush(); }
  Task<FileResult<void>> close() override {
    // A second call succeeds without doing anything. read_back() may have closed the file before,
    // and sets the same flag.
    if (std::exchange(is_closed_, true)) co_return FileResult<void>();
    co_return co_await with_reason(co_await file_.close());
  }

  // Tries up to three ways, the full read last: a program on the host, the part read early, and
  // reading the whole file. A match ends the search, but only the full read can answer false,
  // because a mismatch in the first two just leads on to the next. An error other than a refused
  // permission is returned as a failure, not as false.
  Task<FileResult<bool>> holds(crypto::Digest sha256, Progress& progress) override {
    CO_TRY(co_await with_reason(co_await file_.settle()));
    // The host's shell may see other files than its SFTP server. So a different checksum proves nothing.
    if (checksum_) {
      // checksum_->finish() doesn't get `progress` and so can't count signs of life; the flag
      // marks that time.
      progress.is_silent = true;
      auto found = co_await checksum_->finish();
      progress.is_silent = false;
      if (found == sha256) co_return true;
    }
    // An empty result, from a read that broke off, equals no checksum and leads on to the full
    // read.
    if (early_ && co_await early_->finish(progress) == sha256) co_return true;
    auto found = co_await read_back(progress);
    // The user may be allowed to write to the file but not to read it.
    if (!found && found.error().is(Status::permission_denied)) co_return true;
    if (!found) log.error("[SFTP] compute_remote_hash: Failed to read remote file: {}", found.error().text());
    co_return CO_TRY(co_await explained(client_, path_, std::move(found))) == sha256;
  }

 private:
  using Found = std::expected<crypto::Digest, Failure>;

  /// Returns the checksum of the file as the host has it now.
  Task<Found> read_back(Progress& progress) {
    wire::sftp::FileReader file;
    // A new file is read through its open writer if that is possible. An old one is opened again
    // by its path, with its writer left open.
    if (is_new_ && file_.can_read_back()) {
      file = file_.read_back(0, file_.written());
    } else {
      // The new file is closed before it is opened by path. Setting the flag first keeps close()
      // from closing it twice, even if this attempt fails.
      if (is_new_ && !std::exchange(is_closed_, true)) CO_TRY(co_await file_.close());
      file = CO_TRY(co_await client_->open_reader(path_, file_.written()));
    }
    Checksum checksum;
    // The extra byte keeps the buffer from being empty for an empty file, as reading into no space
    // would look like the end. 10 written bytes give a buffer of 11, large files one of 131,072.
    Bytes buffer(std::min<uint64_t>(file_.written() + 1, 128 * 1024));
    while (size_t count = CO_TRY(co_await file.read(buffer))) {
      checksum.add(ByteView(buffer).first(count));
      ++progress.signs_of_life;
    }
    co_return checksum.finish();
  }

  /// Cuts the old file off and writes the first bytes at the same time, so that nobody sees a part of it. In
  /// this order, since some servers empty a file when its size is set.
  Task<std::expected<void, Failure>> shorten_and_write(ByteView bytes) {
    // Both results live in this coroutine, so it must wait for both tasks before it returns.
    std::expected<void, Failure> cut, written;
    std::vector<Task<>> both;
    // The exchange clears `new_size_` at once, so the file is cut only by this first write and not
    // again by flush().
    both.push_back(into(cut, file_.set_stat({.size = std::exchange(new_size_, std::nullopt)})));
    both.push_back(into(written, file_.write(bytes)));
    co_await all_of(std::move(both));
    // Once the file is cut, the result of the write alone counts, be it a success or an error.
    if (cut) co_return written;
    // Not every server can cut a file off.
    file_ = CO_TRY(co_await client_->open_writer(path_, wire::sftp::Write::replace));
    co_return co_await file_.write(bytes);
  }

  Task<FileResult<void>> with_reason(std::expected<void, Failure> result) {
    auto done = co_await explained(client_, path_, std::move(result));
    // Only an error that explained() couldn't attribute to the disk still has exactly this text,
    // so the hint never joins a known cause.
    if (!done && done.error().reason == "Failure")
      done.error().reason += ". A quota on the host may be exceeded";
    co_return done;
  }

  std::shared_ptr<wire::sftp::Client> client_;
  std::string path_;
  wire::sftp::FileWriter file_;
  bool is_new_, is_closed_ = false;
  std::unique_ptr<HostChecksum> checksum_;
  std::unique_ptr<ReadBack> early_;
  // Set only while an old file that may be longer still has to be cut to this size.
  std::optional<uint64_t> new_size_;
};

}  // namespace

Task<FileResult<Attributes>> RemoteFiles::stat(std::string path) {
  co_return told(co_await client_->stat(std::move(path)));
}

Task<FileResult<Attributes>> RemoteFiles::lstat(std::string path) {
  co_return told(co_await client_->lstat(std::move(path)));
}

Task<FileResult<void>> RemoteFiles::set_attributes(std::string path, Attributes changes) {
  co_return told(co_await client_->set_stat(std::move(path), changes));
}

Task<FileResult<std::string>> RemoteFiles::real_path(std::string path) {
  co_return told(co_await client_->real_path(std::move(path)));
}

Task<FileResult<std::string>> RemoteFiles::read_link(std::string path) {
  co_return told(co_await client_->read_link(std::move(path)));
}

Task<FileResult<std::vector<Entry>>> RemoteFiles::list(std::string folder) {
  co_return told(co_await client_->read_directory(std::move(folder)));
}

Task<FileResult<void>> RemoteFiles::make_folder(std::string path, Attributes attributes) {
  co_return co_await explained(client_, path, co_await client_->make_directory(path, attributes));
}

Task<FileResult<void>> RemoteFiles::remove_folder(std::string path) {
  co_return told(co_await client_->remove_directory(std::move(path)));
}

Task<FileResult<void>> RemoteFiles::remove(std::string path) {
  co_return co_await explained(client_, path, co_await client_->remove(path));
}

Task<FileResult<void>> RemoteFiles::check_rename(std::string from, std::string to) {
  // Without a shell the server can't be identified and is treated as OpenSSH, which skips both
  // checks below.
  std::string server = shell_ ? shell_->host->server_identification() : "OpenSSH";
  // A path that can be read as a link is one. Temporary siblings are exempt, which also saves the
  // request.
  if (server.contains("mod_sftp") && !is_sibling(name_of(from)) && co_await client_->read_link(from))
    co_return other_failure("The host would rename what the link leads to, not the link");
  // lstat() also finds a link that leads nowhere. Where a host ignores case, renaming "readme" to
  // "README" finds the file itself at the new path, which must not count as a conflict.
  if (!server.contains("OpenSSH") && co_await client_->lstat(to) &&
      !co_await changes_only_case(*this, from, to))
    co_return other_failure("File exists");
  co_return FileResult<void>();
}

Task<FileResult<void>> RemoteFiles::rename(std::string from, std::string to) {
  // `to` is passed on as a copy because explained() needs it to ask about the target's disk;
  // `from` isn't needed again.
  co_return co_await explained(client_, to, co_await client_->rename(std::move(from), to));
}

Task<FileResult<void>> RemoteFiles::replace(std::string from, std::string to) {
  co_return told(co_await client_->posix_rename(std::move(from), std::move(to)));
}

Task<FileResult<std::unique_ptr<Source>>> RemoteFiles::read(std::string path, std::optional<uint64_t> size) {
  auto file = CO_TRY(told(co_await client_->open_reader(std::move(path), size)));
  // An empty optional compares as less than any number, so a file of unknown size isn't watched.
  co_return std::make_unique<RemoteSource>(std::move(file), size > worth_watching);
}

Task<FileResult<std::unique_ptr<Sink>>> RemoteFiles::create(std::string path, Attributes attributes,
                                                            std::optional<uint64_t> size) {
  auto file = CO_TRY(co_await explained(
      client_, path, co_await client_->open_writer(path, wire::sftp::Write::create, attributes)));
  std::unique_ptr<HostChecksum> checksum;
  // At most one helper is made. With a usable shell, files above 2 MiB get the program; without
  // one, files above 32 MiB are read early if the writer allows it. So 10 MiB without a shell gets
  // neither, and holds() reads it in full at the end. An unknown size counts as 0.
  bool has_shell = shell_ && !shell_->is_useless;
  if (has_shell && size.value_or(0) > worth_a_program)
    checksum = std::make_unique<HostChecksum>(co_await rt::asio::this_coro::executor, shell_, path);
  std::unique_ptr<ReadBack> early;
  if (!has_shell && size.value_or(0) > worth_reading_early && file.can_read_back())
    early = std::make_unique<ReadBack>(co_await rt::asio::this_coro::executor, file);
  co_return std::make_unique<RemoteSink>(client_, std::move(path), std::move(file), true, std::move(checksum),
                                         std::move(early));
}

Task<FileResult<void>> RemoteFiles::check_writable(std::string path) {
  // Opens the file the way overwrite() does and drops the writer without writing anything, so only
  // the host's answer to the opening counts.
  CO_TRY(told(co_await client_->open_writer(std::move(path), wire::sftp::Write::update)));
  co_return FileResult<void>();
}

Task<FileResult<bool>> RemoteFiles::copy_attributes(std::string from, std::string to) {
  // False means that nothing was copied because there is no means to do so; it isn't an error.
  if (!attributes_) co_return false;
  co_return co_await attributes_->copy(std::move(from), std::move(to));
}

Task<FileResult<std::unique_ptr<Sink>>> RemoteFiles::overwrite(std::string path, uint64_t size) {
  auto file = CO_TRY(told(co_await client_->open_writer(path, wire::sftp::Write::update)));
  auto old = co_await client_->stat(path);
  // If the old size can't be found out, the file counts as longer, since a needless cut does no
  // harm but leftover bytes would. Replacing 100 bytes by 60 passes on 60; replacing 60 by 60
  // passes on nothing.
  bool is_longer = !old || old->size.value_or(UINT64_MAX) > size;
  co_return std::make_unique<RemoteSink>(client_, path, std::move(file), false, nullptr, nullptr,
                                         is_longer ? std::optional(size) : std::nullopt);
}

}  // namespace vostel::sessions
