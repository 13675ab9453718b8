#pragma once

#include <chrono>

#include "desk/desk.h"
#include "workspace/state.h"

/// Finds where a dragged tab would go if it were dropped now. All points are in the screen's logical pixels.
namespace vostel::workspace {

using desk::Point;
using Clock = std::chrono::steady_clock;

/// The window under a dragged tab, with its position on the screen.
struct Landing {
  WindowName window;
  Point corner;
  double tab_bar_height;
  std::vector<double> tab_centres;  ///< from the left
  bool takes_panes;                 ///< the dragged tab can join the panes of its active tab

  bool tab_bar_contains(Point point) const { return point.y <= corner.y + tab_bar_height; }
  Point in_page(Point point) const { return {point.x - corner.x, point.y - corner.y}; }
};

/// Returns nothing if the window has no tabs to show. The positions of tabs come from its page, the window's
/// current position from the desktop.
std::optional<Landing> landing(const SessionState& state, const std::map<std::string, WindowBounds>& bounds,
                               const desk::Window& open, const std::string& dragged);

/// Keeps the gap between two tabs from jumping back and forth: it moves one place at a time, with a pause in
/// between.
class Gap {
 public:
  /// Returns the gap's index if the pointer is over the window's tabs.
  std::optional<DropTarget> find(const std::optional<Landing>& under, Point pointer, double grab_offset,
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
Hover hover(const std::optional<Landing>& under, const std::optional<DropTarget>& target, Point pointer);

}  // namespace vostel::workspace
