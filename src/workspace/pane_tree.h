#pragma once

#include "workspace/records.h"

/// Functions on trees of panes. Each returns a new tree.
namespace vostel::workspace {

inline constexpr size_t most_panes = 16;  ///< pages know it too: `mostPanes`

/// The ids of the tabs, from left to right and from top to bottom.
std::vector<std::string> leaf_ids(const PaneNode& tree);

/// Replaces a tab by another node. Returns nothing if the tree doesn't contain the tab.
std::optional<PaneNode> replace_leaf(const PaneNode& tree, const std::string& tab, const PaneNode& by);

/// Splits `existing`, so that `added` is on that side of it and gets that share.
PaneNode split_with(const PaneNode& existing, const PaneNode& added, PaneSide side, double share,
                    std::string split_id);
/// Adds a node along an edge of the whole tree, with the same share as each pane that is already in this
/// direction.
PaneNode dock_at_edge(const PaneNode& tree, const PaneNode& added, PaneSide side, std::string split_id);
PaneNode exchange(const PaneNode& tree, const std::string& a, const std::string& b);

struct Removed {
  std::optional<std::string> neighbour;  ///< the pane that fills the freed space; empty if there is none
  std::optional<PaneNode> rest;
};
/// Returns nothing if the tree doesn't contain the tab.
std::optional<Removed> remove_leaf(const PaneNode& tree, const std::string& tab);

/// Returns nothing if the tree doesn't contain the split.
std::optional<PaneNode> with_ratio(const PaneNode& tree, const std::string& split_id, double ratio);

}  // namespace vostel::workspace
