#pragma once

#include "agents/access/settings.h"
#include "bridge/events.h"

namespace vostel::agents {

/// The latest actions of the account's agents. Entries are written to the disk in the background, several at
/// once when there are many. Pages get "agents://changed". Belongs to the account.
class ActivityLog {
 public:
  ActivityLog(account::Scope& scope, const bridge::Events& events, AgentSettings& settings)
      : scope_(scope), events_(events), settings_(settings) {}

  /// The caller must have loaded the settings, which is always so when an agent acts. An entry that is
  /// recorded after the account was closed is still written to its log.
  void record(ActivityEntry entry);

  Task<Result<std::vector<ActivityEntry>>> list();
  Task<Result<std::optional<RemovedActivity>>> removed();
  Task<Result<void>> clear();

  void close() {}  // pending entries must still be written

 private:
  Task<Result<void>> load();
  Task<> write();

  account::Scope& scope_;
  const bridge::Events& events_;
  AgentSettings& settings_;
  rt::Mutex working_;  ///< held while the log is loaded, saved or cleared
  std::optional<ActivityList> list_;
  std::vector<ActivityEntry> fresh_;  ///< not in the list yet
  bool writing_ = false;
};

}  // namespace vostel::agents
