#pragma once

#include <string_view>
#include <utility>
#include <vector>

namespace vostel::tunnels {

/// Takes the forwards of this id out of the running ones; the rest stay in their order.
template <class Forward>
std::vector<Forward> take_forwards_by_id(std::vector<Forward>& running, std::string_view id) {
  std::vector<Forward> taken, rest;
  for (auto& forward : running) (forward.id == id ? taken : rest).push_back(std::move(forward));
  running = std::move(rest);
  return taken;
}

}  // namespace vostel::tunnels
