#pragma once

#include <string>

#include "base/file.h"

namespace vostel::sessions {

/// The real path behind what a user typed: "~" is the home folder, links are followed.
Result<std::string> canonicalize(const std::string& path);

}  // namespace vostel::sessions
