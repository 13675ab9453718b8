#pragma once

#include "agents/access/settings.h"
#include "desk/events.h"

namespace vostel::agents {

/// What the account's agents did lately. Entries are written to the disk beside the work that they tell of,
/// many at once when much happens. Pages hear "agents://changed". Goes with the account.
class ActivityLog {
 public:
  ActivityLog(account::Scope& scope, const desk::Events& events, AgentSettings& settings)
      : scope_(scope), events_(events), settings_(settings), working_(scope.back_end()) {}

  /// For who has looked at the settings, which an agent can't do without. An entry that comes when the
  /// account has gone still reaches its log.
  void record(ActivityEntry entry);

  Task<Result<std::vector<ActivityEntry>>> list();
  Task<Result<void>> clear();

  void close() {}  // what is still running has yet to be written down

 private:
  Task<Result<void>> load();
  Task<> write();

  account::Scope& scope_;
  const desk::Events& events_;
  AgentSettings& settings_;
  rt::Mutex working_;  ///< held while the log is loaded, saved or cleared
  std::optional<ActivityList> list_;
  std::vector<ActivityEntry> fresh_;  ///< not in the list yet
  bool writing_ = false;
};

}  // namespace vostel::agents
