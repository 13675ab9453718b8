/*
 * Counts the runs of a version that ended early, using a marker file that outlives the process.
 * record_run_start() writes the marker, and a confirmed run stores its version as good and removes
 * it. A marker that is still there at the next start of the same version raises the count.
 * Confirmation is possible only after the pages' first report, and then comes from a timer or from
 * a normal exit, whichever is first.
 */
#include "update/run_records.h"

#include "base/log.h"
#include "rt/threads.h"
#include "update/version.h"

namespace vostel::update {

BOOST_DESCRIBE_STRUCT(RunMarker, (), (version, crashes, rollbackAttempts))

struct ConfirmedGood {
  std::string version;
};
BOOST_DESCRIBE_STRUCT(ConfirmedGood, (), (version))

namespace {

constexpr Log log{"vostel_lib::update::crash_guard"};
constexpr size_t largest_record = 64 << 10;

fs::path marker_file(const Program& program) { return program.data_folder / "updates" / "run.marker"; }
fs::path confirmed_file(const Program& program) {
  return program.data_folder / "updates" / "confirmed-good.json";
}

// Each step passes on the error of the one before. All failures end as an empty result, so callers
// can't tell a damaged file from a missing one.
template <class T>
std::optional<T> read(const fs::path& file) {
  auto content = read_file(file, largest_record);
  auto value = content ? record::parse_strict(as_text(*content)) : fail("unreadable");
  auto record = value ? record::from_json<T>(*value) : std::unexpected(value.error());
  if (!record) return {};
  return std::move(*record);
}

void remove_run_marker(const Program& program) {
  auto marker = marker_file(program);
  std::error_code error;
  // A file that doesn't exist is no error here, so removing the marker twice logs nothing.
  fs::remove(marker, error);
  if (error) log.warn("Failed to remove run marker {}: {}", marker.native(), error.message());
}

void confirm_run(const Program& program) {
  // Without a marker there is nothing to confirm, so a second confirmation, by the timer or at
  // exit, changes nothing.
  if (auto run = read<RunMarker>(marker_file(program))) {
    auto written =
        write_file(confirmed_file(program), as_bytes(record::to_text(ConfirmedGood{run->version})));
    if (!written) log.warn("Failed to record the confirmed version: {}", written.error().reason);
  }
  // Runs even if the version could not be stored; otherwise a failed write would count as a crash
  // at the next start.
  remove_run_marker(program);
}

// Keeps only a reference, so the program's data must outlive the wait.
Task<> confirm_later(const Program& program, std::chrono::milliseconds survival) {
  co_await rt::sleep_for(survival);
  co_await rt::run_blocking([&program] { confirm_run(program); });
}

}  // namespace

void write_run_marker(const Program& program, const RunMarker& marker) {
  auto file = marker_file(program);
  auto write = [&] -> Result<void> {
    TRY(make_private_folder(file.parent_path()));
    // Flushing would delay the start. It isn't needed: a run that ends because of a power failure says
    // nothing about the release.
    TRY(write_file_unflushed(file, as_bytes(record::to_text(marker))));
    return {};
  };
  if (auto written = write(); !written)
    log.warn("Failed to write run marker {}: {}", file.native(), written.error().text);
}

RunMarker record_run_start(const Program& program) {
  RunMarker marker{program.version, 0, 0};
  // With a marker of 1.4.0 that has 1 crash and 1 rollback attempt, a start of 1.4.0 stores 2
  // crashes and keeps the attempt. A start of 1.5.0 begins again with zeros.
  if (auto last = read<RunMarker>(marker_file(program)); last && last->version == program.version) {
    marker = std::move(*last);
    // Stops at the maximum, since wrapping to 0 would look like a first start.
    if (marker.crashes != UINT32_MAX) ++marker.crashes;
  }
  write_run_marker(program, marker);
  return marker;
}

void forget_run_start(const Program& program) {
  auto marker = read<RunMarker>(marker_file(program));
  if (!marker) return;
  // At zero, this start created the marker, so it is removed. Otherwise the count goes back by
  // one: 2 becomes 1, and the next start makes it 2 again.
  if (marker->crashes == 0) return remove_run_marker(program);
  --marker->crashes;
  write_run_marker(program, *marker);
}

std::optional<std::string> read_confirmed_good(const Program& program) {
  auto confirmed = read<ConfirmedGood>(confirmed_file(program));
  if (!confirmed || !is_version(confirmed->version)) return {};
  return std::move(confirmed->version);
}

void RunConfirmation::report_frontend_ready(const rt::Executor& executor) {
  // The exchange returns the old value, so later reports don't start another timer.
  if (!std::exchange(frontend_ready_, true)) rt::spawn(executor, confirm_later(program_, survival_));
}

Task<bool> RunConfirmation::confirm_at_exit() {
  // The lambda owns a copy of the program's data, because a cancelled caller doesn't wait for it
  // to finish. `true` only gives the computation a value to return.
  if (frontend_ready_) co_await rt::compute([program = program_] { return confirm_run(program), true; });
  co_return frontend_ready_;
}

}  // namespace vostel::update
