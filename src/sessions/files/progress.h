#pragma once

#include <atomic>
#include <cstdint>

namespace vostel::sessions {

/// The progress of a copy. Only the copying task writes it, except for `is_paused`; any thread may read it.
struct Progress {
  std::atomic<bool> is_paused = false;  ///< the copy then waits where it is
  std::atomic<uint64_t> copied = 0;     ///< bytes
  /// Grows whenever the copy makes progress of any kind, even if no bytes are transferred.
  std::atomic<uint64_t> signs_of_life = 0;
  /// Set while a disk flushes its cache or a folder is read: that may take long without signs of life.
  std::atomic<bool> is_silent = false;
  /// Set if the target may already have the copy, or its beginning: a run was interrupted before it could
  /// know.
  std::atomic<bool> may_be_there = false;
  /// The length of the path of the folder above the target that had to be created again.
  std::atomic<size_t> restored = 0;
  /// Set while the target is being overwritten in place, so that stopping now may damage it.
  std::atomic<bool> is_in_place = false;
};

}  // namespace vostel::sessions
