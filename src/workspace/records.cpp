#include "workspace/records.h"

#include <algorithm>
#include <array>

namespace vostel::workspace {
namespace {

// In the order of the enumerators.
constexpr std::array<std::string_view, 6> tab_types = {"ssh",         "sftp",     "welcome",
                                                       "file-editor", "settings", "page"};
constexpr std::array<std::string_view, 3> window_types = {"connection", "file-editor", "mixed"};

template <class Enum, size_t N>
std::optional<Enum> find_name(const std::array<std::string_view, N>& names, std::string_view name) {
  auto found = std::ranges::find(names, name);
  if (found == names.end()) return std::nullopt;
  return static_cast<Enum>(found - names.begin());
}

template <class Enum, size_t N>
Result<Enum> read_name(const std::array<std::string_view, N>& names, const json::value& value) {
  if (!value.is_string()) return record::detail::wrong_type(value, "a string");
  if (auto found = find_name<Enum>(names, value.get_string())) return *found;
  std::string all;
  for (auto name : names) all += (all.empty() ? "`" : ", `") + std::string(name) + "`";
  return fail("unknown variant, expected one of " + all);
}

}  // namespace

std::optional<WindowType> parse_window_type(std::string_view text) {
  return find_name<WindowType>(window_types, text);
}
std::string_view name_of(WindowType type) { return window_types[static_cast<size_t>(type)]; }

PaneNode::PaneNode(Split split) : node_(std::make_shared<const Split>(std::move(split))) {}

const Split* PaneNode::split() const {
  auto* split = std::get_if<std::shared_ptr<const Split>>(&node_);
  return split ? split->get() : nullptr;
}

json::value PaneNode::to_json() const {
  if (auto* tab = leaf()) return {{"kind", "leaf"}, {"tabId", *tab}};
  json::object object{{"kind", Split::tag}};
  record::detail::write_members(*split(), object);
  return object;
}

}  // namespace vostel::workspace

namespace vostel::record {

using workspace::TabType, workspace::WindowType;

template <>
Result<TabType> from_json(const json::value& value) {
  return workspace::read_name<TabType>(workspace::tab_types, value);
}
template <>
json::value to_json(const TabType& type) {
  return json::string(workspace::tab_types[static_cast<size_t>(type)]);
}
template <>
Result<WindowType> from_json(const json::value& value) {
  return workspace::read_name<WindowType>(workspace::window_types, value);
}
template <>
json::value to_json(const WindowType& type) {
  return json::string(workspace::name_of(type));
}

}  // namespace vostel::record
