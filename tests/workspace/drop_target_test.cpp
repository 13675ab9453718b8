/*
 * Checks where a dragged tab would land, from window geometry to the insertion index. A landing
 * built from session state and page bounds goes with a pointer position to a gap, whose target
 * then decides between tabs, panes and nothing. The first two tests build landings by hand, and
 * the last two derive them from a session. A gap remembers its previous answer, so the order and
 * timing of calls to it matter.
 */
#include "workspace/drop_target.h"

#include <gtest/gtest.h>

namespace vostel::workspace {
namespace {

using namespace std::chrono_literals;

// Centres move with the corner: a window at x 500 has them at 550, 650 and 750.
Landing window(std::string name, Point corner, bool takes_panes = true) {
  return {.window = WindowName(std::move(name)),
          .corner = corner,
          .tab_bar_height = 40,
          .tab_centres = {corner.x + 50, corner.x + 150, corner.x + 250},
          .takes_panes = takes_panes};
}

std::string in_words(const Hover& hover) {
  auto window = hover.window.key();
  if (hover.over == Hover::Over::tabs) return window + " at " + record::to_text(Nullable(hover.index));
  return hover.over == Hover::Over::panes ? "panes of " + window : "nothing";
}

TEST(DropTarget, IsAmongTheTabsOrPanesOfTheWindow) {
  struct {
    std::optional<Landing> under;
    Point pointer;
    std::string_view found;
  } cases[] = {
      {window("main", {0, 0}), {160, 10}, "main at 2"},
      {window("main", {0, 0}), {150, 40}, "main at 1"},
      {window("main", {0, 0}), {150, 41}, "panes of main"},
      {window("a", {100, 100}), {120, 120}, "a at 0"},
      {window("settings", {2000, 0}, false), {2100, 20}, "settings at 1"},
      {window("settings", {2000, 0}, false), {2100, 200}, "nothing"},
      {std::nullopt, {150, 10}, "nothing"},
  };
  for (auto& [under, pointer, found] : cases) {
    // A fresh gap per case has no earlier answer to hold on to. With a grab offset of 0 the
    // pointer is the tab's left edge: 160 has passed the centres 50 and 150, giving index 2, while
    // exactly 150 has not passed the second.
    auto target = Gap().find(under, pointer, 0, Clock::now());
    EXPECT_EQ(in_words(hover(under, target, pointer)), found) << pointer.x << ' ' << pointer.y;
  }
}

// The dragged tab was grabbed 20 pixels from its left edge.
TEST(Gap, MovesOnlyWhenATabIsClearlyPassed) {
  auto a = window("a", {0, 0}), b = window("b", {500, 0});
  // Rows build on each other. Around the centre at 150, 5 pixels either way (155, 145) keeps the
  // index and 7 (157, 143) changes it, once 50 ms have gone by since the last change. At 300 all
  // three centres are passed, yet the index climbs one at a time.
  struct {
    std::chrono::milliseconds after;  ///< after the previous step
    double tab_left;
    std::optional<uint64_t> index;
  } steps[] = {{0ms, 100, 1},  {60ms, 155, 1}, {4ms, 157, 2}, {4ms, 143, 2},  // too soon
               {60ms, 145, 2}, {4ms, 143, 1},  {60ms, 45, 1}, {4ms, 43, 0},
               {60ms, 300, 1}, {49ms, 300, 1}, {1ms, 300, 2},  // moves on while the pointer rests
               {4ms, 560, 1}};                                 // in another window it appears immediately
  Gap gap;
  // Time is advanced by hand, so the 49 ms and 50 ms waits are exact without sleeping.
  Clock::time_point now{1h};
  for (auto& [after, tab_left, index] : steps) {
    now += after;
    auto target = gap.find(tab_left < 500 ? a : b, {tab_left + 20, 20}, 20, now);
    ASSERT_TRUE(target && target->isOverTabBar);
    EXPECT_EQ(target->insertIndex, index) << tab_left;
  }
  EXPECT_FALSE(gap.find(std::nullopt, {450, 20}, 20, now));
}

TEST(Landing, FollowsItsWindowBeforeThePageHasReportedTheMove) {
  SessionState state;
  state.windows["main"].tabIds = {"a"};
  WindowBounds page{10, 10, 500, 400, 20, {{"a", 110, 100}, {"gone", 210, 100}}};
  // The centre of "a" is 110 + 100 / 2 = 160 in page bounds that start at 10, so 150 into the
  // window, and 450 with the window now at 300. "gone" is not among the window's tabs and adds no
  // centre.
  auto found = landing(state, {{"main", page}}, {.label = "main", .position = {300, 0}}, "dragged");
  ASSERT_TRUE(found);
  EXPECT_EQ(found->tab_centres, std::vector{450.0});
  EXPECT_EQ(found->in_page({500, 20}), (Point{200, 20}));
  EXPECT_FALSE(landing(state, {{"main", page}}, {.label = "detached-other"}, "dragged"));
}

TEST(Landing, TakesPanesOnlyIfTheyCouldBeDropped) {
  SessionState state;
  auto add = [&](std::string id, TabType type) { state.tabs[id] = {.id = id, .type = type}; };
  add("terminal", TabType::ssh);
  add("dragged", TabType::sftp);
  add("editor", TabType::file_editor);
  add("full", TabType::ssh);
  PaneNode panes("full");
  // Starting from one pane, 15 splits make 16, a count that neither accepts another pane nor fits
  // into another tab.
  for (int i = 1; i < 16; i++) {
    auto id = std::to_string(i);
    add(id, TabType::ssh);
    panes = Split{id, SplitOrientation::row, 0.5, panes, id};
  }
  state.tabs["full"].panes = PaneLayout{panes};
  struct {
    std::string dragged, shown;
    bool takes_panes;
  } cases[] = {{"dragged", "terminal", true},
               {"dragged", "editor", false},
               {"editor", "terminal", false},
               {"dragged", "full", false},
               {"full", "terminal", false}};
  for (auto& [dragged, shown, takes_panes] : cases) {
    state.windows["main"].activeTabId = shown;
    auto found = landing(state, {{"main", {}}}, {.label = "main"}, dragged);
    EXPECT_EQ(found->takes_panes, takes_panes) << dragged << " over " << shown;
  }
}

}  // namespace
}  // namespace vostel::workspace
