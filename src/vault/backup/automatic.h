#pragma once

#include "vault/backup/account_file.h"
#include "vault/backup/dated_files.h"
#include "vault/backup/export.h"

/// Backups without asking for the password: they are sealed for a recipient whose key only the password
/// opens. All functions are for the blocking pool, as the folder may be on a network share.
namespace vostel::vault::backup {

/// Turns automatic backups on, or replaces their settings. `authentication_key` is the one that the recipient
/// was created with.
Result<BackupConfig> enable(const AccountFile& account, const fs::path& folder, Recipient recipient,
                            const crypto::Key32& authentication_key, const crypto::Key32& data_key,
                            int64_t now);

struct AutoBackupRunResult {
  bool written;
  record::Nullable<std::string> fileName;
  record::Nullable<int64_t> lastBackupAt;
};
BOOST_DESCRIBE_STRUCT(AutoBackupRunResult, (), (written, fileName, lastBackupAt))

/// The time of a run.
struct Moment {
  int64_t now;  ///< in milliseconds since the Unix epoch
  Date today;   ///< in the user's time zone
};

/// Writes today's backup unless nothing has changed since the last one, and deletes old ones.
Result<AutoBackupRunResult> run(const AccountFile& account, const VaultExport& vault,
                                const crypto::Key32& data_key, const BackupContents& contents, Moment moment);

}  // namespace vostel::vault::backup
