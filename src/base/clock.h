#pragma once

#include <chrono>
#include <cstdint>

namespace vostel {

/// Whole milliseconds since the Unix epoch.
inline int64_t now_ms() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

}  // namespace vostel
