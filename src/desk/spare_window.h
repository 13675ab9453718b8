#pragma once

#include "desk/desk.h"
#include "desk/window_name.h"

namespace vostel::desk {

/// Keeps one hidden window ready whose page has loaded, so that a tab that is torn off has its window at
/// once. Used on the back end's thread.
class SpareWindow {
 public:
  SpareWindow(const rt::Executor& back_end, Desk& desk) : back_end_(back_end), desk_(desk) {}

  /// Makes one in a while, unless there is one. Nothing is made while `busy` says so: it would be felt.
  void prepare(std::function<bool()> busy);
  /// A window's page has loaded and could show a tab.
  void ready(std::string_view label);

  /// The window, once it's ready. It's kept until somebody takes it.
  std::optional<WindowName> ready_window() const;
  /// From now on the window is one like all others.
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
