#pragma once

#include "desk/events.h"
#include "workspace/drop_target.h"

namespace vostel::workspace {

/// What is known of the sessions that tabs show. They are somebody else's; here they are only ids.
struct Sessions {
  /// Nothing for one that isn't there yet, or not any more.
  std::function<std::optional<TabStatus>(const std::string& id)> status = [](auto&) { return std::nullopt; };
  /// Whether a program runs in it that its end would end too: not for a shell that only waits.
  std::function<bool(const std::string& id)> runs_program = [](auto&) { return false; };
  /// Whether files are on their way in it, or wait for that.
  std::function<bool(const std::string& id)> copies_files = [](auto&) { return false; };
  std::function<void(const std::string& id)> close = [](auto&) {};
};

/// Holds the only truth about windows, tabs and panes, and tells all pages of each change, with a version
/// that is one higher than the last. Used on the back end's thread.
class Workspace {
 public:
  explicit Workspace(const desk::Events& events, Sessions sessions = {})
      : events_(events), sessions_(std::move(sessions)) {}

  const SessionState& state() const { return state_; }
  const Sessions& sessions() const { return sessions_; }

  /// Carries out one of the functions that change a draft:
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
  /// The sessions that a tab and its panes work with.
  std::vector<std::string> sessions_of(const std::string& tab) const;
  /// Whether any tab works with a session.
  bool is_used(const std::string& session) const;

  /// What a tab holds that is saved nowhere else, in pieces that only pages understand; without any, all is
  /// saved. It stays in memory, until the tab is closed: for the page that shows the tab next.
  Changed<void> keep_unsaved(const std::string& tab, std::vector<SecureString> pieces);
  /// One more piece of it.
  Changed<void> add_unsaved(const std::string& tab, SecureString piece);
  std::span<const SecureString> unsaved(const std::string& tab) const;

  /// What a page says of its own place.
  void set_bounds(const std::string& window, WindowBounds bounds) { bounds_[window] = std::move(bounds); }
  /// See landings().
  std::vector<Landing> landings(const std::vector<desk::Window>& open, const WindowName& except) const {
    return workspace::landings(state_, bounds_, open, except);
  }

  /// Forgets all windows but the main one, and all tabs: they were another account's.
  void clear();

 private:
  void commit(Draft draft);

  const desk::Events& events_;
  Sessions sessions_;
  SessionState state_;
  std::map<std::string, WindowBounds> bounds_;
  std::map<std::string, std::vector<SecureString>> unsaved_;  ///< by tab
};

}  // namespace vostel::workspace
