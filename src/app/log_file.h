#pragma once

#include <string>

#include "base/file.h"
#include "base/log.h"

namespace vostel::app {

/// "error", "warn", "debug" or "trace" in any case; everything else, and nothing, means info.
Log::Level log_level(const char* setting);

/// The name of this run's log file, made of the local time.
std::string log_file_name(std::chrono::system_clock::time_point start);

/// Sends all log lines to standard output and to a file in `folder`. A file that can't be written is warned
/// about; the program goes on without it.
void set_up_log(Log::Level level, const fs::path& folder, const std::string& file_name);

/// Deletes the logs of earlier runs but for the nine newest.
void prune_old_logs(const fs::path& folder, std::string_view current_file);

}  // namespace vostel::app
