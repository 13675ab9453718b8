#pragma once

#include <functional>

#include "connect/programs/remote_command.h"
#include "rt/signal.h"

namespace vostel::sessions {

/// Copies attributes of a host's files that SFTP doesn't show, with programs on the host. What is asked for
/// while a script runs shares the next one. Any thread may use it.
class HostAttributes : public std::enable_shared_from_this<HostAttributes> {
 public:
  /// `launch` says how to run a script as the account that works with the files.
  using Launch = std::function<connect::Launcher()>;
  explicit HostAttributes(std::shared_ptr<wire::ssh::Connection> host, Launch launch = {});

  /// Starts the shell ahead, for a copy() that will probably follow. It ends soon if none does.
  void expect();
  /// See Files::copy_attributes(). Does nothing if the host can't do it.
  Task<bool> copy(std::string from, std::string to);

 private:
  struct Batch {
    std::string script, answers;
    size_t size = 0;
    bool done = false;
  };
  Task<bool> add(std::string from, std::string to);
  void start();
  static Task<> run(std::shared_ptr<HostAttributes> self);
  Task<std::string> next_script();
  void take_batch();

  std::shared_ptr<wire::ssh::Connection> host_;
  Launch launch_;
  rt::Executor strand_;
  std::shared_ptr<Batch> next_ = std::make_shared<Batch>();
  std::shared_ptr<Batch> current_;  ///< null until the shell has started
  bool expects_ = false;
  bool running_ = false;
  bool hangs_ = false;  ///< a script didn't end in time, so later files don't try
  rt::Signal changed_;
};

}  // namespace vostel::sessions
