#pragma once

#include "bridge/events.h"
#include "workspace/records.h"

/// The events for changes of windows, tabs and panes. All windows get them.
namespace vostel::workspace {

struct WindowChange {
  SessionWindow window;
  uint64_t version =
      0;  ///< of the state: one higher than before. A page that missed one loads the state again
};
struct WindowClosed {
  std::string windowId;
  std::vector<std::string> tabIds;
  uint64_t version = 0;
};
struct TabCreated {
  SessionTab tab;
  Nullable<std::string> windowId;
  uint64_t version = 0;
};
struct TabUpdated {
  SessionTab tab;
  uint64_t version = 0;
};
struct TabClosed {
  std::string tabId;
  std::optional<Nullable<std::string>> windowId;  ///< left out for panes that are closed with their tab
  uint64_t version = 0;
  json::value to_json() const;  // an empty Nullable in a std::optional would be left out, too
};
struct TabMoved {
  std::string tabId;
  Nullable<std::string> fromWindowId, toWindowId;
  Nullable<uint64_t> index;
  uint64_t version = 0;
};
struct TabReordered {
  Nullable<std::string> windowId;
  std::string tabId;
  uint64_t newIndex;
  uint64_t version = 0;
};
struct ActiveTabChanged {
  Nullable<std::string> windowId, tabId;
  uint64_t version = 0;
};
/// All records that have changed, in their new state.
struct PanesChanged {
  std::vector<SessionWindow> windows;
  std::vector<SessionTab> tabs;
  std::vector<std::string> removedTabIds;
  uint64_t version = 0;
};
BOOST_DESCRIBE_STRUCT(WindowChange, (), (window, version))
BOOST_DESCRIBE_STRUCT(WindowClosed, (), (windowId, tabIds, version))
BOOST_DESCRIBE_STRUCT(TabCreated, (), (tab, windowId, version))
BOOST_DESCRIBE_STRUCT(TabUpdated, (), (tab, version))
BOOST_DESCRIBE_STRUCT(TabClosed, (), (tabId, windowId, version))
BOOST_DESCRIBE_STRUCT(TabMoved, (), (tabId, fromWindowId, toWindowId, index, version))
BOOST_DESCRIBE_STRUCT(TabReordered, (), (windowId, tabId, newIndex, version))
BOOST_DESCRIBE_STRUCT(ActiveTabChanged, (), (windowId, tabId, version))
BOOST_DESCRIBE_STRUCT(PanesChanged, (), (windows, tabs, removedTabIds, version))

inline const bridge::EventOf<WindowChange> window_created("session-window-created"),
    window_type_set("session-window-type-set");
inline const bridge::EventOf<WindowClosed> window_closed("session-window-closed");
inline const bridge::EventOf<TabCreated> tab_created("session-tab-created");
inline const bridge::EventOf<TabUpdated> tab_updated("session-tab-updated");
inline const bridge::EventOf<TabClosed> tab_closed("session-tab-closed");
inline const bridge::EventOf<TabMoved> tab_moved("session-tab-moved");
inline const bridge::EventOf<TabReordered> tab_reordered("session-tab-reordered");
inline const bridge::EventOf<ActiveTabChanged> active_tab_changed("session-active-tab-changed");
inline const bridge::EventOf<PanesChanged> panes_changed("session-panes-changed");

}  // namespace vostel::workspace
