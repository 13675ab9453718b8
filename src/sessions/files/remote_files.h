/*
 * Declares the Files operations for a host on top of a shared SFTP client, with two optional
 * helpers beside it: a shell for checksums and an object for attributes that SFTP doesn't show.
 * Either helper may be null, so code that uses one has to test the pointer first. The calls that
 * return a Task give their outcome as a FileResult, while the two plain ones hand on to the client
 * or the helper and report nothing.
 */
#pragma once

#include "sessions/files/files.h"
#include "sessions/files/host_attributes.h"
#include "sessions/files/host_checksum.h"
#include "wire/sftp/client.h"

namespace vostel::sessions {

/// A host's files.
class RemoteFiles final : public Files {
 public:
  /// `shell` runs programs for checksums on the host, unless it `runs_none`. Then files are read back to
  /// check them, as without a shell. Without `attributes`, only what SFTP shows of a file can be copied.
  explicit RemoteFiles(std::shared_ptr<wire::sftp::Client> client,
                       std::shared_ptr<wire::ssh::Connection> shell = nullptr,
                       std::shared_ptr<HostAttributes> attributes = nullptr, bool runs_none = false)
      : client_(std::move(client)),
        shell_(shell ? std::make_shared<ChecksumShell>(std::move(shell), runs_none) : nullptr),
        attributes_(std::move(attributes)) {}

  Task<FileResult<Attributes>> stat(std::string path) override;
  Task<FileResult<Attributes>> lstat(std::string path) override;
  Task<FileResult<void>> set_attributes(std::string path, Attributes changes) override;
  Task<FileResult<std::string>> real_path(std::string path) override;
  Task<FileResult<std::string>> read_link(std::string path) override;
  Task<FileResult<std::vector<Entry>>> list(std::string folder) override;
  Task<FileResult<void>> make_folder(std::string path, Attributes attributes) override;
  Task<FileResult<void>> remove_folder(std::string path) override;
  Task<FileResult<void>> remove(std::string path) override;
  // Gives no result, so a caller such as run_transfer(), which discards leftovers before it
  // copies, can't learn from it whether the file is gone.
  void discard(const std::string& path) override { client_->discard(path); }
  Task<FileResult<void>> check_rename(std::string from, std::string to) override;
  Task<FileResult<void>> rename(std::string from, std::string to) override;
  /// Not supported by every server.
  Task<FileResult<void>> replace(std::string from, std::string to) override;
  Task<FileResult<std::unique_ptr<Source>>> read(std::string path, std::optional<uint64_t> size) override;
  Task<FileResult<std::unique_ptr<Sink>>> create(std::string path, Attributes attributes,
                                                 std::optional<uint64_t> size) override;
  Task<FileResult<void>> check_writable(std::string path) override;
  void expect_copying_attributes() override {
    // Without the helper there is nothing to prepare, so the call does nothing.
    if (attributes_) attributes_->expect();
  }
  Task<FileResult<bool>> copy_attributes(std::string from, std::string to) override;
  Task<FileResult<std::unique_ptr<Sink>>> overwrite(std::string path, uint64_t size) override;

 private:
  std::shared_ptr<wire::sftp::Client> client_;
  // Null if the constructor got no connection. With a connection and `runs_none` the object exists
  // all the same, so a pointer that isn't null doesn't mean that programs may run.
  std::shared_ptr<ChecksumShell> shell_;
  std::shared_ptr<HostAttributes> attributes_;
};

}  // namespace vostel::sessions
