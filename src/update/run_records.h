#pragma once

#include <string>

#include "record/record.h"
#include "rt/task.h"
#include "update/program.h"

/// Records which runs of the program ended too early. Each start writes a marker, and a run that survives
/// removes it. A marker that still exists at the next start means that the run before ended too early.
namespace vostel::update {

struct RunMarker {
  std::string version;
  uint32_t crashes;           ///< consecutive runs of this version that ended too early
  uint32_t rollbackAttempts;  ///< how many times it has tried to roll back
};

// These functions block. An unreadable file counts as missing, and a failed write is ignored.

RunMarker record_run_start(const Program& program);
/// Removes this start from the marker. Call it if the run ends for a reason that has nothing to do with the
/// release.
void forget_run_start(const Program& program);
void write_run_marker(const Program& program, const RunMarker& marker);

/// The last version that survived; empty if none has yet.
std::optional<std::string> read_confirmed_good(const Program& program);

/// Confirms that this run has survived: one minute after the pages have reported that they work, or when the
/// program exits normally after that report.
class RunConfirmation {
 public:
  explicit RunConfirmation(const Program& program,
                           std::chrono::milliseconds survival = std::chrono::minutes(1))
      : program_(program), survival_(survival) {}

  /// Only the first report counts.
  void report_frontend_ready(const rt::Executor& executor);
  /// Returns whether this run has survived. A cancelled caller continues immediately.
  Task<bool> confirm_at_exit();

 private:
  const Program& program_;
  std::chrono::milliseconds survival_;
  bool frontend_ready_ = false;
};

}  // namespace vostel::update
