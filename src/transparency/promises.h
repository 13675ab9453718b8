#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

namespace vostel::transparency {

/// For each key how far all its promises are kept at least: the smallest counter of its items, less one.
template <class Promise>
std::vector<std::pair<std::string, uint32_t>> promise_floor_counts(
    const std::map<std::string, std::vector<Promise>>& promises) {
  std::vector<std::pair<std::string, uint32_t>> rows;
  for (auto& [key, items] : promises) {
    uint32_t smallest = items.empty() ? 0 : std::ranges::min(items, {}, &Promise::counter).counter;
    rows.emplace_back(key, smallest == 0 ? 0 : smallest - 1);
  }
  return rows;
}

}  // namespace vostel::transparency
