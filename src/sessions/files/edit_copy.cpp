#include "sessions/files/edit_copy.h"

#include <fstream>

#include "base/encoding.h"
#include "base/log.h"
#include "base/random.h"
#include "sessions/files/checksum.h"
#include "sessions/files/local_files.h"
#include "sessions/files/names.h"
#include "sessions/files/put_file.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::sftp::watcher"};

constexpr uint64_t MiB = 1024 * 1024;
constexpr uint64_t largest_copy = 512 * MiB;
constexpr size_t key_digits = 32, checksum_digits = 16;

SftpError too_large(const std::string& path) {
  return {SftpError::Kind::invalid_input,
          fmt::format("{} is larger than {} MiB and cannot be opened this way.", path, largest_copy / MiB)};
}

std::string checksum_key(const crypto::Digest& content) { return to_hex(content).substr(0, checksum_digits); }

/// Passes a file on until it gets too large, and keeps its checksum.
class Fetched final : public Source {
 public:
  struct Seen {
    Checksum checksum;
    uint64_t size = 0;
  };
  Fetched(std::unique_ptr<Source> source, std::shared_ptr<Seen> seen)
      : source_(std::move(source)), seen_(std::move(seen)) {}

  Task<FileResult<size_t>> read(std::span<uint8_t> into) override {
    size_t count = CO_TRY(co_await source_->read(into));
    seen_->checksum.add(into.first(count));
    seen_->size += count;
    if (seen_->size > largest_copy) co_return std::unexpected(FileFailure{FileFailure::Kind::too_large, {}});
    co_return count;
  }

 private:
  std::unique_ptr<Source> source_;
  std::shared_ptr<Seen> seen_;
};

SftpError describe(PutError error, const std::string& remote_path) {
  if (error.cause.kind == FileFailure::Kind::too_large) return too_large(remote_path);
  std::string_view before = error.step == PutError::Step::open ? "Failed to open remote file: " : "";
  return {SftpError::Kind::io, std::string(before) + error.cause.reason};
}

}  // namespace

Task<SftpResult<EditCopy>> fetch_edit_copy(std::shared_ptr<Files> remote, std::string remote_path,
                                           fs::path session_folder) {
  std::optional<uint64_t> size;
  Attributes on_host;
  if (auto found = co_await remote->stat(remote_path)) {
    on_host = *found;
    if (found->permissions && !found->is_regular()) co_return invalid_input(std::string(not_a_file));
    size = found->size;
    if (size > largest_copy) co_return std::unexpected(too_large(remote_path));
  }
  fs::path new_folder = session_folder / random_hex();
  for (auto& folder : {session_folder.parent_path(), session_folder, new_folder})
    if (auto made = make_private_folder(folder); !made) co_return io_error(made.error().reason);

  auto seen = std::make_shared<Fetched::Seen>();
  auto open = [&]() -> Task<FileResult<std::unique_ptr<Source>>> {
    *seen = {};
    co_return std::make_unique<Fetched>(CO_TRY(co_await remote->read(remote_path, size)), seen);
  };
  std::string name = make_local_file_name(remote_path);
  std::string path = new_folder / name;
  auto put = co_await put_file(std::make_shared<LocalFiles>(),
                               {.content = open,
                                .size = size,
                                .path = path,
                                .sibling = sibling_of(path),
                                .permissions = 0600,
                                .wait_for_disk = false},
                               std::make_shared<Progress>());
  std::error_code error;
  if (!put) {
    fs::remove(new_folder, error);
    co_return std::unexpected(describe(std::move(put.error()), remote_path));
  }
  auto content = seen->checksum.finish();
  fs::path folder = session_folder / (checksum_key(content) + to_hex(random_array<8>()));
  fs::rename(new_folder, folder, error);
  if (error) co_return io_error(error.message());
  co_return EditCopy{folder / name, content, on_host};
}

std::optional<crypto::Digest> checksum_of(const fs::path& file) {
  std::ifstream in(file, std::ios::binary);
  if (!in) return std::nullopt;
  Checksum checksum;
  std::vector<char> piece(128 * 1024);
  while (in.read(piece.data(), std::streamsize(piece.size())) || in.gcount() > 0)
    checksum.add(as_bytes(std::string_view(piece.data(), size_t(in.gcount()))));
  return checksum.finish();
}

void remove_edit_copy(const fs::path& copy) {
  std::error_code error;
  if (fs::remove(copy, error))
    log.debug("[FileWatcher] cleanup: removed temp file {}", copy.string());
  else if (error)
    log.warn("[FileWatcher] cleanup: failed to remove: {}", error.message());
  // Programs may have left things of their own beside it, as a lock.
  fs::remove_all(copy.parent_path(), error);
  fs::remove(copy.parent_path().parent_path(), error);
}

void clear_edit_copies(const std::vector<fs::path>& session_folders) {
  for (auto& session : session_folders)
    for (auto& copy : paths_in(session))
      for (auto& file : paths_in(copy)) {
        auto key = copy.filename().string();
        auto content = checksum_of(file);
        if (key.size() == key_digits && content && key.starts_with(checksum_key(*content)))
          remove_edit_copy(file);
      }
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
  return name.empty() || name == "." || name == ".." ? "file" : name;
}

}  // namespace vostel::sessions
