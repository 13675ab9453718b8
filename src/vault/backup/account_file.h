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
  SealedKey authKey;  ///< the authentication key, under one that follows from the account's data key
  record::Nullable<std::string> lastDigest, lastFile;  ///< of the last one that was written
  std::optional<std::string> disk;  ///< where the disk with the folder is mounted, if it isn't the system's
};
BOOST_DESCRIBE_STRUCT(AutoConfig, (), (folder, enabledAt, recipient, authKey, lastDigest, lastFile, disk))

struct BackupConfig {
  uint32_t version = 1;
  record::Nullable<int64_t> lastBackupAt;
  record::Nullable<AutoConfig> auto_;  ///< none while they are off
};
BOOST_DESCRIBE_STRUCT(BackupConfig, (), (version, lastBackupAt, auto_))

/// What this device knows of an account's backups, in a small file. For the blocking pool.
class AccountFile {
 public:
  /// Refuses accounts whose id can't be part of a file's name.
  static Result<AccountFile> of(const fs::path& data_folder, std::string user_id);
  const std::string& user_id() const { return user_id_; }

  /// Nothing is known where there's no file or a damaged one. That a file can't be read is an error: whoever
  /// took it for nothing would turn the automatic backups off.
  Result<BackupConfig> read() const;

  /// Reads, changes and writes, one caller at a time; gives what is known now. A damaged file stays beside
  /// the new one.
  Result<BackupConfig> change(const std::function<void(BackupConfig&)>& change) const;

  /// Notes the time of a backup, unless a later one is known.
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

/// Writes a file with the folders above it, whole or not at all. The error tells the user which of both
/// failed.
Result<void> write_whole(const fs::path& path, std::string_view text);

}  // namespace vostel::vault::backup
