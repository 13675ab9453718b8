#pragma once

#include "workspace/drop_target.h"
#include "workspace/workspace.h"

namespace vostel::workspace {

/// A tab that was dragged out of its window. It has a window of its own, which follows the pointer.
struct Dragged {
  std::string tab;
  WindowName window;
  Point offset;                             ///< of the pointer in that window
  double grab_offset = 0;                   ///< of the pointer in the tab, from the tab's left edge
  std::optional<desk::WindowSpec> unbuilt;  ///< while the real window isn't there
  bool hidden = false;                      ///< the real window has yet to show itself
  std::optional<WindowName> emptied = {};   ///< by taking the tab away; closes with the end of the drag
};

/// Follows the pointer with a dragged tab, over our own windows and all others, until the button is released.
/// Then the tab goes where the pages have shown it, or its window stays where it is; Escape ends it without a
/// drop. One drag at a time: a new one ends the last. Used on the back end's thread.
///
/// Pages hear "drag-ghost-…" while the tab is over their tabs, "drag-pane-…" while it's over their panes, and
/// "drag-end".
class Drags {
 public:
  Drags(const rt::Executor& back_end, desk::Desk& desk, const desk::Events& events, Workspace& workspace)
      : back_end_(back_end), desk_(desk), events_(events), workspace_(workspace) {}

  /// `pointer` is where it was when the tab left its window.
  void start(Dragged dragged, Point pointer);
  /// Leaves the tab in its new window. Without a drag there's still the event.
  void cancel();
  /// A page says what a drop into its panes would do. Others than the one under the pointer aren't heard.
  void set_placement(const WindowName& window, std::optional<PanePlacement> placement);

  bool under_way() const { return current_ != nullptr; }

 private:
  struct Carried {
    Dragged dragged;
    Gap gap;
    std::optional<DropTarget> target;
    Hover hover;
    std::optional<PanePlacement> placement;
    Point corner;  ///< where the window would hang at the pointer now
    std::optional<Clock::time_point> outside_since;
    std::optional<Point> shown_at;

    Point hanging_at(Point pointer) const {
      return {pointer.x - dragged.offset.x, pointer.y - dragged.offset.y};
    }
  };

  Task<> follow(std::shared_ptr<Carried> drag, std::optional<Point> begin);
  void step(Carried& drag, Point pointer, Clock::time_point now);
  void enter(Carried& drag);
  void leave(Carried& drag, bool dropped);
  void stay_outside(Carried& drag, Clock::time_point now);
  void show(Carried& drag);
  void drop(Carried& drag, Point pointer);
  bool apply(Carried& drag);
  /// The dragged window becomes one like all others. Without a tab it closes.
  void land(Carried& drag);
  void end(Carried& drag, bool applied, bool cancelled);
  /// Whether it closes: not with tabs, and never the main window.
  bool close_if_empty(const WindowName& window);

  rt::Executor back_end_;
  desk::Desk& desk_;
  const desk::Events& events_;
  Workspace& workspace_;
  std::shared_ptr<Carried> current_;
};

}  // namespace vostel::workspace
