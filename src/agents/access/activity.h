#pragma once

#include "agents/rules/records.h"

namespace vostel::agents {

enum class ActivityKind {
  command,
  listDirectory,
  readFile,
  writeFile,
  terminalOpen,
  terminalInput,
  terminalClose
};
BOOST_DESCRIBE_ENUM(ActivityKind, command, listDirectory, readFile, writeFile, terminalOpen, terminalInput,
                    terminalClose)

enum class ActivityOutcome {
  allowed,   ///< ran without asking
  approved,  ///< ran after the user's yes
  denied,    ///< the user said no, or nothing
  refused,   ///< by what is shared
  failed,
};
BOOST_DESCRIBE_ENUM(ActivityOutcome, allowed, approved, denied, refused, failed)

/// What an agent did, or tried to do.
struct ActivityEntry {
  int64_t at = 0;
  std::string agentId, agentName, hostId, hostName;
  ActivityKind kind = ActivityKind::command;
  std::string detail;
  std::optional<bool> truncated;  ///< the detail
  std::optional<std::string> terminalId;
  std::optional<bool> asRoot;  ///< only when true
  ActivityOutcome outcome = ActivityOutcome::allowed;
  std::optional<int64_t> exitCode;
  std::optional<std::string> message;
};
BOOST_DESCRIBE_STRUCT(ActivityEntry, (),
                      (at, agentId, agentName, hostId, hostName, kind, detail, truncated, terminalId, asRoot,
                       outcome, exitCode, message))

struct ActivityList {
  OrDefault<std::vector<ActivityEntry>> entries;  ///< the oldest first

  /// Takes an entry, its texts cut to a bearable length. When there are too many, old ones go: first those
  /// that tell of reading alone.
  void add(ActivityEntry entry);
};
BOOST_DESCRIBE_STRUCT(ActivityList, (), (entries))

}  // namespace vostel::agents
