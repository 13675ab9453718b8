#pragma once

#include <algorithm>
#include <span>
#include <string>
#include <vector>

#include "base/text.h"

namespace vostel::sessions {

/// Returns the position at which the last name in a path begins.
size_t name_begins(std::string_view path);
inline std::string_view name_of(std::string_view path) { return path.substr(name_begins(path)); }

/// Returns a folder's path without slashes at its end; the root stays "/".
std::string_view without_slashes(std::string_view folder);

/// Whether a folder's entry can have this name. Hostile servers also list other names.
bool is_name(std::string_view name);

/// Whether one of the names in a path is this one, such as "..".
bool has_name(std::string_view path, std::string_view name);

/// Returns the path of a folder's entry.
std::string child_path(std::string_view folder, std::string_view name);

/// Cuts a name to at most this many bytes, without splitting a character.
std::string_view cut_name(std::string_view name, size_t most_bytes);
inline constexpr size_t longest_name = 255;  ///< the limit of nearly every file system

/// Returns "report (2).pdf" for "report.pdf": puts the number before the extension.
std::string numbered_name(std::string_view name, std::string_view number);

/// Sorts items by the name that `name_in(item)` returns: by its lower case, and equal ones by their original
/// form.
template <class T, class NameIn>
void sort_by_name(std::span<T> items, NameIn name_in) {
  struct Key {
    std::string lowered;
    T item;
  };
  std::vector<Key> keys;
  keys.reserve(items.size());
  for (auto& item : items) {
    auto key = lower_case(name_in(item));
    keys.push_back({std::move(key), std::move(item)});
  }
  std::ranges::sort(keys, [&](const Key& a, const Key& b) {
    if (int order = a.lowered.compare(b.lowered)) return order < 0;
    return std::string_view(name_in(a.item)) < std::string_view(name_in(b.item));
  });
  for (size_t i = 0; i < items.size(); ++i) items[i] = std::move(keys[i].item);
}

}  // namespace vostel::sessions
