/*
 * Tests the functions that change windows, tabs and panes. Nearly all tests start from the state
 * of two_windows() and apply a change to a Draft, which holds the state and the news of its
 * events. In the two tables of cases, picture() turns the resulting state into a short text, which
 * is compared with the expected one, or the error's text is compared if the change fails. The
 * tests at the end need several steps or look at details that the picture doesn't show.
 */
#include <gtest/gtest.h>

#include "base/random.h"
#include "workspace/panes.h"
#include "workspace/picture.h"

namespace vostel::workspace {
namespace {

using test::picture, test::terminal;
using enum SplitOrientation;

/// main: *a b[b|(c/d)] e s, w: *x[x|y], where s holds settings.
SessionState two_windows() {
  Draft draft;
  // Reports a step that fails but doesn't stop. The tests compare the finished state with
  // `before`, so they would notice.
  auto must = [](auto result) { EXPECT_TRUE(result.has_value()); };
  for (auto id : {"a", "b", "e"}) must(create_tab(draft, {}, terminal(id)));
  must(create_tab(draft, {}, terminal("s", TabType::settings)));
  must(create_window(draft, "w", {}));
  must(create_tab(draft, "w", terminal("x")));
  // This splits b into b|c, and the next line splits c alone into c/d, which gives b|(c/d). The
  // false puts the new pane second.
  must(split_pane(draft, "b", row, false, new_tab("c", terminal("c"))));
  must(split_pane(draft, "c", column, false, new_tab("d", terminal("d"))));
  must(split_pane(draft, "x", row, false, new_tab("y", terminal("y"))));
  // Only the state is returned. The news of building it is dropped, so a test sees just the events
  // of its own change.
  return draft.state;
}
// A star marks the active tab, and brackets hold the panes of a split tab: | stands between panes
// side by side, / between one above the other.
constexpr auto before = "main: *a b[b|(c/d)] e s, w: *x[x|y]";

struct Case {
  std::string_view what;
  std::function<Changed<void>(Draft&)> change;
  std::string_view after;        ///< the windows, or the error
  std::string_view events = "";  ///< without their payloads
};

// GoogleTest calls this to describe a parameter, which it would otherwise print as raw bytes.
void PrintTo(const Case& one, std::ostream* out) { *out << one.what; }

class Changes : public testing::TestWithParam<Case> {};

TEST_P(Changes, ProduceTheExpectedTabsAndEvents) {
  Draft draft{two_windows(), {}};
  // If the start differs, the comparison after the change would only mislead.
  ASSERT_EQ(picture(draft.state), before);
  auto& [what, change, after, events] = GetParam();
  auto done = change(draft);
  EXPECT_EQ(done ? picture(draft.state) : Error(done.error()).text, after);
  // A case without events leaves them unchecked. It doesn't claim that there are none.
  if (events.empty()) return;
  std::string told;
  // Cuts off the first eight characters of each event's name, so the table lists only what follows
  // them. substr() throws if a name is shorter.
  for (auto& news : draft.news) told += (told.empty() ? "" : " ") + news.event.substr(8);
  EXPECT_EQ(told, events);
}

// Binds all arguments but the draft. Args is deduced from the function alone, since
// type_identity_t keeps the arguments out of it, so "a" is converted to the parameter's type right
// here. decay_t makes them values, because the lambda runs long after the table is built and must
// not refer to temporaries.
template <class... Args>
auto call(Changed<void> (*function)(Draft&, Args...), std::type_identity_t<std::decay_t<Args>>... args) {
  return [=](Draft& draft) { return function(draft, args...); };
}
PanePlacement beside(std::string target, PaneSide side) { return Beside{std::move(target), side}; }
PanePlacement edge(std::string target, PaneSide side) { return Edge{std::move(target), side}; }
PanePlacement swap(std::string target) { return Swap{std::move(target)}; }
// Always splits side by side with the new pane first: splitting e with n gives e[n|e].
auto split(std::string tab, SessionTab added) {
  return [=](Draft& draft) { return split_pane(draft, tab, row, true, added); };
}

// An empty Key() stands for the main window, or as a tab for none, which leaves no star. Closing b
// also closes its panes c and d, hence three events. Moving a, the active tab, changes the active
// tab of both windows. A position beyond the end, such as 9, means the end. Closing an unknown
// window succeeds without a change, whereas an unknown tab is an error.
INSTANTIATE_TEST_SUITE_P(
    Tabs, Changes,
    testing::Values(
        Case{"closing the active tab shows the first one", call(close_tab, "a"),
             "main: *b[b|(c/d)] e s, w: *x[x|y]", "tab-closed active-tab-changed"},
        Case{"closing another one doesn't", call(close_tab, "e"), "main: *a b[b|(c/d)] s, w: *x[x|y]",
             "tab-closed"},
        Case{"panes go with their tab", call(close_tab, "b"), "main: *a e s, w: *x[x|y]",
             "tab-closed tab-closed tab-closed"},
        Case{"a pane goes alone", call(close_tab, "c"), "main: *a b[b|d] e s, w: *x[x|y]", "panes-changed"},
        Case{"closing nothing", call(close_tab, "z"), "Tab 'z' not found."},
        Case{"to the front of another window", call(move_tab, "a", "w", 0),
             "main: *b[b|(c/d)] e s, w: *a x[x|y]", "tab-moved active-tab-changed active-tab-changed"},
        Case{"beyond its end", call(move_tab, "e", "w", 9), "main: *a b[b|(c/d)] s, w: x[x|y] *e",
             "tab-moved active-tab-changed"},
        Case{"within a window", call(move_tab, "a", "main", 2), "main: b[b|(c/d)] e *a s, w: *x[x|y]"},
        Case{"into no window, and nothing is lost", call(move_tab, "a", "z", 0), "Window 'z' not found."},
        Case{"a pane isn't a tab", call(move_tab, "c", "w", 0), "Invalid tab state: Tab not in any window"},
        Case{"another order", call(reorder_tab, Key(), "a", 1), "main: b[b|(c/d)] *a e s, w: *x[x|y]",
             "tab-reordered"},
        Case{"a pane stands for its tab", call(set_active_tab, Key(), "d"),
             "main: a *b[b|(c/d)] e s, w: *x[x|y]", "active-tab-changed"},
        Case{"home", call(set_active_tab, Key(), Key()), "main: a b[b|(c/d)] e s, w: *x[x|y]"},
        Case{"a tab of another window", call(set_active_tab, Key(), "x"),
             "Invalid tab state: Tab not in window"},
        Case{"a window goes with its tabs", call(close_window, "w"), "main: *a b[b|(c/d)] e s",
             "window-closed"},
        Case{"the main one doesn't", call(close_window, "main"),
             "Invalid window state: Cannot close main window"},
        Case{"closing a window twice", call(close_window, "z"), before},
        Case{"an id in use",
             [](Draft& draft) -> Changed<void> {
               // The id b is taken by a tab of the main window.
               TRY(create_tab(draft, {}, terminal("b")));
               return {};
             },
             "Failed to create tab."}));

// A pane at an edge gets as much room as each column already there: b and c/d keep two thirds,
// shown as 67%, and a gets one. A tab that moves takes all its panes along, and may leave its
// window empty, shown as "-". When the pane that gave a tab its id leaves, the next one takes
// over, as c does for b.
INSTANTIATE_TEST_SUITE_P(
    Panes, Changes,
    testing::Values(
        Case{"a new one first", split("e", new_tab("n", terminal("n"))),
             "main: *a b[b|(c/d)] e[n|e] s, w: *x[x|y]", "panes-changed"},
        Case{"of settings", split("s", new_tab("n", terminal("n"))),
             "Invalid tab state: Only terminal, SFTP and new tabs can be split"},
        Case{"with settings", split("e", new_tab("n", terminal("n", TabType::settings))),
             "Invalid tab state: A pane holds a terminal, SFTP or new tab"},
        Case{"beside a pane", call(place_pane, "a", beside("c", PaneSide::left)),
             "main: *b[b|((a|c)/d)] e s, w: *x[x|y]", "panes-changed"},
        Case{"along an edge, as wide as the others", call(place_pane, "a", edge("d", PaneSide::right)),
             "main: *b[(b|(c/d))67%|a] e s, w: *x[x|y]"},
        Case{"with all its panes", call(place_pane, "x", edge("b", PaneSide::top)),
             "main: a *b[(x|y)/(b|(c/d))] e s, w: -"},
        Case{"in a pane's place", call(place_pane, "a", swap("c")), "main: c *b[b|(a/d)] e s, w: *x[x|y]"},
        Case{"in the place of the tab itself", call(place_pane, "e", swap("x")),
             "main: *a b[b|(c/d)] x s, w: *e[e|y]"},
        Case{"within its tab", call(place_pane, "d", beside("b", PaneSide::bottom)),
             "main: *a b[(b/d)|c] e s, w: *x[x|y]"},
        Case{"two change places", call(place_pane, "b", swap("d")), "main: *a b[d|(c/b)] e s, w: *x[x|y]"},
        Case{"a pane to another tab", call(place_pane, "c", beside("x", PaneSide::left)),
             "Invalid tab state: A pane moves only within its own tab"},
        Case{"onto itself", call(place_pane, "a", swap("a")),
             "Invalid tab state: A pane cannot be dropped onto itself"},
        Case{"to a tab right behind", call(move_pane_to_tab, "c", std::nullopt, std::nullopt),
             "main: a b[b|d] *c e s, w: *x[x|y]", "panes-changed"},
        Case{"the host leaves to another window", call(move_pane_to_tab, "b", "w", std::nullopt),
             "main: *a c[c/d] e s, w: x[x|y] *b"},
        Case{"the host closes", call(close_pane, "x"), "main: *a b[b|(c/d)] e s, w: *y", "panes-changed"},
        Case{"no other pane", call(close_pane, "a"), "Invalid tab state: Tab a is not split"},
        Case{"the last one keeps the group's name",
             [](Draft& draft) {
               // The name is trimmed and belongs to the whole group, so it stays with x although
               // it was set through y, which then closes.
               EXPECT_TRUE(set_pane_name(draft, "y", "  Logs "));
               return close_pane(draft, "y");
             },
             "main: *a b[b|(c/d)] e s, w: *x'Logs'"},
        Case{"a ratio that can't be", call(set_pane_ratio, "x", "z", 1.0 / 0),
             "Invalid tab state: Invalid split ratio: inf"},
        Case{"no such split", call(set_pane_ratio, "y", "z", 0.3),
             "Invalid tab state: No split z in tab x"}));

TEST(Panes, AreLimitedToSixteenPerTab) {
  Draft draft{two_windows(), {}};
  // Tab x starts with two panes, so twelve more make 14.
  for (int i = 0; i < 12; i++) ASSERT_TRUE(split("y", new_tab(new_id(), terminal("n")))(draft));
  auto more = call(place_pane, "b", beside("x", PaneSide::left))(draft);  // 14 + 3 panes
  EXPECT_EQ(Error(more.error()).text, "Invalid tab state: A tab holds at most 16 panes");
  // The refused move has changed nothing: a and e still fit as the 15th and 16th pane, and only
  // the next split fails.
  EXPECT_TRUE(call(place_pane, "a", beside("x", PaneSide::left))(draft));
  EXPECT_TRUE(call(place_pane, "e", beside("x", PaneSide::left))(draft));
  EXPECT_FALSE(split("x", new_tab("z", terminal("z")))(draft));
}

TEST(Panes, KeepTheirTabsKeyboardWhenTheTabItselfCloses) {
  Draft draft{two_windows(), {}};
  // The pane in use is neither the one that closes nor the one that takes over the tab. So d must
  // stay in use after c has become the tab's new id.
  ASSERT_TRUE(use_pane(draft, "d"));
  ASSERT_TRUE(close_pane(draft, "b"));
  EXPECT_EQ(draft.state.tab("c")->panes->inUse, "d");
}

TEST(Panes, LimitTheShareOfEachHalf) {
  Draft draft{two_windows(), {}};
  // Each pair holds the requested and the resulting share. Shares are kept between 0.05 and 0.95,
  // so that neither half vanishes: 0.01 becomes 0.05, 2.0 becomes 0.95, and 0.3 stays.
  for (auto [ratio, kept] : {std::pair(0.01, 0.05), {0.3, 0.3}, {2.0, 0.95}}) {
    auto id = draft.state.tabs["x"].panes->root.split()->id;
    // The tab is named by its pane y, not by its own id x, and the split is still found.
    ASSERT_TRUE(set_pane_ratio(draft, "y", id, ratio));
    EXPECT_EQ(draft.state.tabs["x"].panes->root.split()->ratio, kept);
  }
}

}  // namespace
}  // namespace vostel::workspace
