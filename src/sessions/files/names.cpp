#include "sessions/files/names.h"

#include <algorithm>
#include <ranges>

namespace vostel::sessions {

size_t name_begins(std::string_view path) { return path.rfind('/') + 1; }

std::string_view without_slashes(std::string_view folder) {
  while (folder.size() > 1 && folder.ends_with('/')) folder.remove_suffix(1);
  return folder;
}

bool is_name(std::string_view name) {
  constexpr size_t most_bytes = 1024;  // more than file systems allow
  return !name.empty() && name.size() <= most_bytes &&
         name.find_first_of(std::string_view("/\0", 2)) == name.npos;
}

bool has_name(std::string_view path, std::string_view name) {
  return std::ranges::any_of(std::views::split(path, '/'),
                             [&](auto part) { return std::string_view(part) == name; });
}

std::string child_path(std::string_view folder, std::string_view name) {
  std::string path(without_slashes(folder));
  if (path != "/") path += '/';
  path += name;
  return path;
}

std::string_view cut_name(std::string_view name, size_t most_bytes) {
  if (name.size() <= most_bytes) return name;
  auto continues_character = [&](size_t at) { return (uint8_t(name[at]) & 0xC0) == 0x80; };
  while (most_bytes > 0 && continues_character(most_bytes)) --most_bytes;
  return name.substr(0, most_bytes);
}

std::string numbered_name(std::string_view name, std::string_view number) {
  size_t dot = name.rfind('.');
  bool has_ending = dot != name.npos && dot > 0;
  auto ending = has_ending ? name.substr(dot) : std::string_view();
  auto stem = name.substr(0, name.size() - ending.size());
  std::string rest = " (" + std::string(number) + ")" + std::string(ending);
  return std::string(cut_name(stem, longest_name - std::min(rest.size(), longest_name))) + rest;
}

}  // namespace vostel::sessions
