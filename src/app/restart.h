#pragma once

#include <string>
#include <vector>

#include "base/file.h"

namespace vostel::app {

/// With this exit code the window loop asks for another start. No process can end with it.
inline constexpr int restart_code = 256;

/// Puts the program that lies in `file` now in the place of this process, whatever still runs in it.
[[noreturn]] void start_again(const fs::path& file, std::vector<std::string> arguments);

}  // namespace vostel::app
