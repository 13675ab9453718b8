#pragma once

#include <string>
#include <string_view>

namespace vostel::agents {

/// Prepares a command, a path or a part of a file for the user. Invisible characters are named, as in
/// "ls⟨U+200B⟩", so that an agent can't hide anything from the user who allows it.
std::string visible_text(std::string_view text);

/// The same for terminal input, on one line. Keys are shown as symbols, as in "ls⏎".
std::string visible_input_text(std::string_view input);

}  // namespace vostel::agents
