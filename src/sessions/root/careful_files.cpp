#include "sessions/root/careful_files.h"

#include "sessions/files/names.h"
#include "sessions/root/root_scripts.h"

namespace vostel::sessions {
namespace {

std::unexpected<FileFailure> refused(std::string reason) {
  return std::unexpected(FileFailure{FileFailure::Kind::other, std::move(reason)});
}

std::string_view folder_of(std::string_view path) {
  return without_slashes(path.substr(0, name_begins(path)));
}

class CarefulFiles final : public Files {
 public:
  explicit CarefulFiles(std::shared_ptr<Files> files) : files_(std::move(files)) {}

  Task<FileResult<Attributes>> stat(std::string path) override { return files_->stat(std::move(path)); }
  Task<FileResult<Attributes>> lstat(std::string path) override { return files_->lstat(std::move(path)); }
  Task<FileResult<std::vector<Entry>>> list(std::string folder) override {
    return files_->list(std::move(folder));
  }
  Task<FileResult<std::unique_ptr<Source>>> read(std::string path, std::optional<uint64_t> size) override {
    return files_->read(std::move(path), size);
  }
  void discard(const std::string& path) override { files_->discard(path); }

  Task<FileResult<std::string>> real_path(std::string path) override {
    auto real = CO_TRY(co_await files_->real_path(path));
    if (real == path) co_return real;
    auto target = co_await files_->lstat(real);
    if (target && target->is_directory()) co_return real;
    auto link = CO_TRY(co_await files_->lstat(path));
    if (link.is_symlink() && link.owner && link.owner->uid == 0) co_return real;
    co_return refused("As root, a link that another account has made is not followed: " + path);
  }

  Task<FileResult<void>> make_folder(std::string path) override {
    CO_TRY(co_await check_folder(path));
    co_return co_await files_->make_folder(std::move(path));
  }
  Task<FileResult<void>> remove_folder(std::string path) override {
    CO_TRY(co_await check_folder(path));
    co_return co_await files_->remove_folder(std::move(path));
  }
  Task<FileResult<void>> remove(std::string path) override {
    CO_TRY(co_await check_folder(path));
    co_return co_await files_->remove(std::move(path));
  }
  Task<FileResult<void>> rename(std::string from, std::string to) override {
    CO_TRY(co_await check_folders(from, to));
    co_return co_await files_->rename(std::move(from), std::move(to));
  }
  Task<FileResult<void>> replace(std::string from, std::string to) override {
    CO_TRY(co_await check_folders(from, to));
    co_return co_await files_->replace(std::move(from), std::move(to));
  }
  Task<FileResult<std::unique_ptr<Sink>>> create(std::string path, Attributes attributes,
                                                 std::optional<uint64_t> size) override {
    CO_TRY(co_await check_folder(path));
    co_return co_await files_->create(std::move(path), attributes, size);
  }

  // These would follow a link.
  Task<FileResult<std::unique_ptr<Sink>>> overwrite(std::string path) override {
    co_return refused("As root, a file is only replaced as a whole, which is not possible here: " + path);
  }
  Task<FileResult<void>> set_attributes(std::string path, Attributes) override {
    co_return refused("As root, this is not changed by a path: " + path);
  }

 private:
  Task<FileResult<void>> check_folder(std::string path) {
    auto folder = folder_of(path);
    // Where a relative path begins, nobody else decides.
    if (folder.empty()) co_return FileResult<void>();
    auto real = CO_TRY(co_await files_->real_path(std::string(folder)));
    if (real != folder) co_return refused(std::string(folder_moved));
    co_return FileResult<void>();
  }
  Task<FileResult<void>> check_folders(std::string from, std::string to) {
    if (folder_of(from) != folder_of(to)) CO_TRY(co_await check_folder(from));
    co_return co_await check_folder(std::move(to));
  }

  std::shared_ptr<Files> files_;
};

}  // namespace

std::shared_ptr<Files> files_for_root(std::shared_ptr<Files> files) {
  return std::make_shared<CarefulFiles>(std::move(files));
}

}  // namespace vostel::sessions
