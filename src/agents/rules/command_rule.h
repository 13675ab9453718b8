#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace vostel::agents {

/// Normalizes a rule, or returns what is wrong with it. A rule consists of a command and its arguments. "*"
/// as the last word stands for any further arguments, including none.
Result<std::string> validate_command_rule(std::string_view rule);

/// Whether a normalized rule allows a command. Words are compared byte for byte. A command with shell syntax
/// never matches. "*" matches all arguments, including those with which a program changes files or runs
/// another program, except if may_read_typing().
bool rule_matches(std::string_view rule, std::string_view command);

/// Whether an argument may lead to a private file, which may have what the user types elsewhere.
bool may_read_typing(std::string_view command);

/// Returns the rule that allows exactly this command, or nothing if no rule can express it.
std::optional<std::string> rule_for(std::string_view command);

/// The rules that pages suggest for a new share. These commands only show information. "ps *" isn't among
/// them, since `ps eww` shows the passwords in the environments of other programs.
extern const std::vector<std::string> suggested_rules;

}  // namespace vostel::agents
