/*
 * Checks, normalizes and matches the rules that allow commands on a server. Rules and commands are
 * both cut up by words() and compared word by word, so the amount of white space between words
 * makes no difference. Shell syntax is refused on both sides, since a shell would not take such a
 * text as plain words. rule_for() goes the other way and turns a command into a rule, through the
 * same validation.
 */
#include "agents/rules/command_rule.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "agents/rules/characters.h"
#include "agents/rules/private_files.h"

namespace vostel::agents {
namespace {

bool has_shell_syntax(std::string_view text) {
  constexpr std::string_view syntax = "!$&();<>\\`{|}";
  return std::ranges::any_of(characters(text), [&](Character character) {
    char32_t code = character.code;
    // The range check must come before the cast, which would cut U+0124 down to 0x24 and take it
    // for "$".
    if (code < 0x80 && syntax.contains(static_cast<char>(code))) return true;
    return (is_control(code) && code != '\t') || is_invisible(code);
  });
}

std::string joined(const std::vector<std::string_view>& words) {
  return fmt::format("{}", fmt::join(words, " "));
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
  // `end() - 1` needs the check for an empty rule above. "ls * -l" fails here, "ls *.txt" at the
  // next check.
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
  // A bare "*" has no words left here and would otherwise match every command. A "*" before the
  // last word can't come from a validated rule, so it matches nothing.
  if (wanted.empty() || std::ranges::count(wanted, "*") > 0) return false;
  // "df *" needs at least one word, so it takes "df" and "df -h"; "df" needs exactly one and
  // doesn't take "df -h".
  if (any_arguments ? given.size() < wanted.size() : given.size() != wanted.size()) return false;
  // A rule without "*" skips this, so a private file can still be allowed by naming it in full.
  if (any_arguments && may_read_typing(command)) return false;
  return std::ranges::equal(wanted, given | std::views::take(wanted.size()));
}

bool may_read_typing(std::string_view command) {
  auto given = words(command);
  if (given.empty() || given[0] == "ls") return false;  // it shows only names
  return std::ranges::any_of(given, may_be_private);
}

std::optional<std::string> rule_for(std::string_view command) {
  // In a command, "*" stands for file names. In a rule, it would allow any arguments.
  if (command.contains('*')) return {};
  auto rule = validate_command_rule(command);
  return rule ? std::optional(std::move(*rule)) : std::nullopt;
}

// Written in the normalized form that validate_command_rule() returns. The list is filled at
// program start, so initializers of globals in other source files must not rely on it.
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
