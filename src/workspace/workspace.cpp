/*
 * Applies finished drafts to the state, announces them to the pages, and works out which sessions
 * have lost their last tab. Changes to windows and tabs go through change(), which edits a copy
 * and reaches commit() only on success, so a refused change leaves no trace. close_with_sessions()
 * takes the map of shown_sessions() before and after a close, and end_unseen() acts on the
 * difference.
 */
#include "workspace/workspace.h"

#include "workspace/tabs.h"

namespace vostel::workspace {
namespace {

/// Whether a tab shows the state of this session. An editor's session is the one that opened its file.
bool is_of(const SessionTab& tab, const std::string& session) {
  return tab.sshSessionId == session || tab.sftpSessionId == session || tab.metadata.fileSessionId == session;
}

}  // namespace

// All news of one draft carry the same version: at version 7, a draft with two events sends both
// as 8. A draft without news is dropped and uses up no version.
void Workspace::commit(Draft draft) {
  if (draft.news.empty()) return;
  auto version = state_.version + 1;
  state_ = std::move(draft.state);
  state_.version = version;
  std::erase_if(bounds_, [&](auto& entry) { return !state_.windows.contains(entry.first); });
  std::erase_if(unsaved_, [&](auto& entry) { return !state_.tabs.contains(entry.first); });
  for (auto& [event, payload] : draft.news) {
    payload["version"] = version;
    events_.pass_on({}, std::move(event), payload);
  }
}

void Workspace::session_changed(const std::string& session, TabStatus status,
                                const std::function<void(const SessionTab&, TabMetadata&)>& tell) {
  // The ids are collected first because each change() replaces state_, which would invalidate a
  // loop over its tabs.
  std::vector<std::string> showing;
  for (auto& [id, tab] : state_.tabs)
    if (is_of(tab, session) && tab.status != status) showing.push_back(id);
  for (auto& id : showing) {
    TabUpdates updates{.status = status};
    auto& tab = *state_.tab(id);
    if (tell) tell(tab, updates.metadata.emplace(tab.metadata));
    (void)change(update_tab, id, std::move(updates));
  }
}

std::map<std::string, bool> Workspace::shown_sessions() const {
  std::map<std::string, bool> shown;
  for (auto& [id, tab] : state_.tabs) {
    if (tab.sshSessionId) shown.try_emplace(*tab.sshSessionId);
    if (tab.metadata.fileSessionId) shown.try_emplace(*tab.metadata.fileSessionId);
    // A tab with a list wins in either order: try_emplace() never turns true back into false.
    if (tab.sftpSessionId) shown[*tab.sftpSessionId] = true;
  }
  return shown;
}

void Workspace::end_unseen(const std::map<std::string, bool>& before) const {
  auto now = shown_sessions();
  for (auto& [session, had_list] : before) {
    auto left = now.find(session);
    if (left == now.end())
      sessions_.close(session);
    else if (had_list && !left->second)
      sessions_.stop_copying(session);
  }
}

Changed<void> Workspace::keep_unsaved(const std::string& tab, std::vector<SecureString> pieces) {
  // The flag goes first: if the model refuses it, no pieces are stored.
  TRY(change(set_unsaved, tab, !pieces.empty()));
  unsaved_[tab] = std::move(pieces);
  return {};
}

Changed<void> Workspace::add_unsaved(const std::string& tab, SecureString piece) {
  TRY(change(set_unsaved, tab, true));
  unsaved_[tab].push_back(std::move(piece));
  return {};
}

// The span points into unsaved_, so it must not be kept past the next change to this tab's pieces
// or the tab's closing.
std::span<const SecureString> Workspace::unsaved(const std::string& tab) const {
  auto found = unsaved_.find(tab);
  return found == unsaved_.end() ? std::span<const SecureString>() : found->second;
}

// Ends no sessions by itself; for that, it has to be called within close_with_sessions().
void Workspace::clear() {
  std::vector<std::string> windows;
  for (auto& [key, window] : state_.windows)
    if (window.id) windows.push_back(key);
  for (auto& key : windows) (void)change(close_window, key);
  for (auto& tab : std::vector(state_.windows["main"].tabIds)) (void)change(close_tab, tab);
}

}  // namespace vostel::workspace
