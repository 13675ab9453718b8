#pragma once

#include <string_view>

namespace vostel::desk {

/// Whether a page may call a command, by the command's name, the label of the window and the address of the
/// page in it. The main window may call everything that there is, the detached ones a part of it, and pages
/// that are not ours nothing.
bool may_call(std::string_view command, std::string_view window, std::string_view page);

}  // namespace vostel::desk
