#pragma once

#include <variant>

#include "agents/rules/records.h"

namespace vostel::agents {

/// What an agent wants to do on a server.
namespace action {
struct Command {
  std::string text;  ///< without white space at either end
};
struct TerminalInput {
  std::string bytes;
  bool in_users_hands = false;  ///< what it reaches there may be the user's
};
struct ReadFiles {
  bool as_root;
};
struct WriteFiles {
  bool as_root;
};
struct OpenTerminal {};
}  // namespace action
using AgentAction = std::variant<action::Command, action::TerminalInput, action::ReadFiles,
                                 action::WriteFiles, action::OpenTerminal>;

/// What becomes of it.
struct Allow {};
/// Why no rule can allow a command, or only one for exactly this command.
enum class ApprovalReason { filesNotShared, mayReadTyping, tooLongToLog };
BOOST_DESCRIBE_ENUM(ApprovalReason, filesNotShared, mayReadTyping, tooLongToLog)
struct Ask {
  std::optional<std::string> suggested_rule = {};  ///< would allow exactly this command in the future
  std::optional<ApprovalReason> reason = {};
};
struct Refuse {
  std::string text;  ///< the message for the agent
};
using Decision = std::variant<Allow, Ask, Refuse>;

inline constexpr size_t most_rules = 200;  ///< per share or grant
/// The characters of an action that the activity log keeps. No rule allows a longer one.
inline constexpr size_t longest_logged = 10'000;

/// Decides according to the rights in force on the server, which include the team's limits.
Decision decide(const Levels& share, const AgentAction& action);

/// Reduces levels to a team's limits. The rules stay.
void limit(Levels& share, const Limits& limits);

/// Whether less is allowed now than before. Rules aren't compared.
bool is_lower(const Levels& now, const Levels& before);

}  // namespace vostel::agents
