#include "agents/rules/command_rule.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "agents/rules/characters.h"
#include "base/text.h"

namespace vostel::agents {
namespace {

bool has_shell_syntax(std::string_view text) {
  constexpr std::string_view syntax = "!$&();<>\\`{|}";
  return std::ranges::any_of(characters(text), [&](Character character) {
    char32_t code = character.code;
    if (code < 0x80 && syntax.contains(static_cast<char>(code))) return true;
    return (is_control(code) && code != '\t') || is_invisible(code);
  });
}

std::string joined(const std::vector<std::string_view>& words) {
  return fmt::format("{}", fmt::join(words, " "));
}

/// Whether a name in a path is "..", or a shell may replace it by that.
bool leads_up(std::string_view name) {
  return name.size() > 1 && name[0] == '.' && std::string_view(".*?[").contains(name[1]);
}

/// Whether a shell may replace a name in a path by any other without a dot, or by "..".
bool is_pattern(std::string_view name) {
  if (name.find_first_of("*?[") == name.npos) return false;
  return leads_up(name) || name.contains('[') || !name.contains('.');
}

/// Whether an argument may lead to what the user types elsewhere: to a terminal in /dev, or into a program in
/// /proc. Both may begin anywhere in a path, as links may lead to them, and some logins begin in "/".
bool may_lead_to_typing(std::string_view argument) {
  constexpr std::string_view terminals[] = {"pts", "tty", "fd", "std", "char", "console", "vcs", "input"};
  std::string path;
  for (char c : argument)
    if (c != '"' && c != '\'') path += ascii_lower(c);  // some systems ignore the case
  std::string_view folder;
  bool is_top = false;  // the folder may be in "/"
  auto is = [&](std::string_view place) {
    return folder == place || (folder.starts_with('-') && folder.ends_with(place));  // "--files0-from=dev"
  };
  for (auto part : std::views::split(path, '/')) {
    std::string_view name(part);
    if (name.empty() || name == ".") continue;
    // "~sys" is /dev on Debian.
    bool is_any =
        folder == ".." || (is_top && is_pattern(folder)) || (folder.starts_with('~') && folder.size() > 1);
    bool is_terminal = std::ranges::any_of(terminals, [&](auto begin) { return name.starts_with(begin); });
    bool is_program = (name[0] >= '0' && name[0] <= '9') || name.ends_with("self");
    if ((is_any || is("dev")) && (is_terminal || is_pattern(name))) return true;
    if ((is_any || is("proc")) && (is_program || is_pattern(name))) return true;
    is_top = folder.empty() || folder.starts_with('~') || leads_up(folder);
    folder = name;
  }
  return false;
}

}  // namespace

Result<std::string> validate_command_rule(std::string_view rule) {
  if (has_shell_syntax(rule))
    return fail(
        "A rule cannot contain shell syntax such as ; & | < > $ ( ) !, a backslash, or characters that do "
        "not show.");
  auto parts = words(rule);
  if (parts.empty()) return fail("A rule names a command.");
  if (parts.size() == 1 && parts[0] == "*")
    return fail("A rule names a command; to allow every command, give the server full access.");
  if (std::find(parts.begin(), parts.end() - 1, "*") != parts.end() - 1)
    return fail("Only the last word of a rule can be *, meaning any arguments.");
  if (std::ranges::any_of(parts, [](auto word) { return word.contains('*') && word != "*"; }))
    return fail("* stands alone as the last word of a rule, meaning any arguments.");
  return joined(parts);
}

bool rule_matches(std::string_view rule, std::string_view command) {
  if (has_shell_syntax(command) || has_shell_syntax(rule)) return false;
  auto wanted = words(rule);
  auto given = words(command);
  bool any_arguments = !wanted.empty() && wanted.back() == "*";
  if (any_arguments) wanted.pop_back();
  if (wanted.empty() || std::ranges::count(wanted, "*") > 0) return false;
  if (any_arguments ? given.size() < wanted.size() : given.size() != wanted.size()) return false;
  if (any_arguments && may_read_typing(command)) return false;
  return std::ranges::equal(wanted, given | std::views::take(wanted.size()));
}

bool may_read_typing(std::string_view command) {
  auto given = words(command);
  if (given.empty() || given[0] == "ls") return false;  // it shows only names
  return std::ranges::any_of(given, may_lead_to_typing);
}

std::optional<std::string> rule_for(std::string_view command) {
  // In a command, "*" stands for file names. In a rule, it would allow any arguments.
  if (command.contains('*')) return {};
  auto rule = validate_command_rule(command);
  return rule ? std::optional(std::move(*rule)) : std::nullopt;
}

const std::vector<std::string> suggested_rules{"uptime",
                                               "whoami",
                                               "hostname",
                                               "id",
                                               "date",
                                               "uname *",
                                               "df *",
                                               "du *",
                                               "free *",
                                               "ls *",
                                               "cat *",
                                               "head *",
                                               "tail *",
                                               "wc *",
                                               "ps aux",
                                               "ps -ef",
                                               "systemctl status *",
                                               "docker ps *"};

}  // namespace vostel::agents
