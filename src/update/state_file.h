#pragma once

#include "record/record.h"

/// What the pages keep about updates, in `update-state.local.json`. They keep more there than is read here.
namespace vostel::update {

inline constexpr std::string_view state_file_name = "update-state.local.json";

/// An update that waits, as far as it may hold up new work. Times are milliseconds since the Unix epoch.
struct StoredPendingUpdate {
  std::string targetVersion;
  std::optional<int64_t> downloadedAt;
  bool installScheduled;
  std::string installMode;  ///< "deadline" makes a scheduled update mandatory
  std::optional<int64_t> deadlineAt;
};
BOOST_DESCRIBE_STRUCT(StoredPendingUpdate, (),
                      (targetVersion, downloadedAt, installScheduled, installMode, deadlineAt))

/// Nothing when no update waits; fails when the file isn't as it should be.
Result<std::optional<StoredPendingUpdate>> read_pending_update(std::string_view file);

/// What somebody must know who goes back to the release before.
struct StoredState {
  struct Pending {
    std::string targetVersion;
    bool installScheduled;
    BOOST_DESCRIBE_CLASS(Pending, (), (targetVersion, installScheduled), (), ())
  };
  std::optional<Pending> pendingUpdate;
  std::optional<std::string> lastConfirmedGoodVersion, lastKnownMinimumVersion, activeChannel, installRing,
      testerId, diagnosticsId;
  record::OrDefault<bool> telemetryOptIn;
};
BOOST_DESCRIBE_STRUCT(StoredState, (),
                      (pendingUpdate, lastConfirmedGoodVersion, lastKnownMinimumVersion, activeChannel,
                       installRing, testerId, diagnosticsId, telemetryOptIn))

/// Nothing when the file has no usable state.
std::optional<StoredState> read_stored_state(std::string_view file);

}  // namespace vostel::update
