#pragma once

#include <chrono>
#include <cstdint>

#include "base/result.h"

namespace vostel {

/// Whole milliseconds since the Unix epoch.
inline int64_t now_ms() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

/// The same, but fails if the clock is set to a time before 1970.
inline Result<uint64_t> unix_time_ms() {
  int64_t now = now_ms();
  if (now < 0) return fail("The system clock is before 1970");
  return static_cast<uint64_t>(now);
}

}  // namespace vostel
