#pragma once

#include "agents/access/activity_log.h"
#include "agents/access/approvals.h"
#include "agents/access/parked_requests.h"
#include "agents/tools/command_run.h"
#include "rt/race.h"

namespace vostel::agents {

/// A server that is shared with agents, with what is in force there.
struct SharedServer {
  std::string id;
  EffectiveShare share;
};

/// Something that an agent wants done on a server.
struct Errand {
  Agent agent;
  SharedServer server;
  ActivityKind kind;
  std::string detail;  ///< in its visible form
  bool as_root = false;
  std::optional<std::string> terminal_id = {};

  /// A question about it, or an entry for the log.
  Approval question(ApprovalKind kind) const;
  ActivityEntry entry(ActivityOutcome outcome, std::optional<std::string> message = {},
                      std::optional<int64_t> exit_code = {}) const;
};

/// Carries errands through the rules: decided, asked about, checked again, done and noted down.
///
/// The user's answer and all that comes before the work itself may take minutes, in which a key can be
/// revoked or a share removed. So whoever does the work asks may_still() once more, when there is nothing
/// left to wait for.
class Errands {
 public:
  struct States {
    AgentSettings& rights;
    Approvals& approvals;
    ParkedRequests& requests;
    ActivityLog& activity;
  };
  Errands(account::Scope& scope, States states) : scope_(scope), states_(states), closed_(scope.back_end()) {}

  /// `question` is what the user sees if they are asked; `act` runs only when all is allowed. Gives the
  /// result, or how to ask for it later.
  using Act = std::function<Task<ActionResult>(const Errand&)>;
  Task<ToolResult> carry_out(Errand errand, Decision decision, Approval question, Act act);

  /// Waits a while for the result of something begun earlier. Nothing is told to an agent whose key was
  /// revoked meanwhile.
  Task<ToolResult> collect(Agent agent, std::string request_id);

  /// Whether the agent may still do this, as it was decided.
  Result<void> may_still(const Errand& errand) const;

  /// Ends what is running; the activity log says so.
  void close() { closed_.cancel(); }

 private:
  Task<ToolResult> run(const Errand& errand, std::optional<Approval> question, Act& act,
                       ParkedRequests::Handle& handle);
  Task<> add_rule(const Errand& errand, std::string rule);
  ToolResult end(const Errand& errand, ActivityOutcome outcome, std::string text);

  account::Scope& scope_;
  States states_;
  rt::Cancel closed_;
};

}  // namespace vostel::agents
