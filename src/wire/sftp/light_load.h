#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>

namespace vostel::wire::sftp {

/// Limits the file data in flight on a connection that also carries a terminal. The time to each answer shows
/// how long our own data queues in the network. The limit keeps the network busy, and that queue at about 40
/// ms. A connection that only carries files doesn't need this: there it would only give way to other traffic.
class LightLoad {
 public:
  using Duration = std::chrono::steady_clock::duration;

  uint64_t window() const { return window_; }
  uint32_t longest_piece() const { return uint32_t(std::max(window_ / 8, shortest_piece)); }

  /// Records how long an answer took with `under_way` bytes in flight, including its own.
  void answered(uint64_t under_way, Duration took) {
    quickest_ = std::min(quickest_, took);
    if (took < quickest_ + longest_queue) {
      // Only a well-filled window shows whether a larger one would do.
      if (under_way * 2 > window_) window_ = std::min(window_ + window_ / 8, largest_window);
    } else if (window_ > smallest_window) {
      window_ = std::max(window_ - window_ / 16, smallest_window);
    } else {
      quickest_ = took;  // not caused by our data: the network's latency has grown
    }
  }

 private:
  static constexpr uint64_t smallest_window = 32 * 1024, largest_window = 8 * 1024 * 1024;
  static constexpr uint64_t shortest_piece = 8 * 1024;
  static constexpr Duration longest_queue = std::chrono::milliseconds(40);

  uint64_t window_ = 128 * 1024;
  Duration quickest_ = Duration::max() / 2;
};

}  // namespace vostel::wire::sftp
