/*
 * Holds back new work while an update that was scheduled with a deadline is due. Each check reads
 * the state file again through rt::run_blocking, so it acts on what was saved last and keeps
 * nothing between calls. Only a readable record of a due update, newer than the running version,
 * stops the work.
 */
#include "update/mandatory_gate.h"

#include "base/clock.h"
#include "base/log.h"
#include "rt/threads.h"
#include "update/state_file.h"
#include "update/version.h"

namespace vostel::update {
namespace {

constexpr Log log{"vostel_lib::update::mandatory_gate"};

std::optional<StoredPendingUpdate> find_pending_update(const fs::path& path) {
  auto file = read_file(path, largest_state_file);
  if (!file) {
    // An absent file just means that nothing is pending, so only other failures are logged.
    if (file.error().kind != FileError::Kind::absent)
      log.warn("[Update] Failed to read update-state file for mandatory gate: {}", file.error().reason);
    return {};
  }
  auto pending = read_pending_update(as_text(*file));
  if (pending) return std::move(*pending);
  log.warn("[Update] Failed to parse update-state file for mandatory gate: {}", pending.error().text);
  return {};
}

bool is_due(const StoredPendingUpdate& update) {
  if (!update.installScheduled || update.installMode != "deadline") return false;
  // Without a deadline the time of the download counts, and without either the update is due at
  // once. A deadline of 5000 is not yet due at 4999 but is at 5000.
  auto due = update.deadlineAt ? update.deadlineAt : update.downloadedAt;
  return !due || *due <= now_ms();
}

/// The update that must be installed before new work starts.
std::optional<StoredPendingUpdate> find_due_update(const Program& program) {
  auto update = find_pending_update(program.data_folder / state_file_name);
  // The pages delete the record only some time after the update has been installed.
  if (!update || !is_due(*update) || compare_versions(program.version, update->targetVersion) >= 0 ||
      !require_updates(program))
    return {};
  return update;
}

}  // namespace

Task<Result<void>> MandatoryGate::check_mandatory_update_gate(std::string work) const {
  // The lambda holds a reference to the Program, which must therefore outlive the task.
  auto update = co_await rt::run_blocking([&program = program_] { return find_due_update(program); });
  if (!update) co_return Result<void>();
  co_return fail(
      fmt::format("A mandatory update to version {} is ready to install. Finish current work and let the "
                  "update install before starting a new {}.",
                  update->targetVersion, work));
}

}  // namespace vostel::update
