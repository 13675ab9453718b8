/*
 * Lets pages read and change windows, tabs and panes through named commands, which add_commands()
 * registers together with their log lines. A change of the layout is passed as a function, such as
 * create_tab or split_pane, with its arguments to workspace.change(), whose error goes back to the
 * page. Reading commands return copies from the workspace. A status sent by a page first passes
 * through correct(), so that the session's own status takes precedence. The commands that also end
 * sessions run the plain closing command inside close_with_sessions().
 */
#include "workspace/commands.h"

#include "base/log.h"
#include "base/random.h"
#include "workspace/drag.h"
#include "workspace/panes.h"
#include "workspace/tabs.h"
#include "workspace/windows.h"

namespace vostel::workspace {
namespace {

using Index = std::optional<uint64_t>;
using Text = std::string;
using Window = std::optional<Text>;  // a key, or none for the main window

// Windows

Result<Text> session_create_window(Workspace& workspace, std::optional<WindowType> type) {
  // Made before the change, so that the page can be told the id afterwards. If the change fails,
  // TRY returns the error and the id is never used.
  auto id = new_id();
  TRY(workspace.change(create_window, id, type));
  return id;
}
Result<void> session_close_window(Workspace& workspace, Text window) {
  return workspace.change(close_window, window);
}
Result<void> session_set_window_type(Workspace& workspace, Window window, WindowType type) {
  return workspace.change(set_window_type, window, type);
}
Result<SessionWindow> session_get_window(Workspace& workspace, Window key) {
  auto found = workspace.state().windows.find(key.value_or("main"));
  if (found != workspace.state().windows.end()) return found->second;
  return std::unexpected<Error>(WindowError{WindowError::Kind::window_not_found, *key});
}
// An unknown window gives an empty list, not an error, and ids without a tab are left out. A
// caller that must tell an unknown window from an empty one needs session_get_window().
std::vector<SessionTab> session_get_window_tabs(Workspace& workspace, Window key) {
  std::vector<SessionTab> tabs;
  auto window = session_get_window(workspace, key);
  // The conditional yields a copy of the list, which lives until the loop ends, also in the case
  // without a window.
  for (auto& id : window ? window->tabIds : std::vector<Text>{})
    if (auto* tab = workspace.state().tab(id)) tabs.push_back(*tab);
  return tabs;
}
// Copies the whole state. Pages load it again when they have missed a version.
SessionState session_get_state(Workspace& workspace) { return workspace.state(); }

/// Call it after each change of the window's size or tabs. The back end knows the window's position itself.
void session_register_window_bounds(Workspace& workspace, Drags& drags, desk::SpareWindow& spare,
                                    Window window, WindowBounds bounds) {
  workspace.set_bounds(window.value_or("main"), std::move(bounds));
  // Asks for drags when the function is called, not now. It holds a reference, so `drags` must
  // live as long as `spare` may call it.
  spare.prepare([&drags] { return drags.under_way(); });
}

// Tabs

template <class Tab>
std::optional<Text> session_of(const Tab& tab) {
  // The SSH session comes first if a tab names both. The result is empty for a tab without a
  // session.
  return tab.sshSessionId ? tab.sshSessionId : tab.sftpSessionId;
}

/// Replaces a page's status of a session by the session's own, if the session exists. A lost one may be
/// connecting again.
template <class Status>
void correct(const Workspace& workspace, const std::optional<Text>& session, Status& status) {
  // Without a session, or with one that isn't known, the page's status stays. If the session says
  // "error" and the page "connecting", the page's stays too. In the reverse case, "error" from the
  // page becomes "connecting".
  auto known = session ? workspace.sessions().status(*session) : std::nullopt;
  if (known && !(known == TabStatus::error && status == TabStatus::connecting)) status = *known;
}

/// The new tab becomes active only if the window has no active tab.
Result<SessionTab> session_create_tab(Workspace& workspace, Window window, CreateTabConfig config) {
  // Must come before the next line, which moves the config away.
  correct(workspace, session_of(config), config.status);
  return workspace.change(create_tab, window, std::move(config));
}
Result<SessionTab> session_update_tab(Workspace& workspace, Text tab, TabUpdates updates) {
  auto session = session_of(updates);
  // Updates that carry a status but name no session are checked against the session that the tab
  // already shows. If they carry neither, `session` stays empty, so correct() doesn't add a status
  // that the page didn't send. Updates that name a session get its status even if they have none
  // themselves.
  if (auto* shown = workspace.state().tab(tab); shown && !session && updates.status)
    session = session_of(*shown);
  correct(workspace, session, updates.status);
  return workspace.change(update_tab, tab, std::move(updates));
}
/// Changes a tab, if it's still open. Missing members stay as they are, also those of the metadata. Null
/// clears one of these.
Result<void> session_change_tab(Workspace& workspace, Text id, TabUpdates updates,
                                record::Unchecked<"TabMetadataInput"> metadata) {
  auto* tab = workspace.state().tab(id);
  if (!tab) return {};
  auto merged = record::to_json(tab->metadata);
  if (auto* changed = metadata.if_object())
    for (auto& [key, value] : *changed) merged.as_object()[key] = value;
  // The metadata arrives unchecked, so this conversion is where it is validated. If it fails, TRY
  // returns before the tab has been changed.
  updates.metadata = TRY(record::from_json<TabMetadata>(merged));
  TRY(session_update_tab(workspace, id, std::move(updates)));
  return {};
}
/// Closes a split tab with all its panes. Their sessions stay open.
Result<void> session_close_tab(Workspace& workspace, Text tab) { return workspace.change(close_tab, tab); }
/// Closes a tab with all its panes, and ends the sessions that nothing else shows.
Result<void> session_end_tab(Workspace& workspace, Text tab) {
  // The closing is passed as a function, so that it runs within close_with_sessions(). It captures
  // the arguments by reference and must not be kept beyond this call.
  return workspace.close_with_sessions([&] { return session_close_tab(workspace, tab); });
}
// The index may be left out here, whereas session_reorder_tab() requires one.
Result<void> session_move_tab(Workspace& workspace, Text tab, Window to_window, Index index) {
  return workspace.change(move_tab, tab, to_window, index);
}
Result<void> session_reorder_tab(Workspace& workspace, Window window, Text tab, uint64_t index) {
  return workspace.change(reorder_tab, window, tab, index);
}
Result<void> session_set_active_tab(Workspace& workspace, Window window, std::optional<Text> tab) {
  return workspace.change(set_active_tab, window, tab);
}
/// Keeps a tab's unsaved content for the next page that shows the tab, after a reload or a move to another
/// window. The back end keeps it in memory until the tab is closed. Call it without pieces once everything is
/// saved.
Result<void> session_keep_unsaved(Workspace& workspace, Text tab, std::vector<SecureString> pieces) {
  // Replaces nothing by itself: the pieces are moved into the workspace, which owns them from then
  // on.
  return workspace.keep_unsaved(tab, std::move(pieces));
}
/// Adds a piece to the unsaved content.
Result<void> session_add_unsaved(Workspace& workspace, Text tab, SecureString piece) {
  return workspace.add_unsaved(tab, std::move(piece));
}
std::vector<SecureString> session_get_unsaved(Workspace& workspace, Text tab) {
  std::vector<SecureString> pieces;
  // Clones each piece, so the workspace keeps its own and the next page can ask for the content
  // again.
  for (auto& piece : workspace.unsaved(tab)) pieces.push_back(piece.clone());
  return pieces;
}
// An unknown tab gives null, not an error, so a page can use this to check whether a tab still
// exists.
Nullable<SessionTab> session_get_tab(Workspace& workspace, Text id) {
  auto* tab = workspace.state().tab(id);
  return tab ? Nullable<SessionTab>(*tab) : std::nullopt;
}

// Panes

Result<SessionTab> session_split_pane(Workspace& workspace, Text tab, SplitOrientation orientation,
                                      std::optional<bool> new_first, CreateTabConfig config) {
  // Settled before the config is moved into new_tab(), because the id is needed again afterwards
  // to find the pane. A page may choose the id itself.
  auto id = config.id.value_or(new_id());
  correct(workspace, session_of(config), config.status);
  TRY(workspace.change(split_pane, tab, orientation, new_first.value_or(false),
                       new_tab(id, std::move(config))));
  // Returns the pane as the state now holds it, not as the page sent it. This relies on split_pane
  // storing it under `id`.
  return *workspace.state().tab(id);
}
Result<void> session_place_pane(Workspace& workspace, Text tab, PanePlacement placement) {
  return workspace.change(place_pane, tab, placement);
}
Result<void> session_move_pane_to_tab(Workspace& workspace, Text tab, Window to_window, Index index) {
  return workspace.change(move_pane_to_tab, tab, to_window, index);
}
Result<void> session_close_pane(Workspace& workspace, Text tab) {
  auto place = workspace.state().locate(tab);
  // Asks whether the tab's host is split, since a pane's own record doesn't decide that. An
  // unknown tab has no place; it goes to close_tab, and the result of that change is returned.
  bool is_pane = place && workspace.state().tab(place->host)->panes;
  // The conditional needs one type, so close_pane and close_tab must keep the same signature.
  return workspace.change(is_pane ? close_pane : close_tab, tab);
}
/// Closes a pane, or a tab that isn't split, and ends the sessions that nothing else shows.
Result<void> session_end_pane(Workspace& workspace, Text tab) {
  // Goes through session_close_pane(), so the choice between pane and whole tab is made in one
  // place.
  return workspace.close_with_sessions([&] { return session_close_pane(workspace, tab); });
}
/// Call it when the keyboard goes to a pane of a split tab. Pages that show the tab later begin with this
/// pane.
Result<void> session_use_pane(Workspace& workspace, Text tab) { return workspace.change(use_pane, tab); }
Result<void> session_set_pane_name(Workspace& workspace, Text tab, std::optional<Text> name) {
  return workspace.change(set_pane_name, tab, name);
}
Result<void> session_set_pane_broadcast(Workspace& workspace, Text tab, bool enabled) {
  return workspace.change(set_pane_broadcast, tab, enabled);
}
Result<void> session_set_pane_ratio(Workspace& workspace, Text tab, Text split, double ratio) {
  return workspace.change(set_pane_ratio, tab, split, ratio);
}

}  // namespace

// Binds the names that pages call to the functions above. The listed parameter names belong to the
// functions' last parameters, in the same order; those before, such as the workspace, get no name.
// Pages use these strings, so renaming a C++ function doesn't affect them, but changing a string
// or the order of parameters does.
void add_commands(bridge::Commands& commands) {
  commands.add("session_create_window", bridge::all_windows, session_create_window, {"windowType"});
  commands.add("session_close_window", bridge::all_windows, session_close_window, {"windowId"});
  commands.add("session_set_window_type", bridge::all_windows, session_set_window_type,
               {"windowId", "windowType"});
  commands.add("session_get_window", bridge::all_windows, session_get_window, {"windowId"});
  commands.add("session_get_window_tabs", bridge::all_windows, session_get_window_tabs, {"windowId"});
  commands.add("session_get_state", bridge::all_windows, session_get_state);
  // Three parameters without a name come first here: the workspace, the drags and the spare
  // window. The two names belong to `window` and `bounds`.
  commands.add("session_register_window_bounds", bridge::all_windows, session_register_window_bounds,
               {"windowId", "bounds"});

  commands.add("session_create_tab", bridge::all_windows, session_create_tab, {"windowId", "config"});
  commands.add("session_update_tab", bridge::all_windows, session_update_tab, {"tabId", "updates"});
  // Written with a dot after "session", like "session.end_tab", "session.end_pane" and
  // "session.use_pane". The other names have an underscore there, so a name can't be derived from
  // its function.
  commands.add("session.change_tab", bridge::all_windows, session_change_tab,
               {"tabId", "updates", "metadata"});
  commands.add("session_close_tab", bridge::all_windows, session_close_tab, {"tabId"});
  commands.add("session.end_tab", bridge::all_windows, session_end_tab, {"tabId"});
  commands.add("session_move_tab", bridge::all_windows, session_move_tab, {"tabId", "toWindowId", "index"});
  commands.add("session_reorder_tab", bridge::all_windows, session_reorder_tab,
               {"windowId", "tabId", "newIndex"});
  commands.add("session_set_active_tab", bridge::all_windows, session_set_active_tab, {"windowId", "tabId"});
  commands.add("session_get_tab", bridge::all_windows, session_get_tab, {"tabId"});
  commands.add("session_keep_unsaved", bridge::all_windows, session_keep_unsaved, {"tabId", "pieces"});
  commands.add("session_add_unsaved", bridge::all_windows, session_add_unsaved, {"tabId", "piece"});
  commands.add("session_get_unsaved", bridge::all_windows, session_get_unsaved, {"tabId"});

  commands.add("session_split_pane", bridge::all_windows, session_split_pane,
               {"tabId", "orientation", "newFirst", "config"});
  commands.add("session_place_pane", bridge::all_windows, session_place_pane, {"tabId", "placement"});
  commands.add("session_move_pane_to_tab", bridge::all_windows, session_move_pane_to_tab,
               {"tabId", "toWindowId", "index"});
  commands.add("session_close_pane", bridge::all_windows, session_close_pane, {"tabId"});
  commands.add("session.end_pane", bridge::all_windows, session_end_pane, {"tabId"});
  commands.add("session.use_pane", bridge::all_windows, session_use_pane, {"tabId"});
  commands.add("session_set_pane_name", bridge::all_windows, session_set_pane_name, {"tabId", "name"});
  commands.add("session_set_pane_broadcast", bridge::all_windows, session_set_pane_broadcast,
               {"tabId", "enabled"});
  commands.add("session_set_pane_ratio", bridge::all_windows, session_set_pane_ratio,
               {"tabId", "splitId", "ratio"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  // Each entry names a command, the moment to log, a level and a template. The words in braces
  // refer to the parameter names registered above, to members of them like {config.id}, or to
  // {result} and {error}. Renaming a parameter therefore means changing its templates as well.
  // When a tab is created, the first line shows the id that was sent, the second the id of the
  // resulting tab.
  commands.add_log(
      Log{"vostel_lib::ui::session::manager"},
      {{"session_create_window", succeeds, info, "[SessionManager] create_window: Created window {result}"},
       {"session_close_window", begins, debug, "[SessionManager] close_window: Closing window {windowId}"},
       {"session_close_window", succeeds, info, "[SessionManager] close_window: Closed window {windowId}"},
       {"session_set_window_type", succeeds, info,
        "[SessionManager] set_window_type: Updated window {windowId}"},
       {"session_register_window_bounds", begins, trace,
        "[SessionManager] register_window_bounds: Registering bounds for window '{windowId}' at ({bounds.x}, "
        "{bounds.y}), tab_count={bounds.tabPositions}"},
       {"session_create_tab", begins, debug,
        "[SessionManager] create_tab: Creating tab {config.id} in window {windowId}"},
       {"session_create_tab", succeeds, info,
        "[SessionManager] create_tab: Created tab {result.id} in window {windowId}"},
       {"session_create_tab", fails, error, "[SessionManager] create_tab: {error}"},
       {"session_close_tab", begins, debug, "[SessionManager] close_tab: Closing tab {tabId}"},
       {"session_close_tab", succeeds, info, "[SessionManager] close_tab: Closed tab {tabId}"},
       {"session_close_tab", fails, error, "[SessionManager] close_tab: {error}"},
       {"session_move_tab", begins, debug,
        "[SessionManager] move_tab: Moving tab {tabId} to window {toWindowId} at index {index}"},
       {"session_move_tab", succeeds, info,
        "[SessionManager] move_tab: Moved tab {tabId} to window {toWindowId}"},
       {"session_split_pane", succeeds, info,
        "[SessionManager] split_pane: Split {tabId} with new pane {result.id}"},
       {"session_place_pane", succeeds, info, "[SessionManager] place_pane: Placed {tabId}"}});

  add_window_commands(commands);
  add_drag_commands(commands);
}

}  // namespace vostel::workspace
