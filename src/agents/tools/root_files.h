#pragma once

#include "agents/tools/connections.h"
#include "agents/tools/errands.h"

namespace vostel::agents {

/// Returns the connection's channel for files as root. If sudo requires a password, this asks the user, up to
/// three times. The password isn't stored, and the agent only gets the outcome.
Task<Result<SftpClient>> open_root_files(AgentConnection& connection, const Errand& errand,
                                         const Errands& errands);

}  // namespace vostel::agents
