#pragma once

#include <map>

#include "agents/access/approval.h"
#include "base/secret.h"
#include "desk/events.h"
#include "rt/signal.h"

namespace vostel::agents {

/// How a question ended.
struct Outcome {
  enum class Kind { once, always, deny, password, timed_out, withdrawn };
  Kind kind;
  SecureString password = {};
};

/// The questions of agents that wait for the user. Any number of them wait side by side; a key has so many at
/// most that an agent can't bury its user. Used on the back end's thread.
///
/// Pages hear "agents://approval-requested" and, whatever the end, "agents://approval-resolved".
class Approvals {
 public:
  static constexpr size_t most_of_one_agent = 32;

  /// `announce` and `settled` are told of each question besides.
  struct Watchers {
    std::function<void(const Approval&)> announce;
    std::function<void(const std::string& id)> settled;
  };
  Approvals(const rt::Executor& back_end, const desk::Events& events, Watchers watchers,
            std::chrono::milliseconds limit = std::chrono::minutes(10))
      : executor_(back_end), events_(events), watchers_(std::move(watchers)), limit_(limit) {}

  /// Asks and waits. Cancelling the wait takes the question back. Fails when the agent has too many open.
  /// `grantable` returns false once a yes would come to nothing; see withdraw_ungrantable().
  Task<Result<Outcome>> ask(Approval approval, std::function<bool()> grantable);

  Result<void> answer(const std::string& id, ApprovalAnswer answer);
  Result<void> answer_password(const std::string& id, SecureString password);

  /// Takes back those for which this is true.
  void withdraw(const std::function<bool(const Approval&)>& concerned);
  /// Takes back those that the user can't grant any more. Call it when rights have changed.
  void withdraw_ungrantable();

  std::vector<Approval> open() const;  ///< the oldest first

 private:
  struct Pending {
    Pending(const rt::Executor& executor, Approval approval, std::function<bool()> grantable)
        : approval(std::move(approval)), grantable(std::move(grantable)), changed(executor) {}
    Approval approval;
    std::function<bool()> grantable;
    rt::Signal changed;
    std::optional<Outcome> outcome;
  };
  class Place;
  Task<bool> answered(std::shared_ptr<Pending> pending);
  Result<std::shared_ptr<Pending>> find(const std::string& id) const;
  void settle(std::shared_ptr<Pending> pending, Outcome outcome);
  void withdraw_pending(const std::function<bool(const Pending&)>& concerned);

  rt::Executor executor_;
  const desk::Events& events_;
  Watchers watchers_;
  std::chrono::milliseconds limit_;
  std::map<std::string, std::shared_ptr<Pending>> pending_;
};

}  // namespace vostel::agents
