#pragma once

#include <variant>

#include "agents/rules/records.h"

namespace vostel::agents {

/// What an agent wants to do on a server.
namespace action {
struct Command {
  std::string text;  ///< without white space at its ends
};
struct TerminalInput {
  std::string bytes;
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
struct Ask {
  std::optional<std::string> suggested_rule = {};  ///< would let this very command run from now on
  bool reads_unshared_files = false;
};
struct Refuse {
  std::string text;  ///< for the agent
};
using Decision = std::variant<Allow, Ask, Refuse>;

inline constexpr size_t most_rules = 200;  ///< in one share or grant

/// Decides by what is in force on the server, limits of teams included.
Decision decide(const Levels& share, const AgentAction& action);

/// Lowers levels to a team's limits. The rules stay.
void limit(Levels& share, const Limits& limits);

/// Whether less is allowed now than before; rules aren't compared.
bool is_lower(const Levels& now, const Levels& before);

}  // namespace vostel::agents
