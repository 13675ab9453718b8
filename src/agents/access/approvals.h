#pragma once

#include <map>

#include "agents/access/approval.h"
#include "base/secret.h"
#include "bridge/events.h"
#include "rt/signal.h"

namespace vostel::agents {

/// How a request ended.
struct Outcome {
  enum class Kind { once, always, deny, password, timed_out, withdrawn };
  Kind kind;
  SecureString password = {};
};

/// The requests of agents that wait for the user. The number of pending requests per access key is limited,
/// so that an agent can't flood the user. After two denials in a row, the agent's other requests are hidden
/// for a while, which becomes longer with each further denial, until the user allows one. Used on the back
/// end's thread.
///
/// Pages get "agents://approval-requested" when a request appears, and "agents://approval-resolved" when it
/// has ended or is hidden.
class Approvals {
 public:
  static constexpr size_t most_of_one_agent = 32;

  /// Called together with the events.
  struct Watchers {
    std::function<void(const Approval&)> announce;
    std::function<void(const std::string& id)> settled;
  };
  struct Times {
    std::chrono::milliseconds limit = std::chrono::minutes(10);  ///< for the user's answer
    std::chrono::milliseconds first_pause = std::chrono::seconds(5), longest_pause = std::chrono::minutes(1);
  };
  Approvals(const rt::Executor& back_end, const bridge::Events& events, Watchers watchers, Times times)
      : executor_(back_end), events_(events), watchers_(std::move(watchers)), times_(times) {}

  /// Sends the request to the user and waits for the outcome. Cancelling the wait withdraws the request.
  /// Fails when the agent has too many pending requests. `grantable` returns false when allowing the request
  /// would no longer have an effect; see withdraw_ungrantable().
  Task<Result<Outcome>> ask(Approval approval, std::function<bool()> grantable);

  Result<void> answer(const std::string& id, ApprovalAnswer answer);
  Result<void> answer_password(const std::string& id, SecureString password);

  /// Counts as a denial, for an agent that has withdrawn its request before the user could answer.
  void dismiss(const std::string& agent_id) { note_answer(agent_id, true); }

  /// Whether this agent's requests are hidden, as the user has denied several.
  bool is_paused(const std::string& agent_id) const;

  /// Withdraws the requests for which `concerned` returns true.
  void withdraw(const std::function<bool(const Approval&)>& concerned);
  /// Withdraws the requests that the user can no longer grant. Must be called when rights have changed.
  void withdraw_ungrantable();

  /// Returns the requests that aren't hidden, in the order in which they appeared. Only the first is whole,
  /// as pages show one line of the others.
  std::vector<Approval> open() const;

 private:
  struct Pending {
    Pending(const rt::Executor& executor, Approval approval, std::function<bool()> grantable)
        : approval(std::move(approval)), grantable(std::move(grantable)), changed(executor) {}
    Approval approval;
    std::function<bool()> grantable;
    rt::Signal changed;
    std::optional<Outcome> outcome;
    uint64_t place = 0;  ///< in the order of appearance; 0 while the request is hidden
  };
  class Withdrawal;
  static Task<> settled(std::shared_ptr<Pending> pending);
  Task<> present(std::shared_ptr<Pending> pending);
  void hide(Pending& pending);
  void note_answer(const std::string& agent, bool denied);
  Result<std::shared_ptr<Pending>> find(const std::string& id) const;
  void settle(std::shared_ptr<Pending> pending, Outcome outcome);
  void withdraw_pending(const std::function<bool(const Pending&)>& concerned);

  rt::Executor executor_;
  const bridge::Events& events_;
  Watchers watchers_;
  Times times_;
  std::map<std::string, std::shared_ptr<Pending>> pending_;
  uint64_t last_place_ = 0;

  using Clock = std::chrono::steady_clock;
  struct Denials {
    int in_a_row = 0;
    Clock::time_point pause_ends;
  };
  std::map<std::string, Denials> denials_;  ///< by agent
};

}  // namespace vostel::agents
