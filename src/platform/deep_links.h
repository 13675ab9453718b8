#pragma once

#include <string>

#include "base/result.h"

namespace vostel::platform {

/// Registers this program with the desktop as the one that opens links with this scheme.
Result<void> register_link_scheme(const std::string& identifier, const std::string& scheme);

}  // namespace vostel::platform
