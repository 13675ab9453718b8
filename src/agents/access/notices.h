#pragma once

#include "account/scope.h"
#include "agents/access/approval.h"
#include "desk/desk.h"
#include "platform/notifications.h"

namespace vostel::agents {

/// Notifies a user who isn't looking at vostel that an agent waits for them. The notification is removed when
/// its request ends: one for approval, or for a terminal that the user must sign in to. Belongs to the
/// account.
class ApprovalNotices {
 public:
  ApprovalNotices(account::Scope& scope, desk::Desk& desk, std::shared_ptr<platform::Notifications> desktop)
      : scope_(scope), desk_(desk), desktop_(std::move(desktop)) {}

  void announce(const std::string& request_id, ApprovalPrompt prompt);
  void settled(const std::string& request_id);

 private:
  Task<> show(std::string request_id, ApprovalPrompt prompt);

  account::Scope& scope_;
  desk::Desk& desk_;
  std::shared_ptr<platform::Notifications> desktop_;
  std::map<std::string, std::optional<uint32_t>> shown_;  ///< by request; empty until it is shown
};

}  // namespace vostel::agents
