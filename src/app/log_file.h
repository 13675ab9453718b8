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
/// warning and continues without it.
void set_up_log(Log::Level level, const fs::path& folder, const std::string& file_name);

/// Deletes the logs of earlier runs, except the nine newest.
void prune_old_logs(const fs::path& folder, std::string_view current_file);

}  // namespace vostel::app
