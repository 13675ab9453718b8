#pragma once

#include "workspace/records.h"

/// The trees in which a tab's panes stand. Each function gives a new tree.
namespace vostel::workspace {

inline constexpr size_t most_panes = 16;

/// The tabs from the left and the top to the right and the bottom.
std::vector<std::string> leaf_ids(const PaneNode& tree);

/// Puts another node in the place of a tab. Nothing when the tree doesn't have the tab.
std::optional<PaneNode> replace_leaf(const PaneNode& tree, const std::string& tab, const PaneNode& by);

/// Splits `existing`, so that `added` stands on that side of it and gets that share.
PaneNode split_with(const PaneNode& existing, const PaneNode& added, PaneSide side, double share,
                    std::string split_id);
/// Puts a node along an edge of the whole tree, as wide as what already stands there side by side.
PaneNode dock_at_edge(const PaneNode& tree, const PaneNode& added, PaneSide side, std::string split_id);
PaneNode exchange(const PaneNode& tree, const std::string& a, const std::string& b);

struct Removed {
  std::optional<std::string> neighbour;  ///< who gets the place; nobody when the tab stood alone
  std::optional<PaneNode> rest;
};
/// Nothing when the tree doesn't have the tab.
std::optional<Removed> remove_leaf(const PaneNode& tree, const std::string& tab);

/// Nothing when there's no such split.
std::optional<PaneNode> with_ratio(const PaneNode& tree, const std::string& split_id, double ratio);

}  // namespace vostel::workspace
