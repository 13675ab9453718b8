#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"

namespace vostel::agents {

/// Brings a rule into its normal form, or tells what is wrong with it. A rule names a command and its
/// arguments; "*" as the last word stands for any further arguments, also for none.
Result<std::string> validate_command_rule(std::string_view rule);

/// Whether a rule in its normal form lets a command run. Words are compared byte for byte. A command that
/// means more to a shell than its words say never matches. "*" covers all arguments, also those by which a
/// program changes files or runs another one.
bool rule_matches(std::string_view rule, std::string_view command);

/// The rule that lets exactly this command run; nothing for a command that no rule can name.
std::optional<std::string> rule_for(std::string_view command);

}  // namespace vostel::agents
