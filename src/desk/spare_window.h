#pragma once

#include "desk/desk.h"
#include "desk/window_name.h"

namespace vostel::desk {

/// Keeps one hidden window with a loaded page ready, so that a tab that is dragged out gets its window
/// immediately. Used on the back end's thread.
class SpareWindow {
 public:
  SpareWindow(const rt::Executor& back_end, Desk& desk) : back_end_(back_end), desk_(desk) {}

  /// Creates the window after a delay, unless there is one. Gives up if `busy` returns true, before or after
  /// the delay, because the user would notice the load.
  void prepare(std::function<bool()> busy);
  /// Called when a window's page has loaded and can show a tab.
  void ready(std::string_view label);

  /// Returns the window if it's ready. It stays the spare window until take() is called.
  std::optional<WindowName> ready_window() const;
  /// Called when the window is used for a tab: it's no longer the spare one.
  void take() { spare_.reset(); }

  void discard();
  bool is(std::string_view label) const { return spare_ && spare_->name.label() == label; }

 private:
  struct Spare {
    WindowName name;
    std::chrono::steady_clock::time_point since;
    bool ready = false;
  };
  Task<> build(WindowName name, std::function<bool()> busy);

  rt::Executor back_end_;
  Desk& desk_;
  std::optional<Spare> spare_;
};

}  // namespace vostel::desk
