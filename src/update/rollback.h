#pragma once

#include "update/run_records.h"
#include "wire/web/https_client.h"

namespace vostel::update {

/// How to roll back a release that keeps crashing.
struct RollbackPlan {
  std::string fromVersion, toVersion, channel, ring;
  std::optional<std::string> testerId, diagnosticsId;
  RunMarker marker;  ///< this start's
  bool report;       ///< the user has agreed to reports
};

/// How many times one release may try to roll back.
inline constexpr uint32_t most_rollback_attempts = 2;

/// Downloads the previous release and installs it. Returns true if the program must restart, and false if it
/// must continue with this release. Takes 15 seconds without a connection, and a few minutes at most.
Task<bool> crash_guard_rollback(const Program& program, wire::web::HttpsClient& https, RollbackPlan plan);

}  // namespace vostel::update
