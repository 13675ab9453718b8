/*
 * Fetches a host's file into a private folder of its own, and later tells from a note beside it
 * whether the copy may go. The note is written twice: without a checksum before the download, and
 * with the checksum of the host's content after it. To judge a copy, its own checksum is compared
 * with the noted one, and equal means that the host has everything. The functions that look
 * through many folders skip those whose note is missing or unreadable, so such folders stay.
 */
#include "sessions/files/edit_copy.h"

#include <fcntl.h>
#include <sys/file.h>

#include <fstream>

#include "base/descriptor.h"
#include "base/encoding.h"
#include "base/log.h"
#include "base/random.h"
#include "record/record.h"
#include "sessions/files/checksum.h"
#include "sessions/files/listing.h"
#include "sessions/files/local_files.h"
#include "sessions/files/names.h"
#include "sessions/files/page_path.h"
#include "sessions/files/put_file.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::sftp::watcher"}, manager_log{"vostel_lib::sftp::manager"};

constexpr uint64_t MiB = 1024 * 1024;
constexpr uint64_t largest_copy = 512 * MiB;

constexpr const char* note_name = ".vostel-copy.json";
struct Note {
  std::string userId;
  PagePath remotePath;
  std::optional<std::string> onHost;  ///< the checksum of the host's file; none until the copy is complete
};
BOOST_DESCRIBE_STRUCT(Note, (), (userId, remotePath, onHost))

SftpResult<void> write(const Note& note, const fs::path& folder) {
  auto written = write_file(folder / note_name, as_bytes(record::to_text(note)));
  if (!written) return io_error(written.error().reason);
  return {};
}

Result<Note> read_note(const fs::path& folder) {
  constexpr size_t longest_note = 64 * 1024;
  auto text = TRY(read_file(folder / note_name, longest_note));
  return record::from_json<Note>(TRY(record::parse_strict(as_text(text))));
}

// The note doesn't hold the copy's name, so it is worked out again from the remote path. Copies
// from earlier runs are found only as long as make_local_file_name() gives the same names.
fs::path copy_in(const fs::path& folder, const Note& note) {
  return folder / make_local_file_name(note.remotePath.bytes);
}

/// Returns the copy in a folder, unless the host has all that the user has saved there.
std::optional<UnsavedCopy> unsaved_in(const fs::path& folder, const Note& note) {
  // Without a checksum the download never finished, so the user can't have worked on the copy.
  if (!note.onHost) return std::nullopt;
  auto copy = copy_in(folder, note);
  auto content = checksum_of(copy);
  std::error_code error;
  // A copy that exists but can't be read counts as changed, so that it is kept. One that is gone
  // has nothing to lose.
  bool has_changes = content ? note.onHost != to_hex(*content) : fs::exists(copy, error);
  if (!has_changes && !has_company(copy)) return std::nullopt;
  return UnsavedCopy{copy, note.userId, note.remotePath.bytes, has_changes};
}

// Reads the whole file only to hash it, and keeps no more than one piece in memory. A read of 0
// bytes is the end.
Task<FileResult<crypto::Digest>> content_on_host(Files& remote, std::string path,
                                                 std::optional<uint64_t> size) {
  auto file = CO_TRY(co_await remote.read(std::move(path), size));
  Checksum checksum;
  Bytes piece(128 * 1024);
  while (size_t count = CO_TRY(co_await file->read(piece))) checksum.add(ByteView(piece).first(count));
  co_return checksum.finish();
}

SftpError too_large(const std::string& path) {
  return {SftpError::Kind::invalid_input,
          fmt::format("{} is larger than {} MiB and cannot be opened this way.", path, largest_copy / MiB)};
}

/// Reads a file, and fails when it gets too large.
class Fetched final : public Source {
 public:
  explicit Fetched(std::unique_ptr<Source> source) : source_(std::move(source)) {}

  Task<FileResult<size_t>> read(std::span<uint8_t> into) override {
    size_t count = CO_TRY(co_await source_->read(into));
    size_ += count;
    // Counts what really arrives, because the host's file may grow or its size be unknown. Exactly
    // 512 MiB still passes.
    if (size_ > largest_copy) co_return std::unexpected(FileFailure{FileFailure::Kind::too_large, {}});
    co_return count;
  }

 private:
  std::unique_ptr<Source> source_;
  uint64_t size_ = 0;
};

// A failure to open gets its prefix both in the log and on the page, a failure to read only in the
// log.
SftpError describe(PutError error, const std::string& remote_path) {
  if (error.cause.kind == FileFailure::Kind::too_large) return too_large(remote_path);
  std::string_view before = error.step == PutError::Step::open ? "Failed to open remote file: " : "";
  bool was_reading = error.step == PutError::Step::read;
  manager_log.error("[SFTP] open_with_external: {}{}", was_reading ? "Failed to read remote file: " : before,
                    error.cause.reason);
  return {SftpError::Kind::io, std::string(before) + error.cause.reason};
}

}  // namespace

// Resolves only the folder at first and keeps the last name, so that follow_links() still sees a
// link there. If the folder can't be resolved, `path` stays as given. When follow_links() returns
// false, stat() gives the attributes, which are then those of a link's target.
Task<FileResult<Attributes>> find_real_file(std::shared_ptr<Files> remote, std::string& path) {
  // Root follows no links to folders when the file is saved.
  if (auto folder = co_await remote->real_path(path.substr(0, name_begins(path))))
    path = child_path(*folder, name_of(path));
  auto found = co_await remote->lstat(path);
  if (co_await follow_links(*remote, path, found)) co_return found;
  co_return co_await remote->stat(path);
}

Task<SftpResult<EditCopy>> fetch_edit_copy(std::shared_ptr<Files> remote, std::string remote_path,
                                           fs::path folder, std::string user_id,
                                           std::shared_ptr<Progress> progress) {
  EditCopy copy{.path = folder / make_local_file_name(remote_path),
                .user_id = std::move(user_id),
                .remote_path = remote_path,
                .real_path = remote_path};
  // A failure here doesn't end the fetch: the attributes stay empty, and reading the file decides
  // whether it can be opened.
  if (auto found = co_await find_real_file(remote, copy.real_path)) copy.on_host = *found;
  auto& [size, owner, permissions, times] = copy.on_host;
  if (permissions && !copy.on_host.is_regular()) co_return invalid_input(std::string(not_a_file));
  // Saves a download that Fetched would break off anyway.
  if (size > largest_copy) co_return std::unexpected(too_large(remote_path));

  // The folders are made from the outside in, since each is the parent of the next.
  auto session_folder = folder.parent_path();
  for (auto& each : {session_folder.parent_path(), session_folder, folder})
    if (auto made = make_private_folder(each); !made) co_return io_error(made.error().reason);
  // Goes before the download, so that after a crash in the middle unsaved_in() sees an incomplete
  // copy and not unsaved work.
  CO_TRY(write({copy.user_id, {remote_path}, {}}, folder));

  auto open = [&]() -> Task<FileResult<std::unique_ptr<Source>>> {
    co_return std::make_unique<Fetched>(CO_TRY(co_await remote->read(copy.real_path, size)));
  };
  // The copy's owner can read and write it whatever the host says, and execute bits are dropped:
  // 0755 becomes 0644, and 0444 also becomes 0644.
  auto put = co_await put_file(
      std::make_shared<LocalFiles>(),
      {.content = open,
       .size = size,
       .path = copy.path,
       .sibling = sibling_of(copy.path.native()),
       .permissions = 0600 | (permissions.value_or(0) & 0666)},  // for uploads as a new file
      std::move(progress));
  if (!put) {
    remove_edit_copy(copy.path);
    co_return std::unexpected(describe(std::move(put.error()), remote_path));
  }
  copy.content = *put;
  // From here on the note vouches for a complete copy, and any difference from its checksum is the
  // user's work.
  CO_TRY(write_note(copy));
  co_return copy;
}

Task<FileResult<HostFile>> look_at_host(std::shared_ptr<Files> remote, EditCopy copy) {
  auto& last = copy.on_host;
  auto found = CO_TRY(co_await remote->stat(copy.real_path));
  // Times must be known on both sides. Size alone proves nothing, so without them the file is read
  // again.
  bool is_same =
      found.size == last.size && found.times && last.times && found.times->modified == last.times->modified;
  if (is_same) co_return HostFile{found, copy.content};
  co_return HostFile{found, CO_TRY(co_await content_on_host(*remote, copy.real_path, found.size))};
}

std::optional<crypto::Digest> checksum_of(const fs::path& file) {
  std::ifstream in(file, std::ios::binary);
  if (!in) return std::nullopt;
  Checksum checksum;
  std::vector<char> piece(128 * 1024);
  // The last piece is usually short, which makes read() fail although it has bytes. A file of 300
  // KiB comes as 128, 128 and 44 KiB, and gcount() saves the 44.
  while (in.read(piece.data(), std::streamsize(piece.size())) || in.gcount() > 0)
    checksum.add(as_bytes(std::string_view(piece.data(), size_t(in.gcount()))));
  return checksum.finish();
}

SftpResult<void> write_note(const EditCopy& copy) {
  return write({copy.user_id, {copy.remote_path}, to_hex(copy.content)}, copy.path.parent_path());
}

void remove_note(const fs::path& copy) {
  std::error_code error;
  fs::remove(copy.parent_path() / note_name, error);
}

bool has_company(const fs::path& copy) {
  return std::ranges::any_of(paths_in(copy.parent_path()), [&](const fs::path& path) {
    std::string name = path.filename();  // hidden files and backups are the program's own
    return path != copy && !name.starts_with('.') && !name.ends_with('~');
  });
}

bool is_in_use(const fs::path& copy) {
  Descriptor folder(::open(copy.parent_path().c_str(), O_RDONLY | O_CLOEXEC));
  // A folder that is gone can't be in use. Any other failure to open it counts as in use, so that
  // the copy is kept.
  if (folder < 0) return errno != ENOENT;
  // Asks for the lock without waiting: EWOULDBLOCK means that someone else holds it. If it is
  // free, this call takes it only until the descriptor is closed.
  return ::flock(folder, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
}

void remove_edit_copy(const fs::path& copy) {
  std::error_code error;
  if (fs::remove(copy, error))
    log.debug("[FileWatcher] cleanup: removed temp file {}", copy.string());
  else if (error)
    log.warn("[FileWatcher] cleanup: failed to remove: {}", error.message());
  // Programs may have left files of their own beside the copy, such as a lock file.
  fs::remove_all(copy.parent_path(), error);
  // Removes the session's folder only if it is empty, so the session's other copies stay.
  fs::remove(copy.parent_path().parent_path(), error);
}

std::vector<fs::path> find_copy_folders(const fs::path& folder) {
  std::vector<fs::path> found;
  for (auto& session : paths_in(folder)) std::ranges::move(paths_in(session), std::back_inserter(found));
  return found;
}

std::vector<UnsavedCopy> find_unsaved_copies(const fs::path& folder, const std::string& user_id) {
  std::vector<UnsavedCopy> found;
  for (auto& each : find_copy_folders(folder)) {
    auto note = read_note(each);
    if (!note || note->userId != user_id) continue;
    if (auto unsaved = unsaved_in(each, *note)) found.push_back(std::move(*unsaved));
  }
  return found;
}

Result<void> remove_edit_copies(const fs::path& folder, const std::string& user_id) {
  Result<void> result;
  for (auto& each : find_copy_folders(folder)) {
    auto note = read_note(each);
    if (!note || note->userId != user_id) continue;
    std::error_code error;
    fs::remove_all(each, error);
    // Goes on with the other copies after a failure. The last failure is the one reported.
    if (error) result = fail("Some edited copies of files could not be deleted: " + error.message());
    fs::remove(each.parent_path(), error);
  }
  return result;
}

std::vector<UnsavedCopy> clear_edit_copies(const std::vector<fs::path>& copy_folders) {
  std::vector<UnsavedCopy> found;
  for (auto& folder : copy_folders) {
    auto note = read_note(folder);
    if (!note) continue;
    // The order matters: unsaved work is returned even if the copy is in use. A copy in use
    // without such work is neither returned nor removed.
    if (auto unsaved = unsaved_in(folder, *note))
      found.push_back(std::move(*unsaved));
    else if (auto copy = copy_in(folder, *note); !is_in_use(copy))
      remove_edit_copy(copy);
  }
  return found;
}

std::string make_local_file_name(std::string_view remote_path) {
  std::string name(cut_name(name_of(remote_path), longest_name));
  for (size_t at = 0; at < name.size(); ++at) {
    auto byte = uint8_t(name[at]);
    // The control characters above ASCII are two bytes in UTF-8.
    bool is_second_half = byte == 0xC2 && at + 1 < name.size() && uint8_t(name[at + 1]) < 0xA0;
    if (is_second_half) name.erase(at + 1, 1);
    if (is_second_half || byte < 0x20 || byte == 0x7F || std::string_view("\"*:<>?\\|").contains(name[at]))
      name[at] = '_';
  }
  // "." and ".." would mean folders and not a file in one. Other names only have characters
  // replaced: "a:b?.txt" becomes "a_b_.txt".
  return name.empty() || name == "." || name == ".." ? "file" : name;
}

}  // namespace vostel::sessions
