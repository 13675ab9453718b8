#pragma once

#include <string>

#include "base/result.h"

namespace vostel::platform {

/// The name and version of this system, such as "Debian GNU/Linux 12.0".
Result<std::string> os_label();

/// The same from the text of an os-release file.
std::string os_label_of(std::string_view os_release);

}  // namespace vostel::platform
