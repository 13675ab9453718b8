#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>

namespace vostel::wire::sftp {

/// How much of all files may be under way on a line that somebody types on. Each answer tells how long it
/// took through the queue that we have made ourselves; the line stays full, and the queue so short that
/// nobody notices it. A line of our own needs none of this: there, others on the way would only take our
/// place.
class LightLoad {
 public:
  using Duration = std::chrono::steady_clock::duration;

  uint64_t window() const { return window_; }
  uint32_t longest_piece() const { return uint32_t(std::max(window_ / 8, shortest_piece)); }

  /// Says how long an answer took with `under_way` bytes in the queue, its own among them.
  void answered(uint64_t under_way, Duration took) {
    quickest_ = std::min(quickest_, took);
    if (took < quickest_ + longest_queue) {
      // Only who fills the window learns something about a larger one.
      if (under_way * 2 > window_) window_ = std::min(window_ + window_ / 8, largest_window);
    } else if (window_ > smallest_window) {
      window_ = std::max(window_ - window_ / 16, smallest_window);
    } else {
      quickest_ = took;  // that isn't our doing: the line has become longer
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
