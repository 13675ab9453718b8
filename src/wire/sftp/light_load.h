#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>

namespace vostel::wire::sftp {

/// Limits the file data in flight on a connection that also carries a terminal. The time to each answer shows
/// how long our own data queues in the network. The limit keeps the network busy, and that queue at about 40
/// ms. A connection that only carries files doesn't need this: there it would only give way to other traffic.
///
/// Other delays don't count, such as those of a jump host, whose server holds back small packets for up to a
/// round trip: they don't depend on how much is under way.
class LightLoad {
 public:
  using Duration = std::chrono::steady_clock::duration;

  uint64_t window() const { return window_; }
  uint32_t longest_piece() const { return uint32_t(std::max(window_ / 8, shortest_piece)); }

  /// Records how long the answer to a request for `size` bytes took. When it was sent, `under_way` bytes were
  /// in flight, including its own.
  void answered(uint64_t size, uint64_t under_way, Duration took) {
    quickest_ = std::min(quickest_, took);
    bool is_ours = grows_with_load(double(under_way), std::chrono::duration<double>(took).count());
    if (took < quickest_ + longest_queue || !is_ours) {
      // Only a well-filled window shows whether a larger one would do.
      if (under_way * 2 > window_) window_ = std::min(window_ + size, largest_window);
    } else if (window_ > smallest_window) {
      window_ = std::max(window_ - size / 2, smallest_window);
    } else {
      quickest_ = took;  // not caused by our data: the network's latency has grown
    }
  }

 private:
  /// Whether the latest answers took longer the more was under way: at least half as much, in proportion.
  bool grows_with_load(double load, double took) {
    constexpr double answers = 32;
    double more = load - load_, longer = took - took_;
    load_ += more / answers;
    took_ += longer / answers;
    variance_ += (more * more - variance_) / answers;
    covariance_ += (more * longer - covariance_) / answers;
    return covariance_ * load_ > variance_ * took_ / 2;
  }

  static constexpr uint64_t smallest_window = 32 * 1024, largest_window = 8 * 1024 * 1024;
  static constexpr uint64_t shortest_piece = 8 * 1024;
  static constexpr Duration longest_queue = std::chrono::milliseconds(40);

  uint64_t window_ = 128 * 1024;
  Duration quickest_ = Duration::max() / 2;
  // Of the latest answers: the average load and time, the load's variance, and its covariance with the time.
  double load_ = 0, took_ = 0, variance_ = 0, covariance_ = 0;
};

}  // namespace vostel::wire::sftp
