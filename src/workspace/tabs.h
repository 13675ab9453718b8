#pragma once

#include "workspace/state.h"

/// Changes of windows and of the tabs in their lists. A window is given by its key; without one it's the main
/// window. Events repeat the key as it was given.
namespace vostel::workspace {

using Key = Nullable<std::string>;

Changed<void> create_window(Draft& draft, const std::string& id, std::optional<WindowType> type);
/// Its tabs go with it. A window that isn't there is no failure.
Changed<void> close_window(Draft& draft, const std::string& key);
Changed<void> set_window_type(Draft& draft, const Key& window, WindowType type);

/// A tab that nobody lists yet.
SessionTab new_tab(std::string id, CreateTabConfig config);
Changed<SessionTab> create_tab(Draft& draft, const Key& window, CreateTabConfig config);
Changed<SessionTab> update_tab(Draft& draft, const std::string& tab, TabUpdates updates);
Changed<void> set_unsaved(Draft& draft, const std::string& tab, bool unsaved);
/// With its panes. A tab that is itself a pane leaves the others alone.
Changed<void> close_tab(Draft& draft, const std::string& tab);
Changed<void> move_tab(Draft& draft, const std::string& tab, const Key& to_window,
                       std::optional<uint64_t> index);
Changed<void> reorder_tab(Draft& draft, const Key& window, const std::string& tab, uint64_t index);
/// A pane stands for the tab that it's in; nothing leaves the window without an active tab.
Changed<void> set_active_tab(Draft& draft, const Key& window, Nullable<std::string> tab);

}  // namespace vostel::workspace
