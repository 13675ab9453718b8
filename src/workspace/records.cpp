/*
 * Turns window types into their texts and back, and pane trees into JSON. The position of a text
 * in `texts_of` is the value of its enumerator, so both must keep the same order.
 */
#include "workspace/records.h"

#include <algorithm>

namespace vostel::workspace {

std::optional<WindowType> parse_window_type(std::string_view text) {
  auto texts = texts_of(WindowType{});
  auto found = std::ranges::find(texts, text);
  if (found == texts.end()) return std::nullopt;
  return static_cast<WindowType>(found - texts.begin());
}
std::string_view name_of(WindowType type) { return texts_of(type)[static_cast<size_t>(type)]; }

// A split contains nodes, so a node can only hold it through a pointer; copies of the node share
// it.
PaneNode::PaneNode(Split split) : node_(std::make_shared<const Split>(std::move(split))) {}

const Split* PaneNode::split() const {
  auto* split = std::get_if<std::shared_ptr<const Split>>(&node_);
  return split ? split->get() : nullptr;
}

json::value PaneNode::to_json() const {
  if (auto* tab = leaf()) return {{"kind", "leaf"}, {"tabId", *tab}};
  json::object object{{"kind", Split::tag}};
  auto members = record::to_json(*split());
  object.insert(members.get_object().begin(), members.get_object().end());
  return object;
}

}  // namespace vostel::workspace
