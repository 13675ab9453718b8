#pragma once

#include "record/record.h"

/// Reads the pages' record of updates in `update-state.local.json`. The file contains more than is read here.
namespace vostel::update {

inline constexpr std::string_view state_file_name = "update-state.local.json";
inline constexpr size_t largest_state_file = 16 << 20;

/// The part of a pending update that decides whether new work must wait for it. Times are in milliseconds
/// since the Unix epoch.
struct StoredPendingUpdate {
  std::string targetVersion;
  std::optional<int64_t> downloadedAt;
  bool installScheduled;
  std::string installMode;  ///< "deadline" makes a scheduled update mandatory
  std::optional<int64_t> deadlineAt;
};
BOOST_DESCRIBE_STRUCT(StoredPendingUpdate, (),
                      (targetVersion, downloadedAt, installScheduled, installMode, deadlineAt))

/// Returns nothing if no update is pending. Fails if the file isn't valid.
Result<std::optional<StoredPendingUpdate>> read_pending_update(std::string_view file);

/// The part of the state that a rollback needs.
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

/// Returns nothing if the file has no usable state.
std::optional<StoredState> read_stored_state(std::string_view file);

}  // namespace vostel::update
