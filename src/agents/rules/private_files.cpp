#include "agents/rules/private_files.h"

#include <algorithm>
#include <ranges>
#include <span>
#include <vector>

#include "base/text.h"

namespace vostel::agents {
namespace {

/// Whether a name in a path is "..", or a shell may replace it by that.
bool leads_up(std::string_view name) {
  return name.size() > 1 && name[0] == '.' && std::string_view(".*?[").contains(name[1]);
}

/// Whether a shell may replace a name in a path by any other without a dot, or by "..".
bool is_pattern(std::string_view name) {
  if (name.find_first_of("*?[") == name.npos) return false;
  return leads_up(name) || name.contains('[') || !name.contains('.');
}

std::vector<std::string_view> names_in(std::string_view path) {
  std::vector<std::string_view> names;
  for (auto part : std::views::split(path, '/'))
    if (std::string_view name(part); !name.empty() && name != ".") names.push_back(name);
  return names;
}

/// Whether the names after "/proc" in a path lead to what was typed into a program or given to it.
bool is_programs_own(std::span<const std::string_view> names) {
  constexpr std::string_view harmless[] = {"cgroup", "comm",      "io",   "limits", "mountinfo",
                                           "mounts", "oom_score", "stat", "statm",  "status"};
  auto name = names[0];
  bool is_program = name.find_first_not_of("0123456789") == name.npos || name == "self" ||
                    name == "thread-self" || is_pattern(name);
  if (!is_program) return name == "kcore";  // the memory of all programs
  if (names.size() > 1 && names[1] == "net")
    return std::ranges::any_of(names, leads_up);  // /proc/net is a link
  return names.size() != 2 || std::ranges::count(harmless, names[1]) == 0;
}

}  // namespace

// /dev and /proc may begin anywhere in an argument, as links may lead to them, and some logins begin in "/".
bool may_be_private(std::string_view argument) {
  constexpr std::string_view terminals[] = {"pts",  "fd",      "stdin", "stdout", "stderr",
                                            "char", "console", "input", "core",   "mem"};
  constexpr std::string_view numbered[] = {"tty", "vcs", "hidraw"};
  std::string path;
  for (char c : argument)
    if (c != '"' && c != '\'') path += ascii_lower(c);  // some systems ignore the case
  auto names = names_in(path);
  std::string_view folder;
  bool is_top = false;  // the folder may be in "/"
  auto is = [&](std::string_view place) {
    return folder == place || (folder.starts_with('-') && folder.ends_with(place));  // "--files0-from=dev"
  };
  for (size_t i = 0; i < names.size(); ++i) {
    auto name = names[i];
    // "~sys" is /dev on Debian.
    bool is_any =
        folder == ".." || (is_top && is_pattern(folder)) || (folder.starts_with('~') && folder.size() > 1);
    bool is_terminal = std::ranges::count(terminals, name) > 0 ||
                       std::ranges::any_of(numbered, [&](auto begin) { return name.starts_with(begin); });
    if ((is_any || is("dev")) && (is_terminal || is_pattern(name))) return true;
    if ((is_any || is("proc")) && is_programs_own(std::span(names).subspan(i))) return true;
    is_top = folder.empty() || folder.starts_with('~') || leads_up(folder);
    folder = name;
  }
  return false;
}

bool is_private(std::string_view real_path) {
  auto names = names_in(real_path);
  for (size_t i = 1; i < names.size(); ++i)
    if (names[i - 1] == "proc" && is_programs_own(std::span(names).subspan(i))) return true;
  return false;
}

}  // namespace vostel::agents
