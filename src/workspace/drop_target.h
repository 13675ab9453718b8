#pragma once

#include <chrono>

#include "desk/desk.h"
#include "workspace/state.h"

/// Where a dragged tab would go if it were let go now. All points are in the screen's logical pixels.
namespace vostel::workspace {

using desk::Point;
using Clock = std::chrono::steady_clock;

/// A window that a tab may be dropped into, as it lies on the screen.
struct Landing {
  WindowName window;
  Point corner;
  desk::Size size;
  double tab_bar_height;
  std::vector<double> tab_centres;  ///< from the left
  bool takes_panes;                 ///< what it shows now can be split

  bool contains(Point point) const;
  bool tab_bar_contains(Point point) const;
  Point in_page(Point point) const { return {point.x - corner.x, point.y - corner.y}; }
};

/// The windows that can be seen, but for one: that which follows the pointer. A page has said where its tabs
/// are, the desktop knows where its window is now.
std::vector<Landing> landings(const SessionState& state, const std::map<std::string, WindowBounds>& bounds,
                              const std::vector<desk::Window>& open, const WindowName& except);

/// Keeps the gap between two tabs from jumping to and fro: it moves one place at a time, and stays for a
/// while.
class Gap {
 public:
  /// The window under the pointer, and the gap if that's over its tabs. `tab_left` is the left edge of the
  /// dragged tab.
  std::optional<DropTarget> find(const std::vector<Landing>& windows, Point pointer, double grab_offset,
                                 Clock::time_point now);

 private:
  std::optional<WindowName> window_;  ///< over whose tabs the pointer was last
  std::optional<uint64_t> index_;
  Clock::time_point since_;
};

/// What a dragged tab is over.
struct Hover {
  enum class Over { nothing, tabs, panes };
  Over over = Over::nothing;
  WindowName window;
  Point at;  ///< in the window's page
  std::optional<uint64_t> index;

  bool operator==(const Hover&) const = default;
  bool same_place(const Hover& other) const { return over == other.over && window == other.window; }
};
Hover hover(const std::vector<Landing>& windows, const std::optional<DropTarget>& target, Point pointer,
            bool can_be_docked);

}  // namespace vostel::workspace
