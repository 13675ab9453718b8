#include "sessions/root/root_scripts.h"

#include <ranges>

#include "base/embedded.h"
#include "base/random.h"
#include "connect/programs/remote_command.h"

namespace vostel::sessions {
namespace {

constexpr char enter_folder_sh[] = {
#embed "enter_folder.sh"
};
constexpr char guards_sh[] = {
#embed "guards.sh"
};
constexpr char delete_sh[] = {
#embed "delete.sh"
};
constexpr char delete_py[] = {
#embed "delete.py"
};
constexpr char chmod_words_sh[] = {
#embed "chmod_words.sh"
};
constexpr char chmod_sh[] = {
#embed "chmod.sh"
};
constexpr char chmod_py[] = {
#embed "chmod.py"
};
constexpr char ownership_py[] = {
#embed "ownership.py"
};

SftpResult<RootPath> require_root_path(const std::string& path, std::string_view what,
                                       std::string_view doing) {
  if (path.contains('\0')) return invalid_input(std::string(what) + " must not contain NUL bytes.");
  if (auto parsed = parse_root_path(path)) return *parsed;
  return invalid_input(fmt::format("{} as root needs an absolute path without '.' or '..': {}", doing, path));
}

SftpResult<std::string> script(std::initializer_list<std::pair<std::string_view, std::string_view>> values,
                               std::initializer_list<std::string_view> parts) {
  std::string whole;
  for (auto part : parts) whole += part;
  auto script = connect::with_values(whole, values);
  if (!script) return invalid_input(std::move(script.error().text));
  return std::move(*script);
}

/// As chmod reads it: "g+w,o-r".
std::string in_words(const PermissionChange& change) {
  std::string words;
  for (int i = 0; i < 9; ++i) {
    uint32_t bit = 0400u >> i;
    if (!(change.mask & bit)) continue;
    if (!words.empty()) words += ',';
    words += {"uuugggooo"[i], change.mode & bit ? '+' : '-', "rwxrwxrwx"[i]};
  }
  return words;
}

}  // namespace

const std::string_view enter_folder_script = embedded(enter_folder_sh);
const std::string_view guards_script = embedded(guards_sh);
const std::string_view ownership_program = embedded(ownership_py);

std::optional<RootPath> parse_root_path(std::string_view path) {
  if (!path.starts_with('/')) return std::nullopt;
  RootPath parsed;
  for (auto part : std::views::split(path, '/')) {
    std::string_view component(part);
    if (component == "." || component == "..") return std::nullopt;
    if (component.empty()) continue;
    if (!parsed.name.empty()) parsed.parent += "/" + parsed.name;
    parsed.name = component;
  }
  if (parsed.name.empty()) return std::nullopt;
  if (parsed.parent.empty()) parsed.parent = "/";
  return parsed;
}

std::string missing_tools(std::string_view needs, std::string_view action, bool signed_in_as_root) {
  if (signed_in_as_root)
    return fmt::format(
        "{} You are signed in as root, so there is no root to drop: install it on the host, or sign in as "
        "another user.",
        needs);
  return fmt::format("{} Drop root to {} as your user.", needs, action);
}

SftpResult<std::string> delete_as_root(const std::string& path, bool signed_in_as_root) {
  auto [parent, name] = TRY(require_root_path(path, "Delete path", "Deleting"));
  auto missing = missing_tools(
      "Deleting as root needs GNU rm, a BSD rm or Python 3 on the host, or rm and rmdir with /proc on Linux.",
      "delete it", signed_in_as_root);
  return script({{"parent", parent},
                 {"folder_moved", folder_moved},
                 {"name", name},
                 {"shown", path},
                 {"missing_tools", missing},
                 {"python_program", embedded(delete_py)}},
                {enter_folder_script, guards_script, embedded(delete_sh)});
}

SftpResult<std::string> chmod_as_root(const std::string& path, PermissionChange change,
                                      std::optional<uint32_t> listed_uid, bool signed_in_as_root) {
  auto [parent, name] = TRY(require_root_path(path, "Path", "Changing permissions"));
  auto missing = missing_tools(
      "Changing permissions as root needs Python 3 on the host, or ls, ln, mkdir, chmod and awk with /proc "
      "on "
      "Linux.",
      "change them", signed_in_as_root);
  return script({{"parent", parent},
                 {"folder_moved", folder_moved},
                 {"name", name},
                 {"shown", path},
                 {"mode", fmt::format("{:o}", change.mode & change.mask & 0777)},
                 {"mask", fmt::format("{:o}", change.mask & 0777)},
                 {"changes", in_words(change)},
                 {"listed_uid", listed_uid ? std::to_string(*listed_uid) : ""},
                 {"q", random_hex(".vostel-chmod-")},
                 {"missing_tools", missing},
                 {"python_program", std::string(ownership_program).append(embedded(chmod_py))}},
                {enter_folder_script, guards_script, embedded(chmod_words_sh), embedded(chmod_sh)});
}

}  // namespace vostel::sessions
