#include "update/version.h"

#include <algorithm>
#include <regex>

namespace vostel::update {
namespace {

/// Removes the text up to and including `end` from `rest`, and returns it without `end`.
std::string_view take_until(std::string_view& rest, char end) {
  size_t length = std::min(rest.find(end), rest.size());
  auto taken = rest.substr(0, length);
  rest.remove_prefix(std::min(length + 1, rest.size()));
  return taken;
}

/// Compares numbers by value; numbers are lower than words.
std::weak_ordering compare_parts(std::string_view a, std::string_view b) {
  auto is_number = [](std::string_view part) {
    return std::ranges::all_of(part, [](char c) { return c >= '0' && c <= '9'; });
  };
  if (is_number(a) != is_number(b))
    return is_number(a) ? std::weak_ordering::less : std::weak_ordering::greater;
  if (is_number(a) && a.size() != b.size()) return a.size() <=> b.size();
  return a <=> b;
}

std::weak_ordering compare_lists(std::string_view a, std::string_view b) {
  while (!a.empty() && !b.empty())
    if (auto order = compare_parts(take_until(a, '.'), take_until(b, '.')); order != 0) return order;
  return !a.empty() <=> !b.empty();
}

}  // namespace

bool is_version(std::string_view text) {
  static const std::regex form(
      R"((0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*))"
      R"((-(0|[1-9]\d*|\d*[a-zA-Z-][0-9a-zA-Z-]*)(\.(0|[1-9]\d*|\d*[a-zA-Z-][0-9a-zA-Z-]*))*)?)"
      R"((\+[0-9a-zA-Z-]+(\.[0-9a-zA-Z-]+)*)?)");
  return text.size() <= 200 && std::regex_match(text.begin(), text.end(), form);
}

std::weak_ordering compare_versions(std::string_view a, std::string_view b) {
  auto core_of_a = take_until(a, '+'), core_of_b = take_until(b, '+');
  if (auto order = compare_lists(take_until(core_of_a, '-'), take_until(core_of_b, '-')); order != 0)
    return order;
  // A version with a suffix after "-" is older than the one without, and a version with a suffix after "+" is
  // newer.
  if (core_of_a.empty() || core_of_b.empty()) {
    if (auto order = core_of_a.empty() <=> core_of_b.empty(); order != 0) return order;
  }
  if (auto order = compare_lists(core_of_a, core_of_b); order != 0) return order;
  return compare_lists(a, b);
}

}  // namespace vostel::update
