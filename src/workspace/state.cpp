/*
 * Answers where windows, tabs and panes are in the session's state, words errors for display and
 * for the log, and collects changed records for a message. `window_of` knows only the tabs in the
 * windows' lists; `locate` builds on it to find the host of a pane as well. A lookup that finds
 * nothing returns null or an empty optional.
 */
#include "workspace/state.h"

#include "base/clock.h"
#include "workspace/pane_tree.h"

namespace vostel::workspace {
namespace {

// `shows_about` decides whether the error's `about` is part of the sentence or is passed on
// separately.
struct Words {
  std::string_view name, before, after;
  bool shows_about;
};
// In the order of the kinds.
constexpr auto words = std::to_array<Words>({
    {"TabNotFound", "Tab '", "' not found.", true},
    {"WindowNotFound", "Window '", "' not found.", true},
    {"InvalidTabState", "Invalid tab state: ", "", true},
    {"InvalidWindowState", "Invalid window state: ", "", true},
    {"TabCreationFailed", "Failed to create tab.", "", false},
});

}  // namespace

// A missing tab t1 gives "Tab 't1' not found." and an empty second text. A failed creation gives
// "Failed to create tab." with `about` as the second.
WindowError::operator Error() const {
  auto& [name, before, after, shows_about] = words[static_cast<size_t>(kind)];
  return {fmt::format("{}{}{}", before, shows_about ? about : "", after), shows_about ? "" : about};
}

std::string WindowError::for_log() const {
  // Written as a JSON string, `about` is quoted and its line breaks are escaped, so an entry stays
  // on one line: TabNotFound("t1").
  return fmt::format("{}({})", words[static_cast<size_t>(kind)].name, json::serialize(json::string(about)));
}

// The main window exists from the start, under the key that `window` uses when it gets none.
SessionState::SessionState() {
  windows["main"] = {.label = "main", .createdAt = now_in_seconds(), .windowType = WindowType::connection};
}

SessionWindow* SessionState::window(const std::optional<std::string>& key) {
  auto found = windows.find(key.value_or("main"));
  return found == windows.end() ? nullptr : &found->second;
}

SessionTab* SessionState::tab(const std::string& id) {
  auto found = tabs.find(id);
  return found == tabs.end() ? nullptr : &found->second;
}
const SessionTab* SessionState::tab(const std::string& id) const {
  return const_cast<SessionState*>(this)->tab(id);
}

std::optional<std::string> SessionState::window_of(const std::string& tab) const {
  for (auto& [key, window] : windows)
    if (holds(window.tabIds, tab)) return key;
  return std::nullopt;
}

std::optional<SessionState::TabLocation> SessionState::locate(const std::string& tab) const {
  // A tab in a window's list is its own host. Otherwise the trees are searched: if h is in the
  // main window and split into h and p, then p gives h and "main". A tab in no tree stays its own
  // host, and the search for its window fails below.
  auto host = tab;
  if (!window_of(tab))
    for (auto& [id, other] : tabs)
      if (other.panes && holds(leaf_ids(other.panes->root), tab)) host = id;
  auto window = window_of(host);
  if (!window) return std::nullopt;
  return TabLocation{std::move(host), std::move(*window)};
}

// Gives the other panes of a host. For a pane that isn't the host the result is empty, since the
// layout is in the host's record.
std::vector<std::string> SessionState::panes_of(const std::string& id) const {
  auto* host = tab(id);
  if (!host || !host->panes) return {};
  auto panes = leaf_ids(host->panes->root);
  std::erase(panes, id);
  return panes;
}

// Copies the records as they are now, so it has to be called after the last change. Ids without a
// record are skipped.
void Draft::tell_panes_changed(const std::vector<std::string>& windows, const std::vector<std::string>& tabs,
                               const std::vector<std::string>& removed) {
  PanesChanged changed{.removedTabIds = removed};
  for (auto& key : windows)
    if (auto* window = state.window(key)) changed.windows.push_back(*window);
  for (auto& id : tabs)
    if (auto* tab = state.tab(id)) changed.tabs.push_back(*tab);
  tell(panes_changed, changed);
}

json::value TabClosed::to_json() const {
  json::object closed{{"tabId", tabId}, {"version", version}};
  if (windowId) closed["windowId"] = record::to_json(*windowId);
  return closed;
}

int64_t now_in_seconds() { return now_ms() / 1000; }

}  // namespace vostel::workspace
