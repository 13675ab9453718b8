#pragma once

#include <string_view>

namespace vostel::agents {

// Files that may contain passwords although nobody has saved them: terminals in /dev have what the user
// types, and running programs in /proc have their memory, input, arguments and environment.

/// Whether an argument of a command may lead to such a file. A shell may replace patterns in it.
bool may_be_private(std::string_view argument);

/// Whether the real path of a regular file leads to one.
bool is_private(std::string_view real_path);

}  // namespace vostel::agents
