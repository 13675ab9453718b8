#pragma once

#include "agents/tools/command_run.h"
#include "agents/tools/connections.h"
#include "sessions/files/files.h"

namespace vostel::agents {

/// What an agent does with the files of a host, over an open channel. If the channel fails, the connection
/// drops it.
struct FileActions {
  std::shared_ptr<AgentConnection> connection;
  SftpClient client;
  /// Where the login user's channel belongs while other calls use another one.
  mutable AgentConnection::FileChannel* place = nullptr;
  /// Held while other calls wait for root's channel, since another one could need sudo's password again.
  std::optional<rt::Mutex::Lock> alone = {};

  static constexpr size_t most_bytes = 1 << 20;  ///< per call

  /// Fails if the path exists and isn't a regular file. Opening a pipe could block the channel forever, for
  /// all its users. So could reading a file that the system generates, such as /proc/kmsg. These have no
  /// size, so for files without one, the channel isn't shared until give_back().
  Task<Result<void>> require_file(std::string path);
  void give_back();

  /// Returns the path of the file that a write to this path would change, without links. Fails if the write
  /// itself would.
  Task<Result<std::string>> find_target(std::string path, bool append, bool as_root) const;

  Task<ActionResult> list(std::string path) const;
  Task<ActionResult> read(std::string path, uint64_t offset, uint64_t most) const;

  struct Write {
    std::string path;
    Bytes content;
    bool append, as_root;
  };
  /// As root, `path` must come from find_target().
  Task<ActionResult> write(Write write) const;

 private:
  Task<ActionResult> replace(std::shared_ptr<sessions::Files> files, const Write& write) const;
  ActionResult failed(std::string_view verb, const std::string& path,
                      const wire::sftp::Failure& failure) const;
  /// Drops the channel if this failure means that it no longer works.
  void note(const wire::sftp::Failure& failure) const;
};

}  // namespace vostel::agents
