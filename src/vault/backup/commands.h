#pragma once

#include "base/file.h"
#include "desk/commands.h"
#include "rt/mutex.h"
#include "vault/backup/account_file.h"

namespace vostel::vault::backup {

/// What the backup commands share. Goes with the account.
class Backups {
 public:
  Backups(rt::Executor back_end, fs::path data_folder)
      : back_end_(std::move(back_end)), data_folder_(std::move(data_folder)) {}

  Result<AccountFile> file_of(std::string user_id) const {
    return AccountFile::of(data_folder_, std::move(user_id));
  }
  /// For one automatic backup at a time.
  std::shared_ptr<rt::Mutex> running() const { return running_; }
  /// The folder that they had may take for ever: nobody waits any more for what still runs there.
  void leave_folder() { running_ = std::make_shared<rt::Mutex>(back_end_); }
  void close() {}

 private:
  rt::Executor back_end_;
  std::shared_ptr<rt::Mutex> running_ = std::make_shared<rt::Mutex>(back_end_);
  fs::path data_folder_;
};

/// The commands that back the vault up and bring it back. Nothing runs by itself: the pages say when.
void add_commands(desk::Commands& commands);

}  // namespace vostel::vault::backup
