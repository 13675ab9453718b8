/*
 * Changes which tabs share one place in a window's strip. A split tab has a host, whose id is in
 * the window's `tabIds` and whose record holds the layout; its other panes have records of their
 * own, but only the tree names them. An operation finds the host, changes its layout or stores a
 * new tree with `set_panes`, and then tells the draft which windows and tabs changed. Checks come
 * before the first change, so a refused operation leaves the state as it was. If the host leaves,
 * another pane becomes the host and takes over the layout.
 */
#include "workspace/panes.h"

#include <cmath>

#include "base/random.h"
#include "base/text.h"
#include "workspace/pane_tree.h"

namespace vostel::workspace {
namespace {

using enum WindowError::Kind;

std::unexpected<WindowError> no_tab(std::string id) {
  return std::unexpected(WindowError{tab_not_found, std::move(id)});
}
std::unexpected<WindowError> no_window(std::string key) {
  return std::unexpected(WindowError{window_not_found, std::move(key)});
}
template <class... Args>
std::unexpected<WindowError> refuse(fmt::format_string<Args...> reason, Args&&... args) {
  return std::unexpected(WindowError{invalid_tab, fmt::format(reason, std::forward<Args>(args)...)});
}

std::unexpected<WindowError> too_many_panes() { return refuse("A tab holds at most {} panes", most_panes); }

/// The tree of a tab's panes. If the tab isn't split, it is the tab itself.
PaneNode tree_of(const SessionTab& tab) { return tab.panes ? tab.panes->root : PaneNode(tab.id); }

// Tells two failures apart: an id without a record is not found, while a tab that has a record but
// no window is refused as invalid.
Changed<SessionState::TabLocation> locate(const SessionState& state, const std::string& tab) {
  if (!state.tab(tab)) return no_tab(tab);
  auto place = state.locate(tab);
  if (!place) return refuse("Tab {} is in no window", tab);
  return *place;
}

/// Sets a tab's panes, and keeps the rest of the layout `before`. A single pane needs no layout: the tab's
/// title becomes the layout's name.
void set_panes(SessionTab& host, PaneNode tree, const Nullable<PaneLayout>& before) {
  // `before` may be `host.panes` itself, so it has to be copied before the reset below.
  auto layout = before.value_or(PaneLayout{tree});
  layout.root = std::move(tree);
  host.panes.reset();
  if (layout.root.split())
    host.panes = std::move(layout);
  else if (layout.name)
    host.title = *layout.name;
}

/// The result of removing a pane from its tab.
struct Left {
  std::string window;
  uint64_t index;                 ///< the index of the tab that it left, in the window's list
  std::vector<std::string> tabs;  ///< the tabs that have changed
  bool window_changed;
};

// Takes a pane out of its tree, but keeps its record and puts its id in no list. The caller
// completes the change: `move_pane_to_tab` inserts the id in a window, `close_pane` erases the
// record.
Changed<Left> detach_pane(SessionState& state, const std::string& tab) {
  auto [host_id, window_key] = TRY(locate(state, tab));
  auto& host = *state.tab(host_id);
  if (!host.panes) return refuse("Tab {} is not split", tab);
  auto removed = remove_leaf(host.panes->root, tab);
  if (!removed) return refuse("Tab {} is not a pane", tab);

  auto& window = *state.window(window_key);
  auto place = std::ranges::find(window.tabIds, host_id);
  Left left{window_key, static_cast<uint64_t>(place - window.tabIds.begin()), {host_id}, false};
  auto before = host.panes;
  // A pane other than the host isn't in the window's list, so only the host's tree changes. The
  // root of a layout is a split, so something is left after the removal.
  if (tab != host_id) {
    set_panes(host, std::move(*removed->rest), before);
    return left;
  }
  // The host tab itself is removed: a neighbor becomes the new host.
  if (!removed->neighbour) return refuse("Tab {} has no other pane", tab);
  auto* heir = state.tab(*removed->neighbour);
  if (!heir) return no_tab(*removed->neighbour);
  // The layout moves to the heir, which also takes the old host's position in the strip. If host a
  // leaves row(a, row(b, c)), b replaces a in `tabIds` and holds row(b, c).
  host.panes.reset();
  set_panes(*heir, std::move(*removed->rest), before);
  *place = heir->id;
  if (window.activeTabId == tab) window.activeTabId = heir->id;
  left.tabs.push_back(heir->id);
  left.window_changed = true;
  return left;
}

struct SplitTab {
  std::string id;
  // Refers to the layout in the state, so that callers change it in place.
  PaneLayout& layout;
};
Changed<SplitTab> split_tab_of(SessionState& state, const std::string& pane) {
  auto place = state.locate(pane);
  if (!place) return no_tab(pane);
  auto& panes = state.tab(place->host)->panes;
  if (!panes) return refuse("Tab {} is not split", pane);
  return SplitTab{place->host, *panes};
}

// Keeps a window from being reported twice when a tab moves within it.
std::vector<std::string> distinct(const std::string& a, const std::string& b) {
  return a == b ? std::vector{a} : std::vector{a, b};
}

// One form for the three kinds of placement, so that the code below tests only `side` and
// `at_edge`.
struct Placing {
  std::string target;
  std::optional<PaneSide> side;  ///< empty: replace the target
  bool at_edge = false;
};
Placing parts_of(const PanePlacement& placement) {
  if (auto* beside = std::get_if<Beside>(&placement)) return {beside->target, beside->side};
  if (auto* edge = std::get_if<Edge>(&placement)) return {edge->target, edge->side, true};
  return {std::get<Swap>(placement).target, {}};
}

/// Adds a node to the tree as the placement says. Returns nothing if the tree doesn't contain the target.
std::optional<PaneNode> put(const PaneNode& tree, const PaneNode& added, const Placing& placing) {
  // A swap drops the target's leaf from the tree; `bring_in` then gives that tab a place in the
  // strip.
  if (!placing.side) return replace_leaf(tree, placing.target, added);
  if (placing.at_edge) return dock_at_edge(tree, added, *placing.side, new_id());
  return replace_leaf(tree, placing.target, split_with(placing.target, added, *placing.side, 0.5, new_id()));
}

/// Moves a pane to another place within its tab.
Changed<void> move_within(Draft& draft, const std::string& dragged, const Placing& placing,
                          const std::string& host_id) {
  auto& state = draft.state;
  // `host_id` is the host of the target. This refuses a pane that is dragged onto a different tab
  // while it still belongs to a split one.
  if (TRY(locate(state, dragged)).host != host_id) return refuse("A pane moves only within its own tab");
  auto& host = *state.tab(host_id);
  auto tree = tree_of(host);
  auto missing = [&](const std::string& tab) { return refuse("Tab {} is not a pane of {}", tab, host_id); };
  if (placing.side) {
    // The pane is removed first, so the target is looked up in what remains. Moving a below b in
    // row(a, b) leaves b, which then becomes column(b, a).
    auto removed = remove_leaf(tree, dragged);
    if (!removed || !removed->rest) return missing(dragged);
    auto placed = put(*removed->rest, dragged, placing);
    if (!placed) return missing(placing.target);
    tree = *placed;
  } else {
    tree = exchange(tree, dragged, placing.target);
  }
  // The tab has the same panes as before and keeps its host, so no window's list changes.
  set_panes(host, std::move(tree), host.panes);
  draft.tell_panes_changed({}, {host_id});
  return {};
}

/// Moves a tab from its window's list into the panes of another tab.
Changed<void> bring_in(Draft& draft, const std::string& dragged, const Placing& placing,
                       const std::string& from_key, const SessionState::TabLocation& into) {
  auto& state = draft.state;
  auto& host = *state.tab(into.host);
  TRY(may_join(state, dragged, into.host));
  // The dragged tab's tree goes in whole, so its panes keep their arrangement.
  auto tree = put(tree_of(host), tree_of(*state.tab(dragged)), placing);
  if (!tree) return refuse("Tab {} is not a pane of {}", placing.target, into.host);

  // In a swap, the replaced pane becomes a tab of its own in the place of the dragged one.
  bool swap = !placing.side;
  // If the host itself is swapped out, the dragged tab becomes the host in its place.
  auto new_host = swap && placing.target == into.host ? dragged : into.host;
  auto &from = *state.window(from_key), &to = *state.window(into.window);
  // Must be found before the host is replaced, since both lists can be the same one. Swapping d
  // with host h in [h, d]: `place` is index 1, the replacement gives [d, d], and writing h at
  // `place` gives [d, h]. A later search for d would stop at index 0.
  auto place = std::ranges::find(from.tabIds, dragged);
  std::ranges::replace(to.tabIds, into.host, new_host);
  if (swap)
    *place = placing.target;
  else
    place = from.tabIds.erase(place);
  // The window needs another active tab: the one now at `place`, or the last one if the dragged
  // tab was at the end. From [x, y, d] without d, y becomes active. An emptied window gets null.
  if (from.activeTabId == dragged) {
    if (place == from.tabIds.end() && !from.tabIds.empty()) --place;
    from.activeTabId = from.tabIds.empty() ? std::nullopt : Nullable<std::string>(*place);
  }
  // Comes after the choice above, so that the joined tab wins if both windows are the same.
  to.activeTabId = new_host;

  // The receiving tab's name, broadcast and pane in use carry over to the new host. The dragged
  // tab's own layout ends here, as its panes are already in `tree`.
  auto before = host.panes;
  host.panes.reset();
  state.tab(dragged)->panes.reset();
  set_panes(*state.tab(new_host), std::move(*tree), before);
  std::vector<std::string> tabs{dragged, into.host};
  if (swap && placing.target != into.host) tabs.push_back(placing.target);
  draft.tell_panes_changed(distinct(from_key, into.window), tabs);
  return {};
}

}  // namespace

// Relies on the order of `TabType`: a type declared before `welcome` can be a pane, one after it
// can't.
bool can_be_pane(TabType type) { return type <= TabType::welcome; }

// Both ids must have records, because they are used without a check. The limit counts all panes of
// both tabs: 10 and 6 fit, 10 and 7 don't.
Changed<void> may_join(const SessionState& state, const std::string& tab, const std::string& host) {
  auto joining = leaf_ids(tree_of(*state.tab(tab)));
  for (auto& leaf : joining) {
    auto* pane = state.tab(leaf);
    if (!pane) return no_tab(leaf);
    if (!can_be_pane(pane->type)) return refuse("A pane holds a terminal, SFTP or new tab");
  }
  if (leaf_ids(tree_of(*state.tab(host))).size() + joining.size() > most_panes) return too_many_panes();
  return {};
}

Changed<void> split_pane(Draft& draft, const std::string& tab, SplitOrientation orientation, bool new_first,
                         SessionTab new_tab) {
  auto& state = draft.state;
  auto host_id = TRY(locate(state, tab)).host;
  auto& host = *state.tab(host_id);
  if (!can_be_pane(state.tab(tab)->type) || !can_be_pane(host.type))
    return refuse("Only terminal, SFTP and new tabs can be split");
  if (!can_be_pane(new_tab.type)) return refuse("A pane holds a terminal, SFTP or new tab");
  // Leaves are told apart only by their tab's id, so a new pane can't take one that is in use.
  if (state.tab(new_tab.id))
    return std::unexpected(WindowError{tab_not_made, fmt::format("Tab {} already exists", new_tab.id)});
  auto tree = tree_of(host);
  if (leaf_ids(tree).size() >= most_panes) return too_many_panes();

  // `new_leaf` ends up as the first half, whichever tab it holds. For tab a and new tab n,
  // `new_first` gives (n, a); otherwise the swap gives (a, n).
  PaneNode old_leaf = tab, new_leaf = new_tab.id;
  if (!new_first) std::swap(old_leaf, new_leaf);
  auto split = replace_leaf(tree, tab, Split{new_id(), orientation, 0.5, new_leaf, old_leaf});
  if (!split) return refuse("Tab {} is not a pane of {}", tab, host_id);
  set_panes(host, std::move(*split), host.panes);
  // Copied because the record is moved into the state, and the id is still needed afterwards. No
  // window's list gets it: the new tab is reachable only through the host's tree.
  auto new_tab_id = new_tab.id;
  state.tabs.emplace(new_tab_id, std::move(new_tab));
  draft.tell_panes_changed({}, {host_id, new_tab_id});
  return {};
}

Changed<void> place_pane(Draft& draft, const std::string& dragged, const PanePlacement& placement) {
  auto& state = draft.state;
  auto placing = parts_of(placement);
  if (dragged == placing.target) return refuse("A pane cannot be dropped onto itself");
  if (!state.tab(dragged)) return no_tab(dragged);
  auto into = TRY(locate(state, placing.target));
  if (!can_be_pane(state.tab(into.host)->type))
    return refuse("Only terminal, SFTP and new tabs can be split");
  // Only tabs in a window's list are found here, so no result means that the dragged tab is a pane
  // of a split tab. A host dragged onto one of its own panes is in a list, but also moves within
  // its tab.
  auto from = state.window_of(dragged);
  if (!from || dragged == into.host) return move_within(draft, dragged, placing, into.host);
  return bring_in(draft, dragged, placing, *from, into);
}

Changed<void> move_pane_to_tab(Draft& draft, const std::string& tab,
                               const std::optional<std::string>& to_window, std::optional<uint64_t> index) {
  auto& state = draft.state;
  // Looked up before the pane is detached, so that an unknown window doesn't leave the pane
  // without a place.
  auto* target = state.window(to_window);
  if (!target) return no_window(*to_window);
  auto left = TRY(detach_pane(state, tab));
  auto target_key = to_window.value_or("main");
  uint64_t end = target->tabIds.size();
  // A pane that leaves the tab at index 1 goes to 2 in the same window, and to the end in another
  // one. An index past the end is lowered to the end.
  auto at = std::min(index.value_or(left.window == target_key ? left.index + 1 : end), end);
  target->tabIds.insert(target->tabIds.begin() + static_cast<std::ptrdiff_t>(at), tab);
  target->activeTabId = tab;

  // A pane that was the host is already in the list.
  if (!holds(left.tabs, tab)) left.tabs.push_back(tab);
  draft.tell_panes_changed(distinct(left.window, target_key), left.tabs);
  return {};
}

Changed<void> close_pane(Draft& draft, const std::string& tab) {
  auto left = TRY(detach_pane(draft.state, tab));
  draft.state.tabs.erase(tab);
  // A closed host would otherwise be reported as changed as well as removed.
  std::erase(left.tabs, tab);
  draft.tell_panes_changed(left.window_changed ? std::vector{left.window} : std::vector<std::string>{},
                           left.tabs, {tab});
  return {};
}

Changed<void> use_pane(Draft& draft, const std::string& tab) {
  auto [host, layout] = TRY(split_tab_of(draft.state, tab));
  // Nothing is told if the pane is already the one in use.
  if (layout.inUse == tab) return {};
  layout.inUse = tab;
  draft.tell_panes_changed({}, {host});
  return {};
}

Changed<void> set_pane_ratio(Draft& draft, const std::string& tab, const std::string& split_id,
                             double ratio) {
  // The limits in `with_ratio` would turn an infinity into an ordinary ratio, but let NaN through.
  if (!std::isfinite(ratio))
    return refuse("Invalid split ratio: {}", std::isnan(ratio) ? "NaN" : ratio > 0 ? "inf" : "-inf");
  auto [host, layout] = TRY(split_tab_of(draft.state, tab));
  auto changed = with_ratio(layout.root, split_id, ratio);
  if (!changed) return refuse("No split {} in tab {}", split_id, host);
  layout.root = std::move(*changed);
  draft.tell_panes_changed({}, {host});
  return {};
}

Changed<void> set_pane_broadcast(Draft& draft, const std::string& tab, bool enabled) {
  auto [host, layout] = TRY(split_tab_of(draft.state, tab));
  layout.broadcast = enabled;
  draft.tell_panes_changed({}, {host});
  return {};
}

Changed<void> set_pane_name(Draft& draft, const std::string& tab, const std::optional<std::string>& name) {
  auto [host, layout] = TRY(split_tab_of(draft.state, tab));
  std::string kept(trimmed(name ? std::string_view(*name) : ""));
  // A name that is missing, or empty after trimming, clears the layout's name.
  layout.name = kept.empty() ? std::nullopt : Nullable<std::string>(std::move(kept));
  draft.tell_panes_changed({}, {host});
  return {};
}

}  // namespace vostel::workspace
