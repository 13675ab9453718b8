#include "sessions/root/files_for_root.h"

#include <mutex>

#include "sessions/files/names.h"
#include "sessions/files/put_file.h"
#include "sessions/files/side_by_side.h"
#include "sessions/root/held_folders.h"
#include "sessions/root/root_scripts.h"

namespace vostel::sessions {
namespace {

std::string_view folder_of(std::string_view path) {
  return without_slashes(path.substr(0, name_begins(path)));
}

/// Returns all folders on the path from one to another below it, including both.
std::vector<std::string> steps(const std::string& from, std::string_view below) {
  std::vector<std::string> folders{from + "/."};
  for (size_t end = 0; end < below.size();) {
    end = std::min(below.find('/', end + 1), below.size());
    folders.push_back(from + std::string(below.substr(0, end)));
  }
  return folders;
}

bool is_roots(const Attributes& found) { return found.owner && found.owner->uid == 0; }

/// Whether only root can change the entries of a folder.
bool is_closed(const Attributes& folder) {
  constexpr uint32_t others_write = 0022;
  return folder.is_directory() && is_roots(folder) && !(*folder.permissions & others_write);
}

/// Whether only root can move or replace `folder`, which is in `above`.
bool is_firm(const Attributes& folder, const Attributes& above) {
  constexpr uint32_t sticky = 01000;
  if (!folder.is_directory() || !above.is_directory() || !is_roots(above)) return false;
  return is_closed(above) || (*above.permissions & sticky && is_roots(folder));
}

/// Returns the index of the last folder that accounts other than root can move; 0 if there is none after the
/// first. A folder counts as firm only if all folders above it are.
Task<size_t> last_loose(std::shared_ptr<Files> files, std::vector<std::string> folders) {
  std::vector<FileResult<Attributes>> found(folders.size());
  std::vector<Task<>> questions;
  for (size_t i = 0; i < folders.size(); ++i) questions.push_back(into(found[i], files->lstat(folders[i])));
  co_await all_of(std::move(questions));
  size_t i = folders.size() - 1;
  while (i > 0 && found[i - 1] && found[i] && is_firm(*found[i], *found[i - 1])) --i;
  co_return i;
}

using Clock = std::chrono::steady_clock;

/// What is known about a folder's path.
struct Known {
  std::string loose;                          ///< the last folder on the path that other accounts can move
  std::weak_ptr<const std::string> way = {};  ///< into `loose`; only root can move the folders below that
  bool is_closed = false;                     ///< see is_closed()
  Clock::time_point since = Clock::now();
};

/// Recent results, so that a transfer doesn't check the same path for each file. A folder that only root can
/// move stays so unless root changes its owner or permissions. Any thread may use it.
class Recent {
 public:
  void add(const std::string& folder, Known known) {
    std::lock_guard lock(mutex_);
    if (known_.size() == most_) known_.clear();
    known_[folder] = std::move(known);
  }
  std::optional<Known> find(const std::string& folder) {
    std::lock_guard lock(mutex_);
    auto known = known_.find(folder);
    if (known == known_.end() || Clock::now() - known->second.since > std::chrono::seconds(5))
      return std::nullopt;
    return known->second;
  }

 private:
  static constexpr size_t most_ = 1000;
  std::mutex mutex_;
  std::map<std::string, Known> known_;
};

class FilesForRoot final : public Files {
 public:
  FilesForRoot(std::shared_ptr<Files> files, std::shared_ptr<wire::sftp::Client> client)
      : files_(std::move(files)), folders_(std::make_shared<HeldFolders>(std::move(client))) {}

  Task<FileResult<Attributes>> stat(std::string path) override { return files_->stat(std::move(path)); }
  Task<FileResult<Attributes>> lstat(std::string path) override { return files_->lstat(std::move(path)); }
  Task<FileResult<std::string>> read_link(std::string path) override {
    return files_->read_link(std::move(path));
  }
  bool may_follow(const Attributes& link) const override { return is_roots(link); }
  Task<FileResult<std::vector<Entry>>> list(std::string folder) override {
    return folders_->list(*files_, std::move(folder));
  }
  Task<FileResult<std::unique_ptr<Source>>> read(std::string path, std::optional<uint64_t> size) override {
    return files_->read(std::move(path), size);
  }
  /// Safe without a check, since it is only used for files with random names.
  void discard(const std::string& path) override { files_->discard(forget(path).entry(path)); }

  Task<FileResult<std::string>> real_path(std::string path) override {
    auto real = CO_TRY(co_await files_->real_path(path));
    if (real == path) co_return real;
    auto target = co_await files_->lstat(real);
    if (target && target->is_directory()) co_return real;
    auto link = CO_TRY(co_await files_->lstat(path));
    if (link.is_symlink() && may_follow(link)) co_return real;
    co_return other_failure("As root, vostel does not follow links that other users created: " + path);
  }

  Task<FileResult<void>> make_folder(std::string path, Attributes attributes) override {
    path = without_slashes(path);
    auto folder = CO_TRY(co_await enter(path));
    co_return co_await files_->make_folder(folder.entry(path), attributes);
  }
  Task<FileResult<void>> remove_folder(std::string path) override {
    auto folder = CO_TRY(co_await enter(path));
    co_return co_await files_->remove_folder(folder.entry(path));
  }
  Task<FileResult<void>> remove(std::string path) override {
    auto folder = CO_TRY(co_await enter(path));
    co_return co_await files_->remove(folder.entry(path));
  }
  Task<FileResult<void>> check_rename(std::string from, std::string to) override {
    return files_->check_rename(std::move(from), std::move(to));
  }
  Task<FileResult<void>> rename(std::string from, std::string to) override {
    return move(std::move(from), std::move(to), &Files::rename);
  }
  Task<FileResult<void>> replace(std::string from, std::string to) override {
    return move(std::move(from), std::move(to), &Files::replace);
  }
  Task<FileResult<std::unique_ptr<Sink>>> create(std::string path, Attributes attributes,
                                                 std::optional<uint64_t> size) override {
    auto folder = CO_TRY(co_await enter(path));
    if (folder.way && is_sibling(name_of(path))) {
      std::lock_guard lock(mutex_);
      unfinished_[path] = folder;
    }
    co_return co_await files_->create(folder.entry(path), attributes, size);
  }

  // These calls would follow a link. Allowed only where no other account can create one.
  Task<FileResult<void>> check_writable(std::string path) override {
    if (CO_TRY(co_await has_no_links_of_others(path))) co_return co_await files_->check_writable(path);
    co_return other_failure("As root, vostel does not open files in place: " + path);
  }
  void expect_copying_attributes() override { files_->expect_copying_attributes(); }
  Task<FileResult<bool>> copy_attributes(std::string from, std::string to) override {
    auto safe = co_await has_no_links_of_others(from);
    if (safe && *safe) co_return co_await files_->copy_attributes(std::move(from), std::move(to));
    auto folder = co_await folders_->open(std::string(folder_of(from)));
    if (!folder || !*folder) co_return false;
    // The path below /proc also tells the host not to follow links: see HostAttributes::copy().
    co_return co_await files_->copy_attributes(child_path(**folder, name_of(from)),
                                               child_path(**folder, name_of(to)));
  }
  /// Needed for mount points and hard links, which can't be replaced.
  Task<FileResult<std::unique_ptr<Sink>>> overwrite(std::string path, uint64_t size) override {
    if (CO_TRY(co_await has_no_links_of_others(path)))
      co_return co_await files_->overwrite(std::move(path), size);
    co_return other_failure("As root, vostel does not overwrite files in place: " + path);
  }
  Task<FileResult<void>> set_attributes(std::string path, Attributes) override {
    co_return other_failure("As root, vostel does not change this by path: " + path);
  }

 private:
  /// A folder that can't be swapped for another one while this exists.
  struct Entered {
    std::string path;  ///< the path by which to reach it; empty if its own path is safe
    SureWay way;
    std::string entry(const std::string& path) const {
      return this->path.empty() ? path : child_path(this->path, name_of(path));
    }
  };

  /// Whether only root can change the folder that has this entry, and the folders above it.
  Task<FileResult<bool>> has_no_links_of_others(std::string path) {
    if (!path.starts_with('/')) co_return false;
    auto known = CO_TRY(co_await look_at(std::string(folder_of(path))));
    co_return known.loose.empty() && known.is_closed;
  }

  /// Returns safe access to the folder that has this entry.
  Task<FileResult<Entered>> enter(std::string path) {
    std::string folder(folder_of(path));
    // A relative path without folders begins in the server's working folder, which no other account can
    // change.
    if (folder.empty()) co_return Entered();
    auto known = CO_TRY(co_await look_at(folder));
    if (known.loose.empty()) co_return Entered();
    auto below = folder.substr(known.loose.size());
    auto way = known.way.lock();
    if (!way || !co_await folders_->is_at(way, known.loose)) {
      way = CO_TRY(co_await folders_->open(known.loose));
      if (!way) {
        CO_TRY(co_await check_path(folder));
        co_return Entered();
      }
      // The folders below may have been replaced since they were checked. Checks them again through the held
      // folder.
      if (!below.empty() && co_await last_loose(files_, steps(*way, below)) > 0) {
        way = CO_TRY(co_await folders_->open(folder));
        known.loose = folder;
        below.clear();
      }
      known.way = way;
      recent_.add(folder, std::move(known));
    }
    co_return Entered{*way + below, way};
  }

  Task<FileResult<void>> move(std::string from, std::string to,
                              Task<FileResult<void>> (Files::*how)(std::string, std::string)) {
    auto target = CO_TRY(co_await enter(to));
    auto source = folder_of(from) == folder_of(to) ? target : CO_TRY(co_await enter(from));
    CO_TRY(co_await (*files_.*how)(source.entry(from), target.entry(to)));
    forget(from);
    co_return FileResult<void>();
  }

  /// Returns the folder in which an unfinished file was created.
  Entered forget(const std::string& path) {
    std::lock_guard lock(mutex_);
    auto taken = unfinished_.extract(path);
    return taken ? std::move(taken.mapped()) : Entered();
  }

  Task<FileResult<void>> check_path(std::string folder) {
    if (CO_TRY(co_await files_->real_path(folder)) != folder) co_return other_failure(folder_moved);
    co_return FileResult<void>();
  }
  /// Fails if the folder's path already leads elsewhere.
  Task<FileResult<Known>> look_at(const std::string& folder) {
    if (auto known = recent_.find(folder)) co_return std::move(*known);
    std::string above(folder_of(folder));
    auto known = recent_.find(above);
    auto path = known ? std::vector{above, folder} : steps("", folder);
    FileResult<void> checked;
    FileResult<Attributes> found;
    size_t last;
    std::vector<Task<>> questions;
    questions.push_back(into(checked, check_path(folder)));
    questions.push_back(into(found, files_->lstat(folder + "/.")));
    questions.push_back(into(last, last_loose(files_, path)));
    co_await all_of(std::move(questions));
    CO_TRY(std::move(checked));
    if (!known) known.emplace();
    known->is_closed = found && is_closed(*found);
    if (last > 0) known->loose = path[last];
    known->way.reset();
    recent_.add(folder, *known);
    co_return std::move(*known);
  }

  std::shared_ptr<Files> files_;
  std::shared_ptr<HeldFolders> folders_;
  Recent recent_;
  std::mutex mutex_;
  /// The folders of unfinished files. Other accounts may have moved them when the files are discarded.
  std::map<std::string, Entered> unfinished_;
};

}  // namespace

std::shared_ptr<Files> files_for_root(std::shared_ptr<Files> files,
                                      std::shared_ptr<wire::sftp::Client> client) {
  return std::make_shared<FilesForRoot>(std::move(files), std::move(client));
}

Task<bool> only_root_changes_folder_of(std::shared_ptr<Files> files, std::string path) {
  std::string folder(folder_of(path));
  auto found = co_await files->lstat(folder + "/.");
  if (!found || !is_closed(*found)) co_return false;
  co_return co_await last_loose(files, steps("", folder)) == 0;
}

}  // namespace vostel::sessions
