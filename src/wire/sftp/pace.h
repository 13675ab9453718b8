#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>

namespace vostel::wire::sftp {

/// How much of a file is under way at once, and in how large pieces. Both grow while answers come soon, which
/// keeps a fast line full. Over a slow line they stay small: whoever shares it need not wait long for his own
/// answer, and no piece takes longer than the patience with the server lasts.
class Pace {
 public:
  using Duration = std::chrono::steady_clock::duration;
  // Twice what an SSH channel lets through at a time, so that it never runs dry while answers change threads.
  static constexpr uint64_t largest_window = 4 * 1024 * 1024;

  /// `longest_piece` is the server's limit.
  explicit Pace(uint64_t longest_piece)
      : longest_piece_(std::min(longest_piece, best_piece)), piece_(std::min(longest_piece, first_piece)) {}

  uint64_t window() const { return window_; }
  uint32_t piece() const { return uint32_t(piece_); }

  /// Says how long the answer to a piece took.
  void answered(uint64_t size, Duration took) {
    if (took < soon) {
      piece_ = std::min(2 * piece_, longest_piece_);
      window_ = std::min(window_ + size, largest_window);
    } else if (took > late) {
      window_ = std::max(window_ - std::min(size, window_), smallest_window);
    }
  }

  /// The server gives less at a time than it promised.
  void shorten_pieces() { piece_ = longest_piece_ = std::min(piece_, first_piece); }

 private:
  static constexpr uint64_t first_piece = 32 * 1024;  // which every server takes
  static constexpr uint64_t best_piece = 128 * 1024;
  static constexpr uint64_t smallest_window = 256 * 1024;
  static constexpr Duration soon = std::chrono::seconds(1), late = std::chrono::seconds(2);

  uint64_t longest_piece_, piece_;
  uint64_t window_ = smallest_window;
};

}  // namespace vostel::wire::sftp
