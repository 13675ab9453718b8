#pragma once

#include <functional>

#include "base/descriptor.h"
#include "base/result.h"

namespace vostel::sessions {

/// Runs `work` on a thread of its own, with `folder` as the working folder, and waits for it. The working
/// folder and umask of the rest of the program don't change, whatever `work` does to them. `locale` decides
/// about file names on that thread, whatever the program's locale. Fails without running `work` when the
/// folder can't be entered.
Result<void> run_in_folder(const Descriptor& folder, std::function<void()> work, const char* locale);
inline constexpr const char* utf8_locale = "C.UTF-8";

}  // namespace vostel::sessions
