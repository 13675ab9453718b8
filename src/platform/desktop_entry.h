#pragma once

#include <string>

#include "base/result.h"

namespace vostel::platform {

/// Puts this program into the desktop's menu, with the image in the file `icon`, and registers it as the one
/// that opens links with this scheme.
Result<void> register_program(const std::string& identifier, const std::string& scheme,
                              const std::filesystem::path& icon);

}  // namespace vostel::platform
