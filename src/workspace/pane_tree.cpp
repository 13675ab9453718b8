/*
 * Edits pane trees by building new ones. A function walks down to the tab or split it looks for,
 * then makes new splits on the way back up, while the halves it didn't touch are shared with the
 * old tree. Where a search can fail, an empty optional from one half sends it to the other, and
 * empty from both goes up to the caller.
 */
#include "workspace/pane_tree.h"

#include <algorithm>

namespace vostel::workspace {
namespace {

// A smaller pane would be too hard to see and to enlarge again.
double kept_ratio(double ratio) { return std::clamp(ratio, 0.05, 0.95); }

SplitOrientation orientation_of(PaneSide side) {
  return side == PaneSide::left || side == PaneSide::right ? SplitOrientation::row : SplitOrientation::column;
}

// Keeps the id, direction and ratio, so a split stays the same split when something below it
// changes.
PaneNode with_halves(const Split& split, PaneNode first, PaneNode second) {
  return Split{split.id, split.orientation, split.ratio, std::move(first), std::move(second)};
}

/// The number of panes next to each other in this direction.
size_t cells_along(const PaneNode& tree, SplitOrientation orientation) {
  // A split in the other direction counts as one cell, whatever is inside it: row(a, row(b, c))
  // gives 3, row(a, column(b, c)) gives 2.
  auto* split = tree.split();
  if (!split || split->orientation != orientation) return 1;
  return cells_along(split->first, orientation) + cells_along(split->second, orientation);
}

std::string end_leaf(const PaneNode& tree, PaneNode Split::* half) {
  auto* node = &tree;
  while (auto* split = node->split()) node = &(split->*half);
  return *node->leaf();
}

}  // namespace

std::vector<std::string> leaf_ids(const PaneNode& tree) {
  if (auto* tab = tree.leaf()) return {*tab};
  auto ids = leaf_ids(tree.split()->first);
  std::ranges::move(leaf_ids(tree.split()->second), std::back_inserter(ids));
  return ids;
}

std::optional<PaneNode> replace_leaf(const PaneNode& tree, const std::string& tab, const PaneNode& by) {
  if (auto* leaf = tree.leaf()) return *leaf == tab ? std::optional(by) : std::nullopt;
  auto& split = *tree.split();
  if (auto first = replace_leaf(split.first, tab, by))
    return with_halves(split, std::move(*first), split.second);
  if (auto second = replace_leaf(split.second, tab, by))
    return with_halves(split, split.first, std::move(*second));
  return std::nullopt;
}

// The stored ratio is the first half's share. A node added at the right with share 0.25 is the
// second half, so 0.75 is stored.
PaneNode split_with(const PaneNode& existing, const PaneNode& added, PaneSide side, double share,
                    std::string split_id) {
  auto orientation = orientation_of(side);
  if (side == PaneSide::left || side == PaneSide::top)
    return Split{std::move(split_id), orientation, kept_ratio(share), added, existing};
  return Split{std::move(split_id), orientation, kept_ratio(1 - share), existing, added};
}

// With three equal panes in a row, the new one gets 1 / (3 + 1) = 0.25, and the others share the
// remaining 0.75.
PaneNode dock_at_edge(const PaneNode& tree, const PaneNode& added, PaneSide side, std::string split_id) {
  auto cells = static_cast<double>(cells_along(tree, orientation_of(side)));
  return split_with(tree, added, side, 1 / (cells + 1), std::move(split_id));
}

// Both tabs must be in the tree: if only one is, its leaf takes the other's id.
PaneNode exchange(const PaneNode& tree, const std::string& a, const std::string& b) {
  if (auto* tab = tree.leaf()) return *tab == a ? b : *tab == b ? a : *tab;
  auto& split = *tree.split();
  return with_halves(split, exchange(split.first, a, b), exchange(split.second, a, b));
}

std::optional<Removed> remove_leaf(const PaneNode& tree, const std::string& tab) {
  if (auto* leaf = tree.leaf()) return *leaf == tab ? std::optional(Removed{}) : std::nullopt;
  auto& split = *tree.split();
  if (auto removed = remove_leaf(split.first, tab)) {
    // An empty `rest` means that this half was the removed leaf itself, so the split dissolves and
    // its other half takes the whole space. The neighbour is that half's nearest leaf: removing c
    // from row(a, row(b, c)) gives b, and row(a, b) remains.
    if (!removed->rest) return Removed{end_leaf(split.second, &Split::first), split.second};
    return Removed{removed->neighbour, with_halves(split, std::move(*removed->rest), split.second)};
  }
  if (auto removed = remove_leaf(split.second, tab)) {
    if (!removed->rest) return Removed{end_leaf(split.first, &Split::second), split.first};
    return Removed{removed->neighbour, with_halves(split, split.first, std::move(*removed->rest))};
  }
  return std::nullopt;
}

std::optional<PaneNode> with_ratio(const PaneNode& tree, const std::string& split_id, double ratio) {
  auto* split = tree.split();
  if (!split) return std::nullopt;
  if (split->id == split_id)
    return Split{split->id, split->orientation, kept_ratio(ratio), split->first, split->second};
  if (auto first = with_ratio(split->first, split_id, ratio))
    return with_halves(*split, std::move(*first), split->second);
  if (auto second = with_ratio(split->second, split_id, ratio))
    return with_halves(*split, split->first, std::move(*second));
  return std::nullopt;
}

}  // namespace vostel::workspace
