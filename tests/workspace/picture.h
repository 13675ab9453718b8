#pragma once

#include "workspace/tabs.h"

namespace vostel::workspace::test {

/// A tree of panes in a line: "a|b" side by side, "a/b" one above the other, shares other than a half in
/// percent.
inline std::string picture(const PaneNode& node) {
  if (auto* tab = node.leaf()) return *tab;
  auto& split = *node.split();
  auto half = [](const PaneNode& node) { return node.leaf() ? picture(node) : "(" + picture(node) + ")"; };
  auto share = split.ratio == 0.5 ? "" : fmt::format("{:.0f}%", split.ratio * 100);
  return half(split.first) + share + (split.orientation == SplitOrientation::row ? "|" : "/") +
         half(split.second);
}

/// All windows in a line: "main: a *b[b|c], w: -". The star marks the active tab.
inline std::string picture(const SessionState& state) {
  std::string text;
  for (auto& [key, window] : state.windows) {
    text += (text.empty() ? "" : ", ") + key + ":";
    for (auto& id : window.tabIds) {
      auto& tab = state.tabs.at(id);
      text += (window.activeTabId == id ? " *" : " ") + id;
      if (tab.panes) text += "[" + picture(tab.panes->root) + "]";
      if (tab.title != id) text += "'" + tab.title + "'";
    }
    if (window.tabIds.empty()) text += " -";
  }
  return text;
}

inline CreateTabConfig terminal(std::string id, TabType type = TabType::ssh) {
  return {.id = id, .title = id, .tabType = type, .status = TabStatus::connected};
}

}  // namespace vostel::workspace::test
