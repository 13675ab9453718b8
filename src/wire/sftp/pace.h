#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>

namespace vostel::wire::sftp {

/// How much of a file is in flight at once, and in pieces of which size. Both grow while answers arrive
/// quickly, which keeps a fast network busy. On a slow one they stay small, so that other requests don't wait
/// long for their answers, and no piece takes longer than the time limit for an answer.
class Pace {
 public:
  using Duration = std::chrono::steady_clock::duration;
  // Twice an SSH channel's window, so that the channel always has data while answers pass between threads.
  static constexpr uint64_t largest_window = 4 * 1024 * 1024;

  /// `longest_piece` is the server's limit.
  explicit Pace(uint64_t longest_piece)
      : longest_piece_(std::min(longest_piece, best_piece)), piece_(std::min(longest_piece, first_piece)) {}

  uint64_t window() const { return window_; }
  uint32_t piece() const { return uint32_t(piece_); }

  /// Records how long the answer to a piece took.
  void answered(uint64_t size, Duration took) {
    if (took < soon) {
      piece_ = std::min(2 * piece_, longest_piece_);
      window_ = std::min(window_ + size, largest_window);
    } else if (took > late) {
      window_ = std::max(window_ - std::min(size, window_), smallest_window);
    }
  }

  /// Called when the server returns less than a piece at a time.
  void shorten_pieces() { piece_ = longest_piece_ = std::min(piece_, first_piece); }

 private:
  static constexpr uint64_t first_piece = 32 * 1024;  // which every server accepts
  static constexpr uint64_t best_piece = 128 * 1024;
  static constexpr uint64_t smallest_window = 256 * 1024;
  static constexpr Duration soon = std::chrono::seconds(1), late = std::chrono::seconds(2);

  uint64_t longest_piece_, piece_;
  uint64_t window_ = smallest_window;
};

/// Returns how many bytes in flight can make an upload faster, for a server whose quickest answer took this
/// long. The others only queue in the server's memory. OpenSSH copies that queue each time it becomes longer
/// than ever before: with 4 MiB, the first upload of a session took several times as long as the next.
constexpr uint64_t useful_window(Pace::Duration round_trip) {
  constexpr uint64_t for_short_trips = 1024 * 1024,
                     bytes_per_millisecond = 400'000;  // more than servers handle
  constexpr auto long_trip = std::chrono::milliseconds(Pace::largest_window / bytes_per_millisecond);
  if (round_trip > long_trip) return Pace::largest_window;
  auto microseconds = uint64_t(std::chrono::duration_cast<std::chrono::microseconds>(round_trip).count());
  return std::max(for_short_trips, microseconds * bytes_per_millisecond / 1000);
}

}  // namespace vostel::wire::sftp
