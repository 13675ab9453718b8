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
  approved,  ///< ran after the user allowed it
  denied,    ///< the user denied it or didn't respond
  refused,   ///< not permitted by what is shared
  failed,
};
BOOST_DESCRIBE_ENUM(ActivityOutcome, allowed, approved, denied, refused, failed)

/// An action of an agent, or its attempt.
struct ActivityEntry {
  int64_t at = 0;
  std::string agentId, agentName, hostId, hostName;
  ActivityKind kind = ActivityKind::command;
  std::string detail;             ///< with invisible characters named, as in an approval
  std::optional<bool> truncated;  ///< whether the detail was cut
  std::optional<std::string> terminalId;
  std::optional<bool> asRoot;  ///< only when true
  ActivityOutcome outcome = ActivityOutcome::allowed;
  std::optional<int64_t> exitCode;
  std::optional<std::string> message;
  std::optional<bool> cancelled;  ///< only when true: the agent no longer wanted it, and nothing was done
};
BOOST_DESCRIBE_STRUCT(ActivityEntry, (),
                      (at, agentId, agentName, hostId, hostName, kind, detail, truncated, terminalId, asRoot,
                       outcome, exitCode, message, cancelled))

/// The entries that made room for newer ones.
struct RemovedActivity {
  uint64_t count = 0;
  int64_t until = 0;  ///< the time of the latest
};
BOOST_DESCRIBE_STRUCT(RemovedActivity, (), (count, until))

struct ActivityList {
  OrDefault<std::vector<ActivityEntry>> entries;  ///< oldest first
  std::optional<RemovedActivity> removed;

  /// Adds an entry and cuts its texts to a maximum length. If there are too many entries, an old one is
  /// removed, preferably one that the new one repeats, or else one about reading.
  void add(ActivityEntry entry);
};
BOOST_DESCRIBE_STRUCT(ActivityList, (), (entries, removed))

}  // namespace vostel::agents
