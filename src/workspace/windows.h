#pragma once

#include <set>

#include "desk/spare_window.h"
#include "workspace/workspace.h"

namespace vostel::workspace {

/// The real windows beside the model. Closing one says first what would end with it; then its tabs and their
/// sessions go. The program ends with its last window. Used on the back end's thread.
///
/// The main window is only hidden while others are open: its page works for them. It then counts as closed.
class Windows {
 public:
  Windows(rt::Executor back_end, desk::Desk& desk, desk::SpareWindow& spare, Workspace& workspace,
          desk::WindowSpec main_window, std::function<size_t()> running_tunnels)
      : back_end_(std::move(back_end)),
        desk_(desk),
        spare_(spare),
        workspace_(workspace),
        main_window_(std::move(main_window)),
        running_tunnels_(std::move(running_tunnels)) {}

  void close_requested(const std::string& label);
  /// For a page that is about to close its window. When it may not, the user is being asked, and a yes closes
  /// it.
  bool may_close(const std::string& label);
  /// Whether the program may end now, with all windows, to start again. Asks the user if something would be
  /// lost; `label` is the window that it's asked from.
  Task<bool> may_restart(std::string label);
  /// A window has gone, asked or not. Tabs that it still had go to the main window.
  void destroyed(const std::string& label);
  /// Also when it had been closed.
  void show_main_window();
  /// Whether the program would end with this window.
  bool is_last(std::string_view label) const;

  /// /// What the windows show belongs to an account that has gone: only the main one stays, without tabs.
  void forget_account();
  /// The same when nobody is signed in any more. The main window begins anew too, with a page that knows
  /// nothing of what the last one has shown.
  void lock();

 private:
  Task<> ask_and_close(std::string label);
  std::optional<desk::Question> question(const std::string& label) const;
  /// What would be lost with tabs and tunnels, in sentences.
  std::vector<std::string> losses_with(const std::vector<std::string>& tabs, size_t tunnels) const;
  void close(const std::string& label);
  /// The tabs in a window's list; none when the model doesn't know it.
  std::vector<std::string> tabs_in(const std::string& label) const;

  rt::Executor back_end_;
  desk::Desk& desk_;
  desk::SpareWindow& spare_;
  Workspace& workspace_;
  desk::WindowSpec main_window_;
  std::function<size_t()> running_tunnels_;
  std::set<std::string> asking_;
  bool main_closed_ = false;
  bool confirmed_ = false;  ///< who said yes to the end of the program isn't asked again
};

}  // namespace vostel::workspace
