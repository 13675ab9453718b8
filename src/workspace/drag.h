#pragma once

#include "workspace/drop_target.h"
#include "workspace/workspace.h"

namespace vostel::workspace {

/// A tab that was dragged out of its window, into a window of its own that follows the pointer.
struct Dragged {
  std::string tab;
  WindowName window;
  Point offset;                             ///< the pointer's position in that window
  double grab_offset = 0;                   ///< the pointer's distance from the tab's left edge
  bool torn_off = false;                    ///< the window is new, and the user hasn't placed it before
  std::optional<desk::WindowSpec> unbuilt;  ///< set until the real window is created
  bool hidden = false;                      ///< the real window exists but isn't visible
  std::optional<WindowName> emptied = {};   ///< the window that lost its last tab; closes when the drag ends
  /// If set, the tab docks only after the pointer has moved away from here by more than a tab's height.
  /// Clicks move the pointer, too.
  std::optional<Point> pressed_at = {};
};

/// Moves a dragged tab with the pointer, over our own windows and all others, until the button is released.
/// Then the tab goes where a page has shown it, or its window stays where it is. The window is hidden while a
/// drop would move the tab elsewhere. Escape ends the drag without a drop. Starting a new drag ends the last
/// one. Used on the back end's thread.
///
/// Pages get the events "drag-ghost-…" while the tab is over their tabs, "drag-pane-…" while it's over their
/// panes, and "drag-end".
class Drags {
 public:
  Drags(const rt::Executor& back_end, desk::Desk& desk, const bridge::Events& events, Workspace& workspace)
      : back_end_(back_end), desk_(desk), events_(events), workspace_(workspace) {}

  /// `pointer` is its position when the tab left its window.
  void start(Dragged dragged, Point pointer);
  /// Ends the drag and leaves the tab in its new window. Sends "drag-end" even if there is no drag.
  void cancel();
  /// A page reports what a drop into its panes would do. Ignored unless it's the page under the pointer.
  void set_placement(const WindowName& window, std::optional<PanePlacement> placement);

  bool under_way() const { return current_ != nullptr; }

 private:
  struct Carried {
    Dragged dragged;
    Gap gap;
    std::optional<DropTarget> target;
    Hover hover;
    std::optional<PanePlacement> placement;
    std::optional<Clock::time_point> hovers_since;  ///< unset once the window below was brought to the front
    Point corner;  ///< the dragged window's position for the pointer's current one
    std::optional<Clock::time_point> outside_since;
    std::optional<Point> shown_at;

    Point hanging_at(Point pointer) const {
      return {pointer.x - dragged.offset.x, pointer.y - dragged.offset.y};
    }
  };

  /// Leads a drag from its start to its end.
  Task<> lead(std::shared_ptr<Carried> drag, Point begin);
  Task<> follow(std::shared_ptr<Carried> drag, std::optional<Point> begin);
  Task<> step(std::shared_ptr<Carried> drag, Point pointer);
  /// Whether the tab has been dragged rather than clicked. If so, its window is no longer maximized.
  bool is_loose(Dragged& dragged, Point pointer);
  /// Returns the window into which a drop at this point would move the tab.
  Task<std::optional<Landing>> under(std::shared_ptr<Carried> drag, Point pointer);
  void enter(Carried& drag);
  /// Hides the dragged window, because the target shows where the tab would go.
  void give_way(Carried& drag);
  void leave(Carried& drag, bool dropped);
  void stay_outside(Carried& drag, Clock::time_point now);
  void carry(Carried& drag);  ///< shows the dragged window under the pointer
  void show(Carried& drag);   ///< shows it there or, if it appears only now, completely on the screen
  void drop(Carried& drag, Point pointer);
  bool apply(Carried& drag);
  /// Turns the dragged window into a normal one, or closes it if it has no tab.
  void land(Carried& drag);
  void end(Carried& drag, bool applied, bool cancelled);
  /// Returns whether it closes: not if it has tabs, and never the main window.
  bool close_if_empty(const WindowName& window);

  rt::Executor back_end_;
  desk::Desk& desk_;
  const bridge::Events& events_;
  Workspace& workspace_;
  std::shared_ptr<Carried> current_;
};

}  // namespace vostel::workspace
