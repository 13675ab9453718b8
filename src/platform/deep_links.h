#pragma once

#include <string>

#include "base/result.h"

namespace vostel::platform {

/// Makes this program the one that the desktop opens links of the scheme with.
Result<void> register_link_scheme(const std::string& identifier, const std::string& scheme);

}  // namespace vostel::platform
