#pragma once

#include <algorithm>
#include <span>
#include <string>
#include <vector>

namespace vostel::sessions {

/// Where the name in a path begins: what is before it ends with "/", or is empty.
size_t name_begins(std::string_view path);
inline std::string_view name_of(std::string_view path) { return path.substr(name_begins(path)); }

/// A folder's path without slashes at its end; the root stays "/".
std::string_view without_slashes(std::string_view folder);

/// Whether something in a folder can have this name. A hostile server lists others too.
bool is_name(std::string_view name);

/// The path of an entry of a folder.
std::string child_path(std::string_view folder, std::string_view name);

/// The beginning of a name that has at most this many bytes and ends with a whole character.
std::string_view cut_name(std::string_view name, size_t most_bytes);
inline constexpr size_t longest_name = 255;  ///< which nearly every file system takes

/// "report (2).pdf" for "report.pdf": the number stands before the ending.
std::string numbered_name(std::string_view name, std::string_view number);

/// The name in small letters of any script. Lists are sorted by it, and equal ones by the name itself.
std::string lowered(std::string_view name);

/// Sorts by the text that `name_in` finds in each item, as lowered() says.
template <class T, class NameIn>
void sort_by_name(std::span<T> items, NameIn name_in) {
  struct Key {
    std::string lowered;
    T item;
  };
  std::vector<Key> keys;
  keys.reserve(items.size());
  for (auto& item : items) {
    auto key = lowered(name_in(item));
    keys.push_back({std::move(key), std::move(item)});
  }
  std::ranges::sort(keys, [&](const Key& a, const Key& b) {
    if (int order = a.lowered.compare(b.lowered)) return order < 0;
    return std::string_view(name_in(a.item)) < std::string_view(name_in(b.item));
  });
  for (size_t i = 0; i < items.size(); ++i) items[i] = std::move(keys[i].item);
}

}  // namespace vostel::sessions
