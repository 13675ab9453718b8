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
/// so that an agent can't flood the user. Used on the back end's thread.
///
/// Pages get "agents://approval-requested" and, however the request ends, "agents://approval-resolved".
class Approvals {
 public:
  static constexpr size_t most_of_one_agent = 32;

  /// Called for each request, in addition to the events.
  struct Watchers {
    std::function<void(const Approval&)> announce;
    std::function<void(const std::string& id)> settled;
  };
  Approvals(const rt::Executor& back_end, const bridge::Events& events, Watchers watchers,
            std::chrono::milliseconds limit = std::chrono::minutes(10))
      : executor_(back_end), events_(events), watchers_(std::move(watchers)), limit_(limit) {}

  /// Sends the request to the user and waits for the outcome. Cancelling the wait withdraws the request.
  /// Fails when the agent has too many pending requests. `grantable` returns false when allowing the request
  /// would no longer have an effect; see withdraw_ungrantable().
  Task<Result<Outcome>> ask(Approval approval, std::function<bool()> grantable);

  Result<void> answer(const std::string& id, ApprovalAnswer answer);
  Result<void> answer_password(const std::string& id, SecureString password);

  /// Withdraws the requests for which `concerned` returns true.
  void withdraw(const std::function<bool(const Approval&)>& concerned);
  /// Withdraws the requests that the user can no longer grant. Must be called when rights have changed.
  void withdraw_ungrantable();

  std::vector<Approval> open() const;  ///< oldest first

 private:
  struct Pending {
    Pending(const rt::Executor& executor, Approval approval, std::function<bool()> grantable)
        : approval(std::move(approval)), grantable(std::move(grantable)), changed(executor) {}
    Approval approval;
    std::function<bool()> grantable;
    rt::Signal changed;
    std::optional<Outcome> outcome;
  };
  class Withdrawal;
  static Task<> settled(std::shared_ptr<Pending> pending);
  Result<std::shared_ptr<Pending>> find(const std::string& id) const;
  void settle(std::shared_ptr<Pending> pending, Outcome outcome);
  void withdraw_pending(const std::function<bool(const Pending&)>& concerned);

  rt::Executor executor_;
  const bridge::Events& events_;
  Watchers watchers_;
  std::chrono::milliseconds limit_;
  std::map<std::string, std::shared_ptr<Pending>> pending_;
};

}  // namespace vostel::agents
