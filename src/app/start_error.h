#pragma once

#include <string>

namespace vostel::app {

/// Says why the program can't start: on standard error and, where there is a display, in a window. Returns
/// when that is closed.
void tell_failed_start(const std::string& why);

}  // namespace vostel::app
