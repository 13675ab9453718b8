#pragma once

#include <string>
#include <unordered_map>
#include <vector>

#include "vault/host_manager.h"

namespace vostel::connect {

/// A jump host on the way to another host.
struct JumpHop {
  std::string host_id;
  vault::SharedHost host;
};

inline constexpr size_t max_jump_hops = 8;

/// The jump hosts through which a host is reached, the first to connect to in front; none for a host that is
/// reached directly. The jump hosts of a jump host count when it is the first in its list: any other is
/// reached through the one before it.
Result<std::vector<JumpHop>> resolve_jump_chain(
    const std::unordered_map<std::string, vault::SharedHost>& hosts, const std::string& target_id);

}  // namespace vostel::connect
