#pragma once

#include <string>

#include "base/file.h"
#include "base/log.h"

namespace vostel::app {

/// Parses "error", "warn", "debug" or "trace", in uppercase or lowercase. Everything else, and null, means
/// info.
Log::Level log_level(const char* setting);

/// Returns the name of this run's log file, which has the local time.
std::string log_file_name(std::chrono::system_clock::time_point start);

/// Sends all log lines to standard output and to a file in `folder`. If the file can't be written, logs a
/// warning and continues without it. Other threads write the lines, so a disk that hangs doesn't
/// stop the program. If too many lines wait, the log says how many it lacks.
void set_up_log(Log::Level level, const fs::path& folder, const std::string& file_name);

/// Waits until all lines are written, for up to a second. To be called before the process ends.
void finish_log();
/// Does that whenever the process crashes.
void finish_log_in_crashes();

/// Deletes the logs of earlier runs, except the nine newest.
void prune_old_logs(const fs::path& folder, std::string_view current_file);

}  // namespace vostel::app
