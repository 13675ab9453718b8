#pragma once

#include <string>
#include <unordered_map>
#include <vector>

#include "vault/host_manager.h"

namespace vostel::connect {

/// A jump host on the route to another host.
struct JumpHop {
  std::string host_id;
  vault::SharedHost host;
};

inline constexpr size_t max_jump_hops = 8;  ///< a longer chain is a mistake, and each hop has its own sign-in

/// Returns the jump hosts through which a host is reached, in the order of connecting; empty for a direct
/// connection. The jump hosts of a jump host are only used if it is the first in its list: any other one is
/// reached through the one before it.
Result<std::vector<JumpHop>> resolve_jump_chain(
    const std::unordered_map<std::string, vault::SharedHost>& hosts, const std::string& target_id);

}  // namespace vostel::connect
