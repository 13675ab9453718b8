/*
 * Decides, when the program starts, whether the last confirmed good release should take the place
 * of the running one. The check counts the start first and stops there until enough runs have
 * ended early, then reads the updater's saved state and the running release's kept manifest. Both
 * must permit the rollback, and if either is missing or unreadable there is none. The result is
 * only a plan: nothing is installed here.
 */
#include "update/crash_guard.h"

#include "base/log.h"
#include "update/manifest.h"
#include "update/state_file.h"
#include "update/version.h"

namespace vostel::update {
namespace {

constexpr Log log{"vostel_lib::update::crash_guard"};

constexpr uint32_t most_crashes = 3;  // fewer may have another cause, such as a full disk

json::value read_json(const fs::path& path) {
  auto file = read_file(path, largest_state_file);
  return file ? record::parse(as_text(*file)).value_or(nullptr) : json::value();
}

bool is_standalone(const Program& program) {
  auto settings = read_json(program.data_folder / "settings.local.json");
  auto* members = settings.if_object();
  auto* mode = members ? members->if_contains("serverMode") : nullptr;
  return mode && *mode == "standalone";
}

/// Returns false unless both are valid versions.
bool is_older(std::string_view a, std::string_view b) {
  // Equal versions and invalid ones both give false, so a caller that negates the result has to
  // check validity itself, as the tests of a minimum version do.
  return is_version(a) && is_version(b) && compare_versions(a, b) < 0;
}

/// Whether the updater installed this release, and the stored state allows a rollback.
bool may_go_back(const StoredState& state, const Program& program) {
  auto& good = state.lastConfirmedGoodVersion;
  auto& minimum = state.lastKnownMinimumVersion;
  // Running 2.1.0 with 2.0.3 as the good version passes for a minimum of 2.0.0 and fails for
  // 2.0.5. The channel and the ring must be present because the plan dereferences them.
  return state.pendingUpdate && state.pendingUpdate->targetVersion == program.version &&
         state.pendingUpdate->installScheduled && good && is_older(*good, program.version) &&
         (!minimum || (is_version(*minimum) && !is_older(*good, *minimum))) && state.activeChannel &&
         state.installRing;
}

/// Whether the running release allows a rollback to `target`.
bool release_allows(const Program& program, std::string_view target) {
  auto manifest = load_verified_manifest(program, program.version);
  if (!manifest) {
    log.warn("[CrashGuard] Not rolling back {}: no verified manifest of it is kept", program.version);
    return false;
  }
  // A manifest that says nothing about rollbacks allows them.
  if (!manifest->rollback_allowed.value_or(true)) {
    log.warn("[CrashGuard] Not rolling back {}: its release does not allow it", program.version);
    return false;
  }
  auto& minimum = manifest->minimum_version;
  return !minimum || (is_version(*minimum) && !is_older(target, *minimum));
}

}  // namespace

std::optional<RollbackPlan> crash_guard_check(const Program& program) {
  auto marker = record_run_start(program);
  if (marker.crashes < most_crashes || marker.rollbackAttempts >= most_rollback_attempts ||
      !require_updates(program))
    return {};
  auto file = read_file(program.data_folder / state_file_name, largest_state_file);
  auto state = file ? read_stored_state(as_text(*file)) : std::nullopt;
  if (!state) return {};
  // The separately recorded version takes precedence over the one in the state file, so it has to
  // be set before may_go_back compares it.
  if (auto good = read_confirmed_good(program)) state->lastConfirmedGoodVersion = std::move(good);
  if (!may_go_back(*state, program) || !release_allows(program, *state->lastConfirmedGoodVersion)) return {};

  log.warn("[CrashGuard] {} ended {} runs in a row before surviving; rolling back to {}", program.version,
           marker.crashes, *state->lastConfirmedGoodVersion);
  return RollbackPlan{program.version,       *state->lastConfirmedGoodVersion,
                      *state->activeChannel, *state->installRing,
                      state->testerId,       state->diagnosticsId,
                      std::move(marker),     state->telemetryOptIn && !is_standalone(program)};
}

}  // namespace vostel::update
