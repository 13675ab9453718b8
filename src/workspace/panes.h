#pragma once

#include "workspace/state.h"

/// Splits tabs into panes, and moves panes. Unless a comment says otherwise, `tab` may be any pane of the
/// tab.
namespace vostel::workspace {

/// Whether tabs of this type can be panes: terminals, file lists and new tabs can; settings and editors
/// can't.
bool can_be_pane(TabType type);
/// Fails if the panes of a tab, or the tab itself, can't join those of another tab that can have panes.
Changed<void> may_join(const SessionState& state, const std::string& tab, const std::string& host);

/// Splits a pane in half and adds a new tab.
Changed<void> split_pane(Draft& draft, const std::string& tab, SplitOrientation orientation, bool new_first,
                         SessionTab new_tab);
/// Moves a pane within its tab, or a tab with all its panes into another one.
Changed<void> place_pane(Draft& draft, const std::string& dragged, const PanePlacement& placement);
/// Turns a pane into a tab of its own: at the given place, or directly after the tab that it leaves.
Changed<void> move_pane_to_tab(Draft& draft, const std::string& tab,
                               const std::optional<std::string>& to_window, std::optional<uint64_t> index);
Changed<void> close_pane(Draft& draft, const std::string& tab);
/// Remembers which pane of its tab has the keyboard.
Changed<void> use_pane(Draft& draft, const std::string& tab);

Changed<void> set_pane_ratio(Draft& draft, const std::string& tab, const std::string& split_id, double ratio);
Changed<void> set_pane_broadcast(Draft& draft, const std::string& tab, bool enabled);
Changed<void> set_pane_name(Draft& draft, const std::string& tab, const std::optional<std::string>& name);

}  // namespace vostel::workspace
