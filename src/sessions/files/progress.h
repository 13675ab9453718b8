#pragma once

#include <atomic>
#include <cstdint>

namespace vostel::sessions {

/// How far a copy is. Its task writes it, anybody may read it.
struct Progress {
  std::atomic<uint64_t> copied = 0;  ///< bytes
  /// Grows with every sign that the copy still goes on, also while no bytes travel.
  std::atomic<uint64_t> signs_of_life = 0;
  /// A disk is taking in what was written, or a folder is looked through. That may last, and shows no signs.
  std::atomic<bool> is_silent = false;
  /// The copy, or its beginning, may stand where it goes: a run was ended before it heard of that.
  std::atomic<bool> may_be_there = false;
};

}  // namespace vostel::sessions
