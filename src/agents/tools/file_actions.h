#pragma once

#include "agents/tools/command_run.h"
#include "agents/tools/connections.h"

namespace vostel::agents {

/// What an agent does with the files of a host, over a channel that somebody has opened. When that has
/// failed, the connection lets go of it.
struct FileActions {
  AgentConnection& connection;
  SftpClient client;

  static constexpr size_t most_bytes = 1 << 20;  ///< in one call

  /// Fails for what is there and isn't a file. To open a pipe may take forever, and all who use the channel
  /// would wait.
  Task<Result<void>> require_file(const std::string& path) const;

  Task<ActionResult> list(std::string path) const;
  Task<ActionResult> read(std::string path, uint64_t offset, uint64_t most) const;

  struct Write {
    std::string path;
    Bytes content;
    bool append, as_root;
  };
  Task<ActionResult> write(Write write) const;

 private:
  ActionResult failed(std::string_view verb, const std::string& path,
                      const wire::sftp::Failure& failure) const;
};

/// A JSON text as agents get it: a line for each member, two blanks for each level.
std::string pretty(const json::value& value);

}  // namespace vostel::agents
