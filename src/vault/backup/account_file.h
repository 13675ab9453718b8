#pragma once

#include <functional>

#include "base/file.h"
#include "vault/backup/file.h"

namespace vostel::vault::backup {

/// What automatic backups of an account need.
struct AutoConfig {
  std::string folder;
  int64_t enabledAt;
  Recipient recipient;
  SealedKey authKey;                                   ///< sealed under a key derived from the data key
  record::Nullable<std::string> lastDigest, lastFile;  ///< of the last backup that was written
  std::optional<std::string> disk;                     ///< its mount point; none for the system's disk
  std::optional<std::string> fileDigest;               ///< of the last file, as it was written
};
BOOST_DESCRIBE_STRUCT(AutoConfig, (),
                      (folder, enabledAt, recipient, authKey, lastDigest, lastFile, disk, fileDigest))

struct BackupConfig {
  uint32_t version = 1;
  record::Nullable<int64_t> lastBackupAt;
  record::Nullable<AutoConfig> auto_;  ///< null while automatic backups are off
};
BOOST_DESCRIBE_STRUCT(BackupConfig, (), (version, lastBackupAt, auto_))

/// What this device has stored about an account's backups, in a small file. For the blocking pool.
class AccountFile {
 public:
  /// Fails if the account's id can't be part of a file name.
  static Result<AccountFile> of(const fs::path& data_folder, std::string user_id);
  const std::string& user_id() const { return user_id_; }

  /// Returns an empty configuration when the file is missing or damaged. An unreadable file is an error:
  /// treated as missing, it would turn the automatic backups off.
  Result<BackupConfig> read() const;

  /// Reads, changes and writes the file, one caller at a time, and returns the new configuration. A damaged
  /// file is kept beside the new one.
  Result<BackupConfig> change(const std::function<void(BackupConfig&)>& change) const;

  /// Stores the time of a backup, unless a later one is stored.
  Result<void> record_backup(int64_t time) const;

 private:
  AccountFile(fs::path path, std::string user_id) : path_(std::move(path)), user_id_(std::move(user_id)) {}
  struct Found {
    BackupConfig config;
    bool damaged = false;
  };
  Result<Found> load() const;

  fs::path path_;
  std::string user_id_;
};

/// Writes a file and creates the folders above it. The file is written completely or not at all. The error
/// says whether the folder or the file failed.
Result<void> write_whole(const fs::path& path, std::string_view text);

}  // namespace vostel::vault::backup
