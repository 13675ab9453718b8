#pragma once

#include "base/file.h"
#include "desk/commands.h"
#include "rt/mutex.h"
#include "vault/backup/account_file.h"

namespace vostel::vault::backup {

/// What the backup commands share. It lives as long as the account's session.
class Backups {
 public:
  Backups(rt::Executor back_end, fs::path data_folder)
      : back_end_(std::move(back_end)), data_folder_(std::move(data_folder)) {}

  Result<AccountFile> file_of(std::string user_id) const {
    return AccountFile::of(data_folder_, std::move(user_id));
  }
  /// Lets only one automatic backup run at a time.
  std::shared_ptr<rt::Mutex> running() const { return running_; }
  /// Called when automatic backups are turned on, also with another folder. A run on the previous folder may
  /// hang forever, so new ones no longer wait for it.
  void leave_folder() { running_ = std::make_shared<rt::Mutex>(back_end_); }
  void close() {}

 private:
  rt::Executor back_end_;
  std::shared_ptr<rt::Mutex> running_ = std::make_shared<rt::Mutex>(back_end_);
  fs::path data_folder_;
};

/// Adds the commands that back up and restore the vault. Nothing runs on its own: the pages decide when.
void add_commands(desk::Commands& commands);

}  // namespace vostel::vault::backup
