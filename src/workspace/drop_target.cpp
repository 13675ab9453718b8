/*
 * Works out where a dragged tab would go. `landing` turns a page's reported tabs into screen
 * positions, `Gap::find` picks the place between them, and `hover` combines both into what the
 * drag shows. Only `Gap` remembers anything between calls, to keep the gap from flickering.
 */
#include "workspace/drop_target.h"

#include "workspace/panes.h"

namespace vostel::workspace {
namespace {

using namespace std::chrono_literals;

constexpr double margin = 6;  // the gap doesn't move within this many pixels of a tab's middle
constexpr auto shortest_stay = 50ms;

/// Moves the gap by one place if the dragged tab has clearly passed the tab next to it.
uint64_t moved(uint64_t index, const std::vector<double>& centres, double tab_left) {
  // With centres 100 and 200 and index 1, the gap moves to 2 above 206 and to 0 below 94. In
  // between it stays.
  if (index < centres.size() && tab_left > centres[index] + margin) return index + 1;
  if (index > 0 && tab_left < centres[index - 1] - margin) return index - 1;
  return index;
}

}  // namespace

std::optional<Landing> landing(const SessionState& state, const std::map<std::string, WindowBounds>& bounds,
                               const desk::Window& open, const std::string& dragged) {
  auto name = WindowName::of_label(open.label);
  if (!name) return std::nullopt;
  auto window = state.windows.find(name->key());
  auto reported = bounds.find(name->key());
  if (window == state.windows.end() || reported == bounds.end()) return std::nullopt;

  auto& page = reported->second;
  std::vector<double> centres;
  // Skips reported tabs that have since left the window. A window at 1000 with `tab.x` 540, width
  // 120 and `page.x` 500 gives 1000 + 540 + 60 - 500 = 1100.
  for (auto& tab : page.tabPositions)
    if (holds(window->second.tabIds, tab.tabId))
      centres.push_back(open.position.x + tab.x + tab.width / 2 - page.x);
  // `lower_bound` and `moved` need ascending centres.
  std::ranges::sort(centres);
  auto* active = state.tab(window->second.activeTabId.value_or(""));
  return Landing{*name, open.position, page.tabBarHeight, std::move(centres),
                 active && can_be_pane(active->type) && may_join(state, dragged, active->id)};
}

std::optional<DropTarget> Gap::find(const std::optional<Landing>& under, Point pointer, double grab_offset,
                                    Clock::time_point now) {
  if (!under || !under->tab_bar_contains(pointer)) {
    // Forgetting the window makes the next visit to the bar start afresh.
    window_.reset();
    if (!under) return std::nullopt;
    return DropTarget{under->window.id(), false, {}};
  }

  auto& centres = under->tab_centres;
  // The tab's left edge decides, not the pointer. On entry, an edge at 220 among centres 100, 200
  // and 300 gives index 2.
  double tab_left = pointer.x - grab_offset;
  bool same_window = window_ == under->window;
  std::optional<uint64_t> index;
  if (same_window && index_ && *index_ <= centres.size())
    index = moved(*index_, centres, tab_left);
  else if (!centres.empty())
    index = std::ranges::lower_bound(centres, tab_left) - centres.begin();
  // A new window counts at once; within one, each place is kept for at least 50 ms, and `index_`
  // is returned meanwhile.
  if (!same_window || (index != index_ && now - since_ >= shortest_stay)) {
    window_ = under->window;
    index_ = index;
    since_ = now;
  }
  return DropTarget{under->window.id(), true, index_};
}

// Panes that can't take the tab count as nothing, so the dragged window stays visible over them.
Hover hover(const std::optional<Landing>& under, const std::optional<DropTarget>& target, Point pointer) {
  if (!under || !target) return {};
  auto at = under->in_page(pointer);
  if (target->isOverTabBar) return {Hover::Over::tabs, under->window, at, target->insertIndex};
  if (under->takes_panes) return {Hover::Over::panes, under->window, at, {}};
  return {};
}

}  // namespace vostel::workspace
