#pragma once

#include <string_view>
#include <utility>
#include <vector>

namespace vostel::tunnels {

/// Takes some of the running forwards out; the rest stay in their order.
template <class Forward, class Condition>
std::vector<Forward> take_forwards_if(std::vector<Forward>& running, Condition condition) {
  std::vector<Forward> taken, rest;
  for (auto& forward : running) (condition(forward) ? taken : rest).push_back(std::move(forward));
  running = std::move(rest);
  return taken;
}

template <class Forward>
std::vector<Forward> take_forwards_by_id(std::vector<Forward>& running, std::string_view id) {
  return take_forwards_if(running, [&](auto& forward) { return forward.id == id; });
}

/// Takes those that stuck to terminal sessions of which none is left. Others have no set of `sessions` at
/// all.
template <class Forward>
std::vector<Forward> split_released_forwards(std::vector<Forward>& running) {
  return take_forwards_if(running,
                          [](auto& forward) { return forward.sessions && forward.sessions->empty(); });
}

}  // namespace vostel::tunnels
