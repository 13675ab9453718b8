#pragma once

#include <chrono>

#include "desk/desk.h"
#include "workspace/state.h"

/// Finds where a dragged tab would go if it were dropped now. All points are in the screen's logical pixels.
namespace vostel::workspace {

using desk::Point;
using Clock = std::chrono::steady_clock;

/// A window into which a tab may be dropped, with its position on the screen.
struct Landing {
  WindowName window;
  Point corner;
  desk::Size size;
  double tab_bar_height;
  std::vector<double> tab_centres;  ///< from the left
  bool takes_panes;                 ///< its active tab can be split

  bool contains(Point point) const;
  bool tab_bar_contains(Point point) const;
  Point in_page(Point point) const { return {point.x - corner.x, point.y - corner.y}; }
};

/// The visible windows, except the one that follows the pointer. The positions of tabs come from the pages,
/// the current positions of windows from the desktop.
std::vector<Landing> landings(const SessionState& state, const std::map<std::string, WindowBounds>& bounds,
                              const std::vector<desk::Window>& open, const WindowName& except);

/// Keeps the gap between two tabs from jumping back and forth: it moves one place at a time, with a pause in
/// between.
class Gap {
 public:
  /// Returns the window under the pointer, and the gap's index if the pointer is over its tabs.
  std::optional<DropTarget> find(const std::vector<Landing>& windows, Point pointer, double grab_offset,
                                 Clock::time_point now);

 private:
  std::optional<WindowName> window_;  ///< the window whose tabs were last under the pointer
  std::optional<uint64_t> index_;
  Clock::time_point since_;
};

/// What is under a dragged tab.
struct Hover {
  enum class Over { nothing, tabs, panes };
  Over over = Over::nothing;
  WindowName window;
  Point at;  ///< relative to the window's page
  std::optional<uint64_t> index;

  bool operator==(const Hover&) const = default;
  bool same_place(const Hover& other) const { return over == other.over && window == other.window; }
};
Hover hover(const std::vector<Landing>& windows, const std::optional<DropTarget>& target, Point pointer,
            bool can_be_docked);

}  // namespace vostel::workspace
