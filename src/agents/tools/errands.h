#pragma once

#include "agents/access/activity_log.h"
#include "agents/access/approvals.h"
#include "agents/access/parked_requests.h"
#include "agents/tools/command_run.h"
#include "rt/race.h"

namespace vostel::agents {

/// A server that is shared with agents, with the rights in force there.
struct SharedServer {
  std::string id;
  EffectiveShare share;
};

/// An action that an agent wants to do on a server.
struct Errand {
  Agent agent;
  SharedServer server;
  ActivityKind kind;
  std::string detail;  ///< in its visible form
  bool as_root = false;
  std::optional<std::string> terminal_id = {};
  std::string request_id = {};  ///< of the parked request
  /// The action, if the rights allow it without asking the user. Then they must still do so when it begins.
  std::optional<AgentAction> unasked = {};
  bool has_begun = false;  ///< the action may have had an effect

  /// Creates a request to the user about it.
  Approval question(ApprovalKind kind) const;
  ActivityEntry entry(ActivityOutcome outcome, std::optional<std::string> message = {},
                      std::optional<int64_t> exit_code = {}) const;
};

/// Takes an errand through all steps: decision, request to the user, another check, the action itself, and
/// the log entry.
///
/// Minutes may pass between the decision and the action, and meanwhile a key can be revoked or a share
/// removed. So the action must call begin() right before it takes effect.
class Errands {
 public:
  struct States {
    AgentSettings& rights;
    Approvals& approvals;
    ParkedRequests& requests;
    ActivityLog& activity;
  };
  Errands(account::Scope& scope, States states)
      : scope_(scope), states_(states), rights_changed_(scope.back_end()) {}

  /// Runs before the user is asked, for what must be found out on the server first. If it fails, the user
  /// isn't asked.
  using Prepare = std::function<Task<Result<void>>(Errand&, Approval&)>;
  using Act = std::function<Task<ActionResult>(Errand&)>;

  /// `question` is sent to the user if the rights require it. `act` runs only if everything is allowed.
  /// Returns the result, or how to ask for it later.
  Task<ToolResult> carry_out(Errand errand, AgentAction action, Approval question, Act act,
                             Prepare prepare = {});

  /// Waits for the result of an errand, up to a time limit. An agent whose key was revoked meanwhile gets no
  /// result.
  Task<ToolResult> collect(Agent agent, std::string request_id);

  /// Whether the agent may still do this, under the rights of the decision.
  Result<void> may_still(const Errand& errand) const;
  /// The same, for an action that takes effect right afterwards.
  Result<void> begin(Errand& errand) const;

  /// Asks the user. The request is withdrawn if the agent loses the right to do this.
  Task<Result<Outcome>> ask(const Errand& errand, Approval question) const;
  /// What to tell the agent when the user's answer isn't a yes. `denied` is the text for a no.
  std::string why_not(const Errand& errand, Outcome::Kind answer, std::string denied) const;

  /// Runs a part of an action that isn't stopped when the agent loses its rights or the account changes.
  Task<ActionResult> complete(Task<ActionResult> part) const;

  /// The names of the servers on which something is being done now.
  std::vector<std::string> hosts_in_use() const;

  /// Stops what agents are doing and no longer may, and records that in the activity log. Must be called when
  /// they have lost rights.
  void end_unallowed() { rights_changed_.notify_all(); }

 private:
  Task<ToolResult> run(Errand& errand, std::optional<Approval> question, Act& act, Prepare& prepare,
                       ParkedRequests::Handle& handle);
  /// Whether the agent may continue what it has begun.
  Result<void> may_go_on(const Errand& errand) const;
  Task<> until_unallowed(const Errand& errand);
  Task<> add_rule(const Errand& errand, std::string rule);
  ToolResult end(const Errand& errand, ActivityOutcome outcome, std::string text);
  void record(ActivityEntry entry);

  account::Scope& scope_;
  States states_;
  rt::Signal rights_changed_;
  std::multiset<std::string> hosts_in_use_;
};

}  // namespace vostel::agents
