#pragma once

#include "base/file.h"
#include "bridge/commands.h"
#include "rt/mutex.h"
#include "vault/backup/account_file.h"

namespace vostel::vault::backup {

/// What the backup commands share. It lives as long as the account's session.
class Backups {
 public:
  explicit Backups(fs::path data_folder) : data_folder_(std::move(data_folder)) {}

  Result<AccountFile> file_of(std::string user_id) const {
    return AccountFile::of(data_folder_, std::move(user_id));
  }
  void close() {}

  rt::Mutex running;  ///< lets only one automatic backup run at a time

 private:
  fs::path data_folder_;
};

/// Adds the commands that back up and restore the vault. Nothing runs on its own: the pages decide when.
void add_commands(bridge::Commands& commands);

}  // namespace vostel::vault::backup
