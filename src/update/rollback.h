#pragma once

#include "platform/https_client.h"
#include "update/run_records.h"

namespace vostel::update {

/// The way back from a release that doesn't get going.
struct RollbackPlan {
  std::string fromVersion, toVersion, channel, ring;
  std::optional<std::string> testerId, diagnosticsId;
  RunMarker marker;  ///< of this start
  bool report;       ///< the user agreed that the service hears of it
};

/// How often one release may try.
inline constexpr uint32_t most_rollback_attempts = 2;

/// Fetches the former release and puts it in the program's place. True when the program must start again;
/// when false, this release has to do. Takes 15 seconds when there is no connection, and some minutes at
/// most.
Task<bool> crash_guard_rollback(const Program& program, platform::HttpsClient& https, RollbackPlan plan);

}  // namespace vostel::update
