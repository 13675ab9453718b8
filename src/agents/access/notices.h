#pragma once

#include "account/scope.h"
#include "agents/access/approval.h"
#include "desk/desk.h"
#include "platform/notifications.h"

namespace vostel::agents {

/// Notifies a user who isn't looking at vostel that an agent waits for them. The notification is removed when
/// its request ends. Belongs to the account.
class ApprovalNotices {
 public:
  ApprovalNotices(account::Scope& scope, desk::Desk& desk, std::shared_ptr<platform::Notifications> desktop)
      : scope_(scope), desk_(desk), desktop_(std::move(desktop)) {}

  void announce(const Approval& approval);
  void settled(const std::string& approval_id);

 private:
  Task<> show(std::string approval_id, ApprovalPrompt prompt);

  account::Scope& scope_;
  desk::Desk& desk_;
  std::shared_ptr<platform::Notifications> desktop_;
  std::map<std::string, std::optional<uint32_t>> shown_;  ///< by request; empty until it is shown
};

}  // namespace vostel::agents
