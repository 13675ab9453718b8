/*
 * Words the desktop notifications for requests that wait for the user. Both public functions pass
 * the names of the agent and host through notice_name(), which yields one short line or a general
 * phrase, and put the result into fixed sentences.
 */
#include "agents/access/approval.h"

#include "agents/rules/characters.h"

namespace vostel::agents {
namespace {

/// Puts a name on one line and shortens it if necessary.
std::string notice_name(std::string_view name, std::string_view otherwise) {
  constexpr size_t longest = 60;
  std::string line;
  bool gap = false;
  size_t count = 0;
  for (auto [code, bytes] : characters(name)) {
    if (is_white_space(code) || is_control(code)) {
      // A gap is written only before the next visible character, so white space at either end
      // vanishes and a run of it becomes one space: " a \n b " gives "a b", with a count of 3.
      gap = !line.empty();
      continue;
    }
    if (gap) line += ' ';
    line += bytes;
    count += 1 + gap;
    gap = false;
  }
  if (line.empty()) return std::string(otherwise);
  if (count <= longest) return line;
  auto cut = shortened(line, longest - 1);
  // The last word may end exactly at the limit.
  constexpr std::string_view ellipsis = "…";
  // Takes the ellipsis off by its size in bytes, so that spaces before it can go too: "build …"
  // becomes "build…".
  cut.resize(cut.size() - ellipsis.size());
  while (cut.ends_with(' ')) cut.pop_back();
  return cut.append(ellipsis);
}

std::string_view wish(ApprovalKind kind) {
  switch (kind) {
    case ApprovalKind::terminalInput:
      return "type into a terminal";
    case ApprovalKind::writeFile:
      return "write a file";
    case ApprovalKind::hostKey:
      return "work on files as root";
    // Covers `command`. prompt_of() returns before it gets here with `sudoPassword`.
    default:
      return "run a command";
  }
}

}  // namespace

ApprovalPrompt prompt_of(const Approval& approval) {
  auto agent = notice_name(approval.agentName, "An AI agent");
  auto server = notice_name(approval.hostName, "a server");
  if (approval.kind == ApprovalKind::sudoPassword)
    return {
        agent + " needs sudo's password",
        fmt::format("It wants to work on files as root on {}. Open vostel to enter the password or deny it.",
                    server)};
  return {agent + " needs your approval",
          fmt::format("It wants to {} on {}. Open vostel to allow or deny it.", wish(approval.kind), server)};
}

ApprovalPrompt prompt_to_sign_in(const std::string& agent_name, const std::string& host_name) {
  return {notice_name(agent_name, "An AI agent") + " needs you to sign in",
          fmt::format("It wants to open a terminal on {}. Open vostel to sign in or cancel it.",
                      notice_name(host_name, "a server"))};
}

}  // namespace vostel::agents
