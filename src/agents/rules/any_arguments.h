#pragma once

#include <span>
#include <string_view>

namespace vostel::agents {

/// Whether the "*" at the end of a rule covers the further arguments of a command. It stands for what the
/// program works on and how it shows that; not for what makes it run another program, write where it only
/// reads, or turn to another host. Who wants that says it in the rule.
///
/// `said` are the words that the rule names, `further` those that follow them in the command.
bool any_arguments_cover(std::span<const std::string_view> said, std::span<const std::string_view> further);

}  // namespace vostel::agents
