/*
 * Reads two views of the same `updateState` object from the text of the state file. The first
 * reports invalid content as an error, while the second turns each failure into an empty result.
 */
#include "update/state_file.h"

namespace vostel::update {
namespace {

// These two types mirror the nesting of the file, and either level may be absent.
struct StoredUpdateState {
  std::optional<StoredPendingUpdate> pendingUpdate;
};
BOOST_DESCRIBE_STRUCT(StoredUpdateState, (), (pendingUpdate))

struct UpdateStateFile {
  std::optional<StoredUpdateState> updateState;
};
BOOST_DESCRIBE_STRUCT(UpdateStateFile, (), (updateState))

}  // namespace

Result<std::optional<StoredPendingUpdate>> read_pending_update(std::string_view file) {
  auto read = TRY(record::from_json<UpdateStateFile>(TRY(record::parse_strict(file))));
  // A missing state and a state without a pending update give the same empty result.
  return read.updateState ? read.updateState->pendingUpdate : std::nullopt;
}

std::optional<StoredState> read_stored_state(std::string_view file) {
  auto read = record::parse(file);
  // Each step yields null if the one before failed or the value isn't an object, so one check at
  // the end is enough.
  auto* members = read ? read->if_object() : nullptr;
  auto* state = members ? members->if_contains("updateState") : nullptr;
  auto stored = state ? record::from_json<StoredState>(*state) : fail("no state");
  if (!stored) return {};
  return std::move(*stored);
}

}  // namespace vostel::update
