#pragma once

#include "workspace/state.h"

/// Splitting tabs into panes, and moving panes about. A `tab` is any pane of the tab that is meant, unless
/// it's said otherwise.
namespace vostel::workspace {

/// Terminals, file lists and new tabs can stand side by side; settings and editors can't.
bool can_be_pane(TabType type);
/// Whether a tab can go into another tab's panes, with all that it shows.
bool can_be_docked(const SessionState& state, const std::string& tab);

/// Gives half of a pane to a new tab.
Changed<void> split_pane(Draft& draft, const std::string& tab, SplitOrientation orientation, bool new_first,
                         SessionTab new_tab);
/// Moves a pane within its tab, or a tab with all its panes into another one.
Changed<void> place_pane(Draft& draft, const std::string& dragged, const PanePlacement& placement);
/// Makes a pane a tab of its own: where it was told to, or right behind the tab that it leaves.
Changed<void> move_pane_to_tab(Draft& draft, const std::string& tab,
                               const std::optional<std::string>& to_window, std::optional<uint64_t> index);
Changed<void> close_pane(Draft& draft, const std::string& tab);

Changed<void> set_pane_ratio(Draft& draft, const std::string& tab, const std::string& split_id, double ratio);
Changed<void> set_pane_broadcast(Draft& draft, const std::string& tab, bool enabled);
Changed<void> set_pane_name(Draft& draft, const std::string& tab, const std::optional<std::string>& name);

}  // namespace vostel::workspace
