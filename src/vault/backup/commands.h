#pragma once

#include "base/file.h"
#include "desk/commands.h"
#include "rt/mutex.h"
#include "vault/backup/account_file.h"

namespace vostel::vault::backup {

/// What the backup commands share. Goes with the account.
class Backups {
 public:
  Backups(const rt::Executor& back_end, fs::path data_folder)
      : running(back_end), data_folder_(std::move(data_folder)) {}

  Result<AccountFile> file_of(std::string user_id) const {
    return AccountFile::of(data_folder_, std::move(user_id));
  }
  rt::Mutex running;  ///< one automatic backup at a time: its folder may take for ever
  void close() {}

 private:
  fs::path data_folder_;
};

/// The commands that back the vault up and bring it back. Nothing runs by itself: the pages say when.
void add_commands(desk::Commands& commands);

}  // namespace vostel::vault::backup
