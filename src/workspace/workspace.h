#pragma once

#include "bridge/events.h"
#include "workspace/drop_target.h"

namespace vostel::workspace {

/// Access to the sessions that tabs show. Another module owns them; the workspace only knows their ids.
struct Sessions {
  /// Returns nothing if the session doesn't exist yet or any more.
  std::function<std::optional<TabStatus>(const std::string& id)> status = [](auto&) { return std::nullopt; };
  /// Whether a program runs in the session that would end with it. False for a shell at its prompt.
  std::function<bool(const std::string& id)> runs_program = [](auto&) { return false; };
  /// Whether the session is transferring files, or has queued ones.
  std::function<bool(const std::string& id)> copies_files = [](auto&) { return false; };
  /// Whether the session is deleting files, which would stop with it.
  std::function<bool(const std::string& id)> deletes_files = [](auto&) { return false; };
  /// Whether programs on this computer have files of the session open, whose changes only it can upload.
  std::function<bool(const std::string& id)> shares_files = [](auto&) { return false; };
  /// Stops all transfers, and uploading what other programs save.
  std::function<void(const std::string& id)> stop_copying = [](auto&) {};
  std::function<void(const std::string& id)> close = [](auto&) {};
};

/// Owns the state of windows, tabs and panes, and sends each change to all pages, with a version that is one
/// higher than the last. Used on the back end's thread.
class Workspace {
 public:
  explicit Workspace(const bridge::Events& events, Sessions sessions = {})
      : events_(events), sessions_(std::move(sessions)) {}

  const SessionState& state() const { return state_; }
  const Sessions& sessions() const { return sessions_; }

  /// Applies one of the functions that change a draft:
  ///
  ///     workspace.change(move_tab, tab, to_window, index);
  template <class Function, class... Args>
  auto change(Function function, Args&&... args) {
    Draft draft{state_, {}};
    auto result = std::invoke(function, draft, std::forward<Args>(args)...);
    if (result) commit(std::move(draft));
    return result;
  }

  /// A session has opened or ended: the tabs that show it show that too, with what `tell` changes in them.
  void session_changed(const std::string& id, TabStatus status,
                       const std::function<void(const SessionTab&, TabMetadata&)>& tell = {});
  /// Calls `close`, which closes tabs or panes, and ends the sessions that no tab shows any more. Transfers
  /// also end with the last list that shows them, if only an editor is left.
  template <class Close>
  auto close_with_sessions(Close close) {
    auto before = shown_sessions();
    auto result = close();
    end_unseen(before);
    return result;
  }

  /// Keeps a tab's unsaved content, for the next page that shows the tab. Only pages interpret the pieces; no
  /// pieces means that everything is saved. They stay in memory until the tab is closed.
  Changed<void> keep_unsaved(const std::string& tab, std::vector<SecureString> pieces);
  /// Adds a piece to the tab's unsaved content.
  Changed<void> add_unsaved(const std::string& tab, SecureString piece);
  std::span<const SecureString> unsaved(const std::string& tab) const;

  /// Stores the position that a page has reported for its window.
  void set_bounds(const std::string& window, WindowBounds bounds) { bounds_[window] = std::move(bounds); }
  /// See landing().
  std::optional<Landing> landing(const desk::Window& open, const std::string& dragged) const {
    return workspace::landing(state_, bounds_, open, dragged);
  }

  /// Removes all tabs, and all windows except the main one, because they belonged to another account.
  void clear();

 private:
  void commit(Draft draft);
  /// The sessions that tabs work with, and whether a list of files shows them.
  std::map<std::string, bool> shown_sessions() const;
  void end_unseen(const std::map<std::string, bool>& before) const;

  const bridge::Events& events_;
  Sessions sessions_;
  SessionState state_;
  std::map<std::string, WindowBounds> bounds_;
  std::map<std::string, std::vector<SecureString>> unsaved_;  ///< by tab
};

}  // namespace vostel::workspace
