#pragma once

#include "account/scope.h"
#include "connect/programs/program_room.h"
#include "connect/programs/root_access.h"
#include "sessions/files/files.h"

namespace vostel::sessions {

/// Copies attributes of a host's files that SFTP doesn't show, with programs on the host. What is asked for
/// while a script runs shares the next one. Any thread may use it.
class HostAttributes : public std::enable_shared_from_this<HostAttributes> {
 public:
  /// `root` is set if root works with the files.
  HostAttributes(account::Scope& scope, std::shared_ptr<connect::ProgramRoom> programs,
                 std::optional<connect::RootAccess> root);

  /// Starts the shell ahead, for a copy() that will probably follow. It ends soon if none does.
  void expect();
  /// See Files::copy_attributes(). Files below /proc are in a folder that root holds open while others may
  /// change it. For these, it follows no links.
  Task<FileResult<bool>> copy(std::string from, std::string to);

 private:
  struct Batch {
    std::string script, answers;
    std::string refusal = {};  ///< why sudo didn't run it, if its password has changed
    size_t size = 0;
    bool done = false;
  };
  Task<FileResult<bool>> add(std::string from, std::string to);
  void start();
  static Task<> run(std::shared_ptr<HostAttributes> self);
  Task<Result<connect::ScriptResult, connect::RemoteFailure>> run_next(
      std::shared_ptr<connect::Connection> connection);
  Task<std::string> next_script();
  void take_batch();

  std::weak_ptr<account::Scope> scope_;  ///< only for the back end's thread
  rt::Executor back_end_;
  std::shared_ptr<connect::ProgramRoom> programs_;
  std::optional<connect::RootAccess> root_;
  std::shared_ptr<Batch> next_ = std::make_shared<Batch>();
  std::shared_ptr<Batch> current_;  ///< null until the shell has started
  bool expects_ = false;
  bool running_ = false;
  bool useless_ = false;  ///< a script hung, or there was no room for it, so later files don't try
  rt::Signal changed_;
};

}  // namespace vostel::sessions
