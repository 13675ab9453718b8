#pragma once

#include <string>
#include <string_view>

namespace vostel::agents {

/// A command, a path or a piece of a file as it is shown to the user: what would not be seen is named, as in
/// "ls⟨U+200B⟩", so that an agent can hide nothing from who approves it.
std::string visible_text(std::string_view text);

/// The same for what is typed into a terminal, on one line: keys have their signs, as in "ls⏎".
std::string visible_input_text(std::string_view input);

}  // namespace vostel::agents
