/*
 * Edits windows and tabs in a draft and queues the events that tell pages about the edits. A
 * function usually looks up its window or tab, fails if it is missing, changes the state and then
 * tells the draft, so that events carry the new state. Windows hold ordered lists of tab ids while
 * the tabs sit in one shared map, so creating and closing touch both. Panes are in no window's
 * list: closing one is passed on to close_pane, and activating one activates its host.
 */
#include "workspace/tabs.h"

#include "base/random.h"
#include "workspace/panes.h"

namespace vostel::workspace {
namespace {

using enum WindowError::Kind;

std::unexpected<WindowError> error(WindowError::Kind kind, std::string about) {
  return std::unexpected(WindowError{kind, std::move(about)});
}

// An empty key stands for the main window, which is always there, so `*key` is read only when a
// key was given.
Changed<SessionWindow*> window_of(SessionState& state, const Key& key) {
  auto* window = state.window(key);
  if (!window) return error(window_not_found, *key);
  return window;
}

void tell_active(Draft& draft, const Key& window, const Nullable<std::string>& tab) {
  draft.tell(active_tab_changed, {window, tab});
}

/// Removes a tab from a window's list, and returns whether it was the active one. If so, the first remaining
/// tab becomes active.
bool take_out(SessionWindow& window, const std::string& tab) {
  // Does nothing if the tab isn't in the list. With tabs a, b, c and b active, taking out b makes
  // a active; taking out the only tab leaves no active one.
  std::erase(window.tabIds, tab);
  if (window.activeTabId != tab) return false;
  window.activeTabId = window.tabIds.empty() ? std::nullopt : Nullable<std::string>(window.tabIds.front());
  return true;
}

void put_in(SessionWindow& window, const std::string& tab, uint64_t index) {
  // An index past the end appends: with 2 tabs, index 9 becomes 2.
  auto at = std::min<uint64_t>(index, window.tabIds.size());
  window.tabIds.insert(window.tabIds.begin() + static_cast<std::ptrdiff_t>(at), tab);
}

// A field that is absent from the update keeps its value. One that is present is moved out of the
// update.
template <class T, class Value>
void replace(T& place, std::optional<Value>& by) {
  if (by) place = std::move(*by);
}

}  // namespace

Changed<void> create_window(Draft& draft, const std::string& id, std::optional<WindowType> type) {
  if (draft.state.window(id)) return error(invalid_window, fmt::format("Window {} already exists", id));
  auto& window = draft.state.windows[id] = {.id = id,
                                            .label = WindowName(id).label(),
                                            .createdAt = now_in_seconds(),
                                            .windowType = type.value_or(WindowType::connection)};
  draft.tell(window_created, {window});
  return {};
}

Changed<void> close_window(Draft& draft, const std::string& key) {
  // Keeps the rule that "main" is always in the map, on which lookups without a key rely.
  if (key == "main") return error(invalid_window, "Cannot close main window");
  // Extracting removes the window from the map but keeps its contents readable here. An empty
  // result means there was no such window, which counts as success and sends no event.
  auto closed = draft.state.windows.extract(key);
  if (!closed) return {};
  // A second list, because appending panes to the list being iterated would invalidate the loop.
  // The panes are collected before any tab is erased, while their hosts can still be looked up.
  // Tabs a and b, with pane p in a, give a, b, p.
  auto tabs = closed.mapped().tabIds;
  for (auto& tab : closed.mapped().tabIds)
    std::ranges::move(draft.state.panes_of(tab), std::back_inserter(tabs));
  for (auto& tab : tabs) draft.state.tabs.erase(tab);
  draft.tell(window_closed, {key, tabs});
  return {};
}

Changed<void> set_window_type(Draft& draft, const Key& key, WindowType type) {
  auto* window = TRY(window_of(draft.state, key));
  window->windowType = type;
  draft.tell(window_type_set, {*window});
  return {};
}

SessionTab new_tab(std::string id, CreateTabConfig config) {
  return {.id = std::move(id),
          .title = std::move(config.title),
          .type = config.tabType,
          .status = config.status,
          .sshSessionId = std::move(config.sshSessionId),
          .sftpSessionId = std::move(config.sftpSessionId),
          .hostId = std::move(config.hostId),
          .metadata = std::move(config.metadata),
          .createdAt = now_in_seconds()};
}

Changed<SessionTab> create_tab(Draft& draft, const Key& key, CreateTabConfig config) {
  auto* window = TRY(window_of(draft.state, key));
  auto id = config.id.value_or(new_id());
  // Looks among the tabs of all windows and the panes too, since ids are keys of one map.
  if (draft.state.tab(id)) return error(tab_not_made, fmt::format("Tab {} already exists", id));
  auto& tab = draft.state.tabs[id] = new_tab(id, std::move(config));
  window->tabIds.push_back(id);
  if (!window->activeTabId) window->activeTabId = id;
  draft.tell(tab_created, {tab, key});
  return tab;
}

Changed<SessionTab> update_tab(Draft& draft, const std::string& id, TabUpdates updates) {
  auto* tab = draft.state.tab(id);
  if (!tab) return error(tab_not_found, id);
  replace(tab->title, updates.title);
  replace(tab->type, updates.tabType);
  // Any status in an update ends the silence, even if the status itself stays the same.
  if (updates.status) tab->silent = false;
  replace(tab->status, updates.status);
  replace(tab->sshSessionId, updates.sshSessionId);
  replace(tab->sftpSessionId, updates.sftpSessionId);
  replace(tab->hostId, updates.hostId);
  replace(tab->metadata, updates.metadata);
  draft.tell(tab_updated, {*tab});
  return *tab;
}

Changed<void> set_unsaved(Draft& draft, const std::string& id, bool unsaved) {
  auto* tab = draft.state.tab(id);
  if (!tab) return error(tab_not_found, id);
  // The exchange returns the old flag, so setting the same value twice sends only one event.
  if (std::exchange(tab->unsaved, unsaved) != unsaved) draft.tell(tab_updated, {*tab});
  return {};
}

Changed<void> set_silent(Draft& draft, const std::string& session, bool silent) {
  for (auto& [id, tab] : draft.state.tabs)
    if ((tab.sshSessionId == session || tab.sftpSessionId == session) &&
        std::exchange(tab.silent, silent) != silent)
      draft.tell(tab_updated, {tab});
  return {};
}

Changed<void> close_tab(Draft& draft, const std::string& id) {
  auto& state = draft.state;
  if (!state.tab(id)) return error(tab_not_found, id);
  auto key = state.window_of(id);
  // Being in no list but having a place means that it's a pane. A tab with neither goes on below
  // and is removed without a window.
  if (auto place = state.locate(id); !key && place) return close_pane(draft, id);

  // Read before erasing, as the tab itself knows its panes.
  auto panes = state.panes_of(id);
  for (auto& pane : panes) state.tabs.erase(pane);
  state.tabs.erase(id);
  auto* window = key ? state.window(key) : nullptr;
  bool was_active = window && take_out(*window, id);
  auto window_id = window ? window->id : std::nullopt;

  draft.tell(tab_closed, {id, window_id});
  for (auto& pane : panes) draft.tell(tab_closed, {pane});
  if (was_active) tell_active(draft, window_id, window->activeTabId);
  return {};
}

Changed<void> move_tab(Draft& draft, const std::string& tab, const Key& to_key,
                       std::optional<uint64_t> index) {
  auto& state = draft.state;
  if (!state.tab(tab)) return error(tab_not_found, tab);
  auto from_key = state.window_of(tab);
  if (!from_key) return error(invalid_tab, "Tab not in any window");
  // Both windows are found before anything moves. They may be the same one.
  auto *from = state.window(from_key), *to = TRY(window_of(state, to_key));

  bool was_active = take_out(*from, tab);
  // Kept now because, within one window, the lines below make the moved tab active again. The
  // index counts the list without the tab: moving a to 1 in a, b, c gives b, a, c.
  auto active_left = from->activeTabId;
  put_in(*to, tab, index.value_or(to->tabIds.size()));
  to->activeTabId = tab;

  draft.tell(tab_moved, {tab, from->id, to_key, index});
  if (was_active) tell_active(draft, from->id, active_left);
  tell_active(draft, to_key, tab);
  return {};
}

Changed<void> reorder_tab(Draft& draft, const Key& key, const std::string& tab, uint64_t index) {
  auto* window = TRY(window_of(draft.state, key));
  // The removal is also the membership check. The active tab is stored by id, so it stays active
  // while its position changes.
  if (std::erase(window->tabIds, tab) == 0) return error(invalid_tab, "Tab not in window");
  put_in(*window, tab, index);
  draft.tell(tab_reordered, {key, tab, index});
  return {};
}

Changed<void> set_active_tab(Draft& draft, const Key& key, Nullable<std::string> tab) {
  auto* window = TRY(window_of(draft.state, key));
  // Replaces a pane by its host, but only within this window. With p a pane of h, asking for p
  // activates h, and the event names h. A pane of another window keeps its own id and fails the
  // check below.
  if (auto place = tab ? draft.state.locate(*tab) : std::nullopt;
      place && place->window == key.value_or("main"))
    tab = place->host;
  if (tab && !holds(window->tabIds, *tab)) return error(invalid_tab, "Tab not in window");
  window->activeTabId = tab;
  tell_active(draft, key, tab);
  return {};
}

}  // namespace vostel::workspace
