#pragma once

#include "workspace/state.h"

/// Changes windows and the tabs in their lists. Windows are identified by their key; no key means the main
/// window. Events contain the key as it was passed.
namespace vostel::workspace {

using Key = Nullable<std::string>;

Changed<void> create_window(Draft& draft, const std::string& id, std::optional<WindowType> type);
/// Closes a window and its tabs. Succeeds if the window doesn't exist.
Changed<void> close_window(Draft& draft, const std::string& key);
Changed<void> set_window_type(Draft& draft, const Key& window, WindowType type);

/// Creates a tab that isn't in any window's list yet.
SessionTab new_tab(std::string id, CreateTabConfig config);
Changed<SessionTab> create_tab(Draft& draft, const Key& window, CreateTabConfig config);
Changed<SessionTab> update_tab(Draft& draft, const std::string& tab, TabUpdates updates);
Changed<void> set_unsaved(Draft& draft, const std::string& tab, bool unsaved);
/// Sets whether the host of a session is silent, in the tabs that show the session.
Changed<void> set_silent(Draft& draft, const std::string& session, bool silent);
/// Closes a tab with its panes. If `tab` is itself a pane, the other panes stay open.
Changed<void> close_tab(Draft& draft, const std::string& tab);
Changed<void> move_tab(Draft& draft, const std::string& tab, const Key& to_window,
                       std::optional<uint64_t> index);
Changed<void> reorder_tab(Draft& draft, const Key& window, const std::string& tab, uint64_t index);
/// Makes a tab active; for a pane, the tab that contains it. An empty `tab` leaves the window without an
/// active one.
Changed<void> set_active_tab(Draft& draft, const Key& window, Nullable<std::string> tab);

}  // namespace vostel::workspace
