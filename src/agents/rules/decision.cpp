/*
 * Decides whether an agent's action is allowed, needs the user's approval or is refused. decide()
 * hands the action to the overload of Judge for its type, where the first check that applies wins,
 * so their order matters. limit() lowers levels to those of a team and is_lower() compares two
 * states; both rely on the enums being ordered from least to most.
 */
#include "agents/rules/decision.h"

#include <algorithm>
#include <array>

#include "agents/rules/characters.h"
#include "agents/rules/command_rule.h"

namespace vostel::agents {
namespace {

constexpr std::string_view not_as_root =
    "Files on this server are not shared as root; leave as_root out to work as the user vostel signs in as.";

/// Whether a command reads files, which would bypass the file rights of a server.
bool reads_files(std::string_view command) {
  constexpr auto readers = std::to_array<std::string_view>({"head", "tail", "cat", "ls", "du", "wc"});
  auto parts = words(command);
  if (parts.empty()) return false;
  // Without a slash, rfind() returns npos, and npos + 1 wraps to 0, which keeps the whole word.
  // "/bin/cat" becomes "cat".
  auto name = parts[0].substr(parts[0].rfind('/') + 1);
  return std::ranges::count(readers, name) > 0;
}

struct Judge {
  const Levels& share;

  Decision operator()(const action::Command& command) const {
    if (share.commands == CommandLevel::full) return Allow();
    if (share.commands == CommandLevel::ask) return Ask();
    if (share.files == FileAccess::none && reads_files(command.text))
      return Ask{.reason = ApprovalReason::filesNotShared};
    // Must precede the rules, as one ending in "*" could match a command of any length.
    if (characters(command.text).size() > longest_logged) return Ask{.reason = ApprovalReason::tooLongToLog};
    if (std::ranges::any_of(share.rules, [&](auto& rule) { return rule_matches(rule, command.text); }))
      return Allow();
    // Comes after the rules, so an exact rule for such a command has already allowed it. Otherwise
    // the user gets the reason and no suggested rule.
    if (may_read_typing(command.text)) return Ask{.reason = ApprovalReason::mayReadTyping};
    // Suggests no rule if the share is full: with one more, it could no longer be saved.
    if (share.rules.size() >= most_rules) return Ask();
    return Ask{.suggested_rule = rule_for(command.text)};
  }

  Decision operator()(const action::TerminalInput& input) const {
    constexpr std::string_view interrupt = "\x03";
    // Under an allowlist, Ctrl+C passes only as the entire input; "\x03" followed by other bytes
    // needs approval.
    bool stops_its_own =
        share.commands == CommandLevel::allowlist && input.bytes == interrupt && !input.in_users_hands;
    if (share.commands == CommandLevel::full || stops_its_own) return Allow();
    return Ask();
  }

  Decision operator()(action::ReadFiles read) const {
    if (share.files == FileAccess::none) return not_shared();
    if (read.as_root && !share.filesAsRoot) return Refuse{std::string(not_as_root)};
    return Allow();
  }

  Decision operator()(action::WriteFiles write) const {
    if (share.files == FileAccess::none) return not_shared();
    if (share.files == FileAccess::read)
      return Refuse{"Files on this server are shared for reading only; writing is not allowed."};
    if (write.as_root && !share.filesAsRoot) return Refuse{std::string(not_as_root)};
    // Writing as root needs approval even with full command rights.
    if (write.as_root || share.commands != CommandLevel::full) return Ask();
    return Allow();
  }

  Decision operator()(action::OpenTerminal) const { return Allow(); }  // input is decided about later

  static Refuse not_shared() { return {"Files on this server are not shared with AI agents."}; }
};

}  // namespace

Decision decide(const Levels& share, const AgentAction& action) { return std::visit(Judge{share}, action); }

void limit(Levels& share, const Limits& limits) {
  share.commands.value = std::min(share.commands.value, limits.commands);
  share.files.value = std::min(share.files.value, limits.files);
  // Uses the file level just reduced above, so this line must stay last: if the team's limit is
  // none, root access goes too.
  share.filesAsRoot.value = share.filesAsRoot && limits.filesAsRoot && share.files != FileAccess::none;
}

// One lowered level is enough, even if another rose. Root access counts only together with file
// access.
bool is_lower(const Levels& now, const Levels& before) {
  auto as_root = [](const Levels& share) { return share.filesAsRoot && share.files != FileAccess::none; };
  return now.commands.value < before.commands.value || now.files.value < before.files.value ||
         (as_root(before) && !as_root(now));
}

}  // namespace vostel::agents
