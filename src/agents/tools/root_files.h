#pragma once

#include "agents/tools/connections.h"
#include "agents/tools/errands.h"

namespace vostel::agents {

/// The connection's channel for files as root. When sudo wants a password, the user is asked for it here,
/// three times at most; it stays in this call, and the agent hears only what became of it.
Task<Result<SftpClient>> open_root_files(AgentConnection& connection, const Errand& errand,
                                         const Errands& errands, Approvals& approvals);

}  // namespace vostel::agents
