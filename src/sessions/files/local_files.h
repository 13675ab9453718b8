#pragma once

#include "base/descriptor.h"
#include "sessions/files/files.h"

namespace vostel::sessions {

/// This computer's files.
class LocalFiles : public Files {
 public:
  LocalFiles() = default;
  /// Follows no link below `root`, which must not be a link itself. For files whose names come from a host,
  /// and for folders that other accounts may change at the same time.
  explicit LocalFiles(std::string root);

  Task<FileResult<Attributes>> stat(std::string path) override;
  Task<FileResult<Attributes>> lstat(std::string path) override;
  Task<FileResult<void>> set_attributes(std::string path, Attributes changes) override;
  Task<FileResult<std::string>> real_path(std::string path) override;
  Task<FileResult<std::string>> read_link(std::string path) override;
  Task<FileResult<std::vector<Entry>>> list(std::string folder) override;
  Task<FileResult<void>> make_folder(std::string path, Attributes attributes) override;
  Task<FileResult<void>> remove_folder(std::string path) override;
  Task<FileResult<void>> remove(std::string path) override;
  void discard(const std::string& path) override;
  Task<FileResult<void>> rename(std::string from, std::string to) override;
  Task<FileResult<void>> replace(std::string from, std::string to) override;
  Task<FileResult<void>> flush(std::vector<std::string> paths) override;
  Task<FileResult<std::unique_ptr<Source>>> read(std::string path, std::optional<uint64_t> size) override;
  Task<FileResult<std::unique_ptr<Sink>>> create(std::string path, Attributes attributes,
                                                 std::optional<uint64_t> size) override;
  Task<FileResult<void>> check_writable(std::string path) override;
  Task<FileResult<bool>> copy_attributes(std::string from, std::string to) override;
  Task<FileResult<std::unique_ptr<Sink>>> overwrite(std::string path, uint64_t size) override;

  /// Ends when a single call to the system has taken at least this long: the drive may never respond.
  Task<> stuck(std::chrono::steady_clock::duration limit) const;

  /// Makes what is called from now on fail. May be called from any thread.
  void stop() { stopped_ = true; }
  bool stopped() const { return stopped_; }

 private:
  /// An entry of an open folder, as arguments for openat() and the like.
  struct FolderEntry {
    Descriptor opened;
    std::string name;
    int folder() const;
  };
  FileResult<FolderEntry> place(std::string_view path) const;
  FileResult<Attributes> look(const std::string& path, int flags) const;
  FileResult<std::unique_ptr<Sink>> open_sink(const std::string& path, int flags, unsigned mode);

  std::string root_;  ///< empty if links may be followed everywhere
  std::atomic<bool> stopped_ = false;
  std::shared_ptr<std::atomic<uint64_t>> calls_ = std::make_shared<std::atomic<uint64_t>>(0);
};

/// The result of a call that flushes something, which not every file system supports.
FileResult<void> flushed(int result);

/// Like renameat(), but never overwrites anything. Not every file system can do that atomically.
int rename_to_free_name(int from_folder, const char* from, int to_folder, const char* to);

}  // namespace vostel::sessions
