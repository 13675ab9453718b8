#pragma once

#include <functional>

#include "base/descriptor.h"
#include "base/result.h"

namespace vostel::sessions {

/// Runs work on a thread of its own that stands in this folder, and waits for it. The rest of the program
/// keeps its working folder and its umask, whatever the work does to them. Names there are UTF-8, in whatever
/// language the program runs. Fails, and doesn't run it, when the folder can't be entered.
Result<void> run_in_folder(const Descriptor& folder, std::function<void()> work);

}  // namespace vostel::sessions
