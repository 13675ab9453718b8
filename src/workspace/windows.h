#pragma once

#include <set>

#include "desk/spare_window.h"
#include "workspace/workspace.h"

namespace vostel::workspace {

/// Keeps the real windows and the model in step. Before a window closes, the user is told what would be lost;
/// then its tabs and their sessions are closed. The program ends with its last window. Used on the back end's
/// thread.
///
/// While other windows are open, closing the main window only hides it, because its page does work for them.
/// It then counts as closed.
class Windows {
 public:
  /// What would be lost with the program, besides tabs.
  struct Unfinished {
    size_t tunnels = 0;
    size_t archives = 0;                    ///< that are being created or extracted on this computer
    size_t deletions = 0;                   ///< on this computer
    std::vector<std::string> agents_hosts;  ///< on which AI agents are doing something
    bool shows_recovery_key = false;        ///< a new one that the user hasn't saved yet
  };
  Windows(rt::Executor back_end, desk::Desk& desk, desk::SpareWindow& spare, Workspace& workspace,
          desk::WindowSpec main_window, std::function<Unfinished()> unfinished)
      : back_end_(std::move(back_end)),
        desk_(desk),
        spare_(spare),
        workspace_(workspace),
        main_window_(std::move(main_window)),
        unfinished_(std::move(unfinished)) {}

  void close_requested(const std::string& label);
  /// Called when a page wants to close its window. Returns false if the user must confirm first; the window
  /// then closes after the user's yes.
  bool may_close(const std::string& label);
  /// See desk::Desk::Hooks.
  void session_ends(bool may_ask, std::function<void(bool may_end)> answer);
  /// Returns whether the program may restart now. Asks the user if something would be lost; `label` is the
  /// window that shows the question.
  Task<bool> may_restart(std::string label);
  /// What the user would lose with these tabs and panes, in sentences.
  std::vector<std::string> losses_with(const std::vector<std::string>& panes) const;
  /// What the user would lose if the vault were locked.
  std::vector<std::string> losses_with_vault() const;
  /// What would be lost on the main window's pages, which aren't tabs. Empty if nothing.
  void note_input(std::string loss) { lost_input_ = std::move(loss); }
  /// Called when a window has been destroyed, with or without a question. Its remaining tabs move to the main
  /// window.
  void destroyed(const std::string& label);
  /// Also works if the main window was closed.
  void show_main_window();
  /// Whether closing this window ends the program.
  bool is_last(std::string_view label) const;

  /// Called when the account has been signed out. Closes all tabs, and all windows except the main one.
  void forget_account();
  /// The same if no account is signed in any more. Also restarts the page of the main window, so that it
  /// keeps nothing of what it has shown.
  void lock();

 private:
  Task<> ask_and_close(std::string label);
  std::optional<desk::Question> question(const std::string& label) const;
  std::vector<std::string> losses_with_program() const;
  void close(const std::string& label);
  /// The tabs in a window's list; empty if the model doesn't contain the window.
  std::vector<std::string> tabs_in(const std::string& label) const;
  /// The same with all panes of these tabs.
  std::vector<std::string> panes_in(const std::string& label) const;

  rt::Executor back_end_;
  desk::Desk& desk_;
  desk::SpareWindow& spare_;
  Workspace& workspace_;
  desk::WindowSpec main_window_;
  std::function<Unfinished()> unfinished_;
  std::set<std::string> asking_;
  bool main_closed_ = false;
  std::string lost_input_;
  bool confirmed_ = false;  ///< the user agreed to end the program: don't ask again
};

}  // namespace vostel::workspace
