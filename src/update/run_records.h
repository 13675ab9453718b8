#pragma once

#include <string>

#include "record/record.h"
#include "rt/task.h"
#include "update/program.h"

/// How the program knows whether it gets going. Each start leaves a mark, and a run that survives removes it:
/// a mark that is still there at the next start stands for a run that ended too early.
namespace vostel::update {

struct RunMarker {
  std::string version;
  uint32_t crashes;           ///< runs of this version in a row that ended too early
  uint32_t rollbackAttempts;  ///< how often we tried to go back from it
};

// These block; what can't be read or written is as if it weren't there.

RunMarker record_run_start(const Program& program);
/// Takes the mark of this start back: it ends for a reason that isn't the release's.
void forget_run_start(const Program& program);
void write_run_marker(const Program& program, const RunMarker& marker);

/// The version that survived last; nothing before the first.
std::optional<std::string> read_confirmed_good(const Program& program);

/// Waits for the sign that this run survives: a minute after the pages have reported that they work, or a
/// regular end of the program after that report.
class RunConfirmation {
 public:
  explicit RunConfirmation(const Program& program,
                           std::chrono::milliseconds survival = std::chrono::minutes(1))
      : program_(program), survival_(survival) {}

  /// Only the first report counts.
  void report_frontend_ready(const rt::Executor& executor);
  /// Whether this run survived. Who gives up waiting may go at once.
  Task<bool> confirm_at_exit();

 private:
  const Program& program_;
  std::chrono::milliseconds survival_;
  bool frontend_ready_ = false;
};

}  // namespace vostel::update
