#pragma once

#include "connect/asker.h"
#include "connect/inputs.h"
#include "connect/known_hosts.h"
#include "settings/settings.h"

namespace vostel::agents {

/// Decides about servers when an agent connects: nobody is asked, and nothing is learned. Only a key that
/// this device knows already will do, as strictly known as the user wants it for their own connections.
class AgentAsker final : public connect::Asker {
 public:
  AgentAsker(const rt::Executor& back_end, connect::KnownHostsStore& known_hosts,
             settings::HostKeyPolicy policy, const connect::ConnectInput& input);

  Task<Result<void>> trust(const connect::HostKeyTarget& target, const wire::PublicKey& key) override;

  /// Whom the host itself knows the connection as; once it was reached.
  const std::string& username() const { return username_; }

 private:
  connect::KnownHostsStore& known_hosts_;
  settings::HostKeyPolicy policy_;
  std::map<std::string, std::string> identities_;  ///< that sign in instead of the hosts' own credentials
  std::string username_;
};

}  // namespace vostel::agents
