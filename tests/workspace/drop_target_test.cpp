#include "workspace/drop_target.h"

#include <gtest/gtest.h>

namespace vostel::workspace {
namespace {

using namespace std::chrono_literals;

Landing window(std::string name, Point corner, desk::Size size = {400, 300}) {
  return {.window = WindowName(std::move(name)),
          .corner = corner,
          .size = size,
          .tab_bar_height = 40,
          .tab_centres = {corner.x + 50, corner.x + 150, corner.x + 250},
          .takes_panes = true};
}

std::string in_words(const Hover& hover) {
  auto window = hover.window.key();
  if (hover.over == Hover::Over::tabs) return window + " at " + record::to_text(Nullable(hover.index));
  return hover.over == Hover::Over::panes ? "panes of " + window : "nothing";
}

TEST(DropTarget, PrefersTheNearestTabBarAndTheSmallestWindow) {
  std::vector windows{window("main", {0, 0}, {1000, 800}), window("a", {100, 100}), window("b", {300, 110})};
  windows.push_back(window("settings", {2000, 0}));
  windows.back().takes_panes = false;
  struct {
    Point pointer;
    std::string_view found;
  } cases[] = {
      {{160, 10}, "main at 2"},       {{150, 10}, "main at 1"},   {{1000, 40}, "main at 3"},
      {{1000, 800}, "panes of main"}, {{1001, 10}, "nothing"},    {{120, 120}, "a at 0"},
      {{320, 139}, "b at 0"},                                      // closer to the middle of its tab bar
      {{320, 121}, "a at 2"},         {{350, 250}, "panes of a"},  // smaller than main
      {{2100, 20}, "settings at 1"},  {{2100, 200}, "nothing"},
  };
  for (auto& [pointer, found] : cases) {
    auto target = Gap().find(windows, pointer, 0, Clock::now());
    EXPECT_EQ(in_words(hover(windows, target, pointer, true)), found) << pointer.x << ' ' << pointer.y;
  }
  Point pointer{1000, 800};
  EXPECT_EQ(in_words(hover(windows, Gap().find(windows, pointer, 0, {}), pointer, false)), "nothing");
}

// The dragged tab was grabbed 20 pixels from its left edge.
TEST(Gap, MovesOnlyWhenATabIsClearlyPassed) {
  std::vector windows{window("a", {0, 0}), window("b", {500, 0})};
  struct {
    std::chrono::milliseconds after;  ///< after the previous step
    double tab_left;
    std::optional<uint64_t> index;
  } steps[] = {{0ms, 100, 1},  {60ms, 155, 1}, {4ms, 157, 2}, {4ms, 143, 2},  // too soon
               {60ms, 145, 2}, {4ms, 143, 1},  {60ms, 45, 1}, {4ms, 43, 0},
               {60ms, 300, 1}, {49ms, 300, 1}, {1ms, 300, 2},  // moves on while the pointer rests
               {4ms, 560, 1}};                                 // in another window it appears immediately
  Gap gap;
  Clock::time_point now{1h};
  for (auto& [after, tab_left, index] : steps) {
    now += after;
    auto target = gap.find(windows, {tab_left + 20, 20}, 20, now);
    ASSERT_TRUE(target && target->isOverTabBar);
    EXPECT_EQ(target->insertIndex, index) << tab_left;
  }
  EXPECT_FALSE(gap.find(windows, {450, 20}, 20, now));
}

TEST(Landings, ContainOnlyVisibleWindows) {
  SessionState state;
  auto add = [&](std::string key, std::vector<std::string> tabs) {
    auto& window = state.windows[key];
    for (auto& tab : window.tabIds = tabs) state.tabs[tab] = {.id = tab, .type = TabType::ssh};
    window.activeTabId = tabs[0];
  };
  for (auto key : {"main", "hidden", "small", "dragged", "unknown to the desktop"}) add(key, {key});
  // The page doesn't know yet that its window has moved.
  WindowBounds page{10, 10, 500, 400, 20, {{"main", 110, 100}, {"gone", 210, 100}}};
  std::map<std::string, WindowBounds> bounds;
  for (auto& [key, window] : state.windows) bounds[key] = page;

  std::vector<desk::Window> open{{"main", {300, 0}, {1000, 800}},
                                 {.label = "detached-hidden", .visible = false},
                                 {.label = "detached-small", .minimised = true},
                                 {.label = "detached-dragged"},
                                 {.label = "detached-unknown"}};
  auto found = landings(state, bounds, open, WindowName("dragged"));
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(found[0].window, WindowName());
  EXPECT_EQ(found[0].tab_centres, std::vector{450.0});
  EXPECT_EQ(found[0].in_page({500, 20}), (Point{200, 20}));
}

}  // namespace
}  // namespace vostel::workspace
