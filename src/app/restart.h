#pragma once

#include <string>
#include <vector>

#include "base/file.h"

namespace vostel::app {

/// The window loop returns this to request a restart. It can't be a process's exit code.
inline constexpr int restart_code = 256;

/// Replaces this process by the program that is now in `file`, even while other threads are running.
[[noreturn]] void start_again(const fs::path& file, std::vector<std::string> arguments);

}  // namespace vostel::app
