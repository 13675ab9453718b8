#pragma once

#include "workspace/change_events.h"

namespace vostel::workspace {

/// Why a change of windows, tabs or panes failed.
struct WindowError {
  enum class Kind { tab_not_found, window_not_found, invalid_tab, invalid_window, tab_not_made };
  Kind kind;
  std::string about;  ///< the id that wasn't found, or the reason

  operator Error() const;
  std::string for_log() const;  ///< `InvalidTabState("Tab not in any window")`
};
template <class T>
using Changed = Result<T, WindowError>;

/// All windows, tabs and panes.
///
/// Each tab is either in the list of one window, or a pane of a tab that is. Panes have no panes of their
/// own. A tab that is split is one of its own panes.
struct SessionState {
  std::map<std::string, SessionWindow> windows;  ///< by key; "main" is always there
  std::map<std::string, SessionTab> tabs;
  uint64_t version = 0;  ///< increases with each change

  SessionState();

  SessionWindow* window(const std::optional<std::string>& key);
  SessionTab* tab(const std::string& id);
  const SessionTab* tab(const std::string& id) const;

  /// The key of the window whose list contains a tab; empty for panes.
  std::optional<std::string> window_of(const std::string& tab) const;
  struct TabLocation {
    std::string host;  ///< the tab in whose panes it is, or the tab itself
    std::string window;
  };
  std::optional<TabLocation> locate(const std::string& tab) const;
  /// The other tabs in a tab's panes, in their order.
  std::vector<std::string> panes_of(const std::string& tab) const;
};
BOOST_DESCRIBE_STRUCT(SessionState, (), (windows, tabs, version))

/// A pending change: the new state, and the events that pages will get. The functions that change windows,
/// tabs and panes work on a draft. If one fails, the draft is dropped and nothing has changed.
struct Draft {
  struct News {
    std::string event;
    json::object payload;
  };
  SessionState state;
  std::vector<News> news;

  /// Adds an event. Its version is filled in when the change is made.
  template <class T>
  void tell(const bridge::EventOf<T>& event, const std::type_identity_t<T>& payload) {
    news.push_back({event().text, record::to_json(payload).as_object()});
  }
  /// Adds an event with the new state of these windows and tabs.
  void tell_panes_changed(const std::vector<std::string>& windows, const std::vector<std::string>& tabs,
                          const std::vector<std::string>& removed = {});
};

int64_t now_in_seconds();
inline bool holds(const std::vector<std::string>& ids, const std::string& id) {
  return std::ranges::find(ids, id) != ids.end();
}

}  // namespace vostel::workspace
