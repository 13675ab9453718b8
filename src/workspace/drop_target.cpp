#include "workspace/drop_target.h"

#include <cmath>

#include "workspace/panes.h"

namespace vostel::workspace {
namespace {

using namespace std::chrono_literals;

constexpr double margin = 6;  // the gap doesn't move within this many pixels of a tab's middle
constexpr auto shortest_stay = 50ms;

/// Moves the gap by one place if the dragged tab has clearly passed the tab next to it.
uint64_t moved(uint64_t index, const std::vector<double>& centres, double tab_left) {
  if (index < centres.size() && tab_left > centres[index] + margin) return index + 1;
  if (index > 0 && tab_left < centres[index - 1] - margin) return index - 1;
  return index;
}

}  // namespace

bool Landing::contains(Point point) const {
  return corner.x <= point.x && point.x <= corner.x + size.width && corner.y <= point.y &&
         point.y <= corner.y + size.height;
}
bool Landing::tab_bar_contains(Point point) const {
  return contains(point) && point.y <= corner.y + tab_bar_height;
}

std::vector<Landing> landings(const SessionState& state, const std::map<std::string, WindowBounds>& bounds,
                              const std::vector<desk::Window>& open, const WindowName& except) {
  std::vector<Landing> found;
  for (auto& real : open) {
    auto name = WindowName::of_label(real.label);
    if (!name || *name == except || !real.visible || real.minimised) continue;
    auto window = state.windows.find(name->key());
    auto reported = bounds.find(name->key());
    if (window == state.windows.end() || reported == bounds.end()) continue;

    auto& page = reported->second;
    std::vector<double> centres;
    for (auto& tab : page.tabPositions)
      if (holds(window->second.tabIds, tab.tabId))
        centres.push_back(real.position.x + tab.x + tab.width / 2 - page.x);
    std::ranges::sort(centres);
    auto* active = state.tab(window->second.activeTabId.value_or(""));
    found.push_back({*name, real.position, real.size, page.tabBarHeight, std::move(centres),
                     active && can_be_pane(active->type)});
  }
  return found;
}

std::optional<DropTarget> Gap::find(const std::vector<Landing>& windows, Point pointer, double grab_offset,
                                    Clock::time_point now) {
  const Landing* target = nullptr;
  auto rank = [&](const Landing& window) {
    return std::tuple(!window.tab_bar_contains(pointer),
                      std::abs(pointer.y - (window.corner.y + window.tab_bar_height / 2)), window.corner.y);
  };
  for (auto& window : windows)
    if (window.contains(pointer) && (!target || rank(window) < rank(*target))) target = &window;
  if (!target || !target->tab_bar_contains(pointer)) {
    window_.reset();
    if (!target) return std::nullopt;
    return DropTarget{target->window.id(), false, {}};
  }

  auto& centres = target->tab_centres;
  double tab_left = pointer.x - grab_offset;
  bool same_window = window_ == target->window;
  std::optional<uint64_t> index;
  if (same_window && index_ && *index_ <= centres.size())
    index = moved(*index_, centres, tab_left);
  else if (!centres.empty())
    index = std::ranges::lower_bound(centres, tab_left) - centres.begin();
  if (!same_window || (index != index_ && now - since_ >= shortest_stay)) {
    window_ = target->window;
    index_ = index;
    since_ = now;
  }
  return DropTarget{target->window.id(), true, index_};
}

Hover hover(const std::vector<Landing>& windows, const std::optional<DropTarget>& target, Point pointer,
            bool can_be_docked) {
  const Landing* panes = nullptr;
  for (auto& window : windows) {
    if (target && target->isOverTabBar && window.window == WindowName(target->windowId))
      return {Hover::Over::tabs, window.window, window.in_page(pointer), target->insertIndex};
    if (!can_be_docked || !window.takes_panes || !window.contains(pointer) ||
        window.tab_bar_contains(pointer))
      continue;
    auto area = [](const Landing& window) { return window.size.width * window.size.height; };
    if (!panes || area(window) < area(*panes)) panes = &window;
  }
  if (!panes) return {};
  return {Hover::Over::panes, panes->window, panes->in_page(pointer), {}};
}

}  // namespace vostel::workspace
