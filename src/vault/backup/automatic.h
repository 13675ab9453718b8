#pragma once

#include "vault/backup/account_file.h"
#include "vault/backup/dated_files.h"
#include "vault/backup/export.h"

/// Backups that need no password: they are sealed for a recipient whose key only the password opens. All here
/// is for the blocking pool, as the folder may be far away.
namespace vostel::vault::backup {

/// Turns automatic backups on, or on anew. `authentication_key` is the one that the recipient was made with.
Result<BackupConfig> enable(const AccountFile& account, const fs::path& folder, Recipient recipient,
                            const crypto::Key32& authentication_key, const crypto::Key32& data_key,
                            int64_t now);

struct AutoBackupRunResult {
  bool written;
  record::Nullable<std::string> fileName;
  record::Nullable<int64_t> lastBackupAt;
};
BOOST_DESCRIBE_STRUCT(AutoBackupRunResult, (), (written, fileName, lastBackupAt))

/// When a run happens.
struct Moment {
  int64_t now;  ///< in milliseconds since the Unix epoch
  Date today;   ///< of the user's clock
};

/// Writes today's backup unless nothing has changed since the last one, and removes old ones.
Result<AutoBackupRunResult> run(const AccountFile& account, const VaultExport& vault,
                                const crypto::Key32& data_key, const BackupContents& contents, Moment moment);

}  // namespace vostel::vault::backup
