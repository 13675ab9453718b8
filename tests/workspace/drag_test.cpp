/*
 * Checks tab dragging and window closing against a simulated desktop: by what the desktop is asked
 * to do, which events go to pages and how the tabs end up. A test sets the pointer or the state of
 * a window, calls commands by name with JSON as a page would, sleeps so that tasks on the same
 * executor can react, and then compares text. Requests and events share one list in the order in
 * which they happened. Reading that list empties it, so a check covers what came since the last
 * read. Answers to questions have to be queued before the action that leads to them.
 */
#include "workspace/drag.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "desk/recording_desk.h"
#include "rt/threads.h"
#include "workspace/commands.h"
#include "workspace/picture.h"
#include "workspace/windows.h"

namespace vostel::workspace {
namespace {

using namespace std::chrono_literals;
using test::picture, test::terminal;
using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;

/// Two windows next to each other on a simulated desktop: main with the tabs a and b, w with x.
struct Desktop {
  explicit Desktop(const rt::Executor& back_end)
      : events([this](bridge::Event event) { hear(event); }),
        workspace(events, {.runs_program = [this](auto& id) { return id == busy; },
                           .copies_files = [this](auto& id) { return id == copying; },
                           .deletes_files = [this](auto& id) { return id == deleting; },
                           .shares_files = [this](auto& id) { return id == sharing; },
                           .close =
                               [this](auto& id) {
                                 // Fetches what the desktop has recorded so far first, so that the
                                 // end of a session is listed after the requests that came before
                                 // it.
                                 note_requests();
                                 happened.push_back("end " + id);
                               }}),
        spare(back_end, desk),
        drags(back_end, desk, events, workspace),
        windows(back_end, desk, spare, workspace, {.label = "main"}, [this] { return unfinished; }) {
    // The cast makes the template see `desk::Desk`, the interface, as the type to share. Without
    // it, `RecordingDesk` would be deduced.
    auto share = [&](auto&... states) { (commands.share(states), ...); };
    share(events, workspace, spare, drags, windows, static_cast<desk::Desk&>(desk));
    add_commands(commands);
    // Attached only in the body, when `windows` exists, because both callbacks use it.
    desk.attach(back_end, {.close_requested = [this](auto& label) { windows.close_requested(label); },
                           .destroyed = [this](auto& label) { windows.destroyed(label); }});
    (void)workspace.change(create_window, "w", std::nullopt);
    // Main spans x from 0 to 900 and w from 1000 to 1900. A pointer at x = 950 is therefore over
    // neither of them.
    add_window("main", {0, 0}, {"a", "b"});
    add_window("w", {1000, 0}, {"x"});
    // Drops what the setup itself has recorded, so that a test starts with an empty list.
    news();
  }

  // Opens the window on the desktop, fills it with tabs and registers its bounds last, when the
  // positions of all its tabs are known. Apart from main, the workspace must already have a window
  // with this key.
  void add_window(const std::string& key, Point corner, std::vector<std::string> tabs) {
    EXPECT_TRUE(desk.open({.label = WindowName(key).label(), .size = {900, 700}, .position = corner}));
    WindowBounds bounds{corner.x, corner.y, 900, 700, 40, {}};
    for (auto& tab : tabs) {
      auto config = terminal(tab);
      // The tests use this pattern to name a session: tab x has "session-x".
      config.sshSessionId = "session-" + tab;
      (void)workspace.change(create_tab, key, config);
      // The size is read before the new entry is added, so the tabs lie side by side from the
      // window's left edge: a at 0 and b at 100 in main, x at 1000 in w.
      bounds.tabPositions.push_back({tab, corner.x + 100.0 * double(bounds.tabPositions.size()), 100});
    }
    workspace.set_bounds(key, bounds);
  }

  // Takes its strings by value because a coroutine keeps its parameters in its frame. Some tests
  // return this task from a lambda, whose temporary strings are gone before the task is awaited. A
  // command that fails is reported here and gives an empty string, so the test goes on.
  Task<std::string> call(std::string window, std::string name, std::string arguments) {
    auto answer = co_await commands.call({window}, name, json::parse(arguments));
    EXPECT_TRUE(answer) << answer.error().text;
    co_return answer.value_or("");
  }
  Task<std::string> error_of(std::string name, std::string arguments) {
    auto answer = co_await commands.call({"main"}, name, json::parse(arguments));
    // A command that unexpectedly succeeds gives a text that no expected error equals, so the
    // comparison fails.
    co_return answer ? "no error" : answer.error().text;
  }
  /// Drags `tab` out of its window, grabbed in its middle. Returns the new window's id.
  Task<std::string> tear_off(std::string tab) {
    // Pressed before the command is sent: a drag that finds the button released ends in a drop at
    // once.
    desk.set_pointer(desk::Pointer{{500, 300}, true});
    auto id =
        co_await call("main", "drag_detach_tab",
                      R"({"input":{"tabId":")" + tab +
                          R"(","screenX":500,"screenY":300,"tabOffsetX":60,"tabOffsetY":20,"grabOffsetX":50,
                                   "windowWidth":900,"windowHeight":700,"allowMixedTabs":true}})");
    co_return std::string(json::parse(id).get_string());
  }
  // Moves the pointer with the button held, then waits so that the drag can notice it. Tests pass
  // a longer wait where staying in one place matters.
  Task<> move(Point to, std::chrono::milliseconds wait = 15ms) {
    desk.set_pointer(desk::Pointer{to, true});
    co_await rt::sleep_for(wait);
  }
  // Releases the button and waits until the drag has ended, but gives up after 1000 rounds of 1
  // ms, so a drag that never ends can't hang the test. The last sleep lets tasks that are still
  // queued run.
  Task<> let_go(Point at) {
    desk.set_pointer(desk::Pointer{at, false});
    for (int i = 0; drags.under_way() && i < 1000; i++) co_await rt::sleep_for(1ms);
    co_await rt::sleep_for(1ms);
  }

  /// All windows in a line, with "new" for the one with this random id.
  std::string shown(const std::string& id) const {
    auto state = workspace.state();
    // Works on a copy of the state. The id must belong to an existing window, since otherwise the
    // extracted node is empty and has no key to set. The fixed key makes the text the same in each
    // run.
    auto window = state.windows.extract(id);
    window.key() = "new";
    state.windows.insert(std::move(window));
    return picture(state);
  }

  /// The requests to the desktop and the events to pages since the last call, in order.
  std::vector<std::string> news() {
    note_requests();
    return std::exchange(happened, {});
  }
  void note_requests() {
    for (auto& line : desk.take_record()) happened.push_back(line);
  }
  // Adds the pending requests before the event, which keeps both kinds in their true order. The
  // name of a window is added only for events that are meant for one. The payload must be a
  // string, or `std::get` throws.
  void hear(const bridge::Event& event) {
    note_requests();
    happened.push_back(event.name + (event.window ? " to " + *event.window : ""));
    last[event.name] = std::get<std::string>(event.payload);
  }

  // The order of these members matters: they are built from top to bottom and destroyed in
  // reverse. `hear` uses this list, `last` and `desk`, so they come before `events`, and the later
  // objects take references to the earlier ones.
  std::vector<std::string> happened;
  // Holds just the newest payload of an event. `news` doesn't clear it, so a payload can still be
  // read after the list was checked.
  std::map<std::string, std::string> last;  ///< payloads by event
  // Ids of sessions, compared by the callbacks given to the workspace. Each holds one id at a
  // time, and clearing it ends the activity.
  std::string busy, copying, deleting, sharing;
  // Copied whenever `windows` asks for it, so a test can change it between two attempts to close
  // something.
  Windows::Unfinished unfinished;
  desk::RecordingDesk desk;
  bridge::Events events;
  Workspace workspace;
  desk::SpareWindow spare;
  Drags drags;
  Windows windows;
  bridge::Commands commands;
};

// Runs a test as a coroutine, on whose executor the desktop's tasks run too. The test is a
// parameter of the inner lambda, not a capture, so the coroutine's frame holds its own copy. Being
// a plain function pointer, it accepts only lambdas without captures.
void on_a_desktop(Task<> (*test)(Desktop&)) {
  rt::run([](auto test) -> Task<> {
    Desktop desktop(co_await rt::asio::this_coro::executor);
    co_await test(desktop);
    // Some tests finish in the middle of a drag, which would otherwise still use the desktop.
    desktop.drags.cancel();
    co_await rt::sleep_for(10ms);  // running tasks must end before the desktop is destroyed
  }(test));
}

TEST(Drag, MovesATabOverAnotherWindowIntoItsTabs) {
  on_a_desktop([](Desktop& on) -> Task<> {
    auto id = co_await on.tear_off("a");
    auto label = "detached-" + id;
    // The tab has left main as soon as the command returns, although its new window isn't opened
    // on the desktop yet.
    EXPECT_EQ(on.shown(id), "main: *b, new: *a, w: *x");
    co_await on.move({500, 300});
    // It's still over the window that it comes from, which could show it beside b.
    EXPECT_THAT(on.news(),
                ElementsAre("session-window-created", "session-tab-moved", "session-active-tab-changed",
                            "session-active-tab-changed", "drag-pane-enter to main"));

    co_await on.move({950, 300});  // between the windows: the dragged tab's own window appears
    EXPECT_THAT(on.news(), ElementsAre("drag-pane-exit to main", label + ": open /detached?window=" + id,
                                       label + ": move 890 280", label + ": focus"));
    // The pointer minus the offset at which the tab was grabbed: 950 - 60 = 890 and 300 - 20 =
    // 280.
    EXPECT_EQ(on.desk.find(label)->position, (Point{890, 280}));
    co_await on.move({960, 310});
    EXPECT_THAT(on.news(), ElementsAre(label + ": move 900 290"));

    co_await on.move({1120, 20});
    EXPECT_THAT(on.news(), ElementsAre(label + ": step aside", "drag-ghost-enter to detached-w"));
    auto ghost = json::parse(on.last["drag-ghost-enter"]);
    // Relative to the window under the pointer: 1120 - 1000 = 120. The tab x takes up 1000 to
    // 1100, so the pointer is past it and the index is 1.
    EXPECT_EQ(ghost.at("windowX"), 120.0);
    EXPECT_EQ(ghost.at("insertIndex"), 1);
    EXPECT_EQ(ghost.at("tabData").at("id"), "a");

    co_await on.let_go({1120, 20});
    // The dragged tab was the only one in its window, so that window is closed and destroyed once
    // the tab has moved. The end of the drag is announced last.
    EXPECT_THAT(on.news(),
                ElementsAre("drag-ghost-exit to detached-w", "session-tab-moved",
                            "session-active-tab-changed", "session-active-tab-changed", "detached-w: focus",
                            "session-window-closed", label + ": destroy", "drag-end"));
    // Compared as text, so the order of the fields counts too.
    EXPECT_EQ(
        on.last["drag-end"],
        R"({"applied":true,"dropTarget":{"windowId":"w","isOverTabBar":true,"insertIndex":1},"cancelled":false})");
    EXPECT_EQ(picture(on.workspace.state()), "main: *b, w: x *a");
  });
}

TEST(Drag, RaisesAWindowOnlyWhenThePointerStaysOverIt) {
  on_a_desktop([](Desktop& on) -> Task<> {
    co_await on.tear_off("a");
    auto focuses = testing::Contains("detached-w: focus");
    co_await on.move({1120, 20}, 50ms);  // crosses its tabs
    co_await on.move({950, 300}, 50ms);
    // Reading the list here also empties it, so a focus found below can only come from the long
    // stay. The delay itself isn't pinned down: 50 ms is too short and 700 ms is enough.
    EXPECT_THAT(on.news(), testing::Not(focuses));
    co_await on.move({1120, 20}, 700ms);
    EXPECT_THAT(on.news(), focuses);
  });
}

TEST(Drag, DropsATabIntoThePanesOfAnotherWindow) {
  on_a_desktop([](Desktop& on) -> Task<> {
    co_await on.tear_off("a");
    // At y = 300 the pointer is below the tab bar, which is 40 high, and so over the panes of w.
    co_await on.move({1400, 300});
    auto placement = R"({"placement":{"kind":"beside","target":"x","side":"left"}})";
    // Main sends a placement as well, but the drop follows that of w, the window under the
    // pointer.
    co_await on.call("main", "drag_set_pane_placement", R"({"placement":{"kind":"swap","target":"b"}})");
    co_await on.call("detached-w", "drag_set_pane_placement", placement);
    co_await on.let_go({1400, 300});
    EXPECT_EQ(picture(on.workspace.state()), "main: *b, w: *x[a|x]");
    // Pages are addressed by label here, "detached-w", while the drop target in "drag-end" has the
    // bare id "w".
    EXPECT_EQ(on.last["drag-pane-exit"], R"({"targetWindow":"detached-w","dropped":true,"tabId":"a"})");
  });
}

TEST(Drag, TellsTheUserWhyADropWasRefused) {
  on_a_desktop([](Desktop& on) -> Task<> {
    auto id = co_await on.tear_off("a");
    co_await on.move({1400, 300});
    // No tab has this id, so the workspace refuses the drop. The tab then stays in the window made
    // for it and the user is told the reason.
    co_await on.call("detached-w", "drag_set_pane_placement",
                     R"({"placement":{"kind":"swap","target":"gone"}})");
    co_await on.let_go({1400, 300});
    EXPECT_THAT(on.news(),
                testing::Contains("ask The tab cannot be moved there: Tab 'gone' not found. [OK]"));
    EXPECT_EQ(on.shown(id), "main: *b, new: *a, w: *x");
  });
}

TEST(Drag, ShowsTheWindowWhileADropWouldLeaveTheTabInIt) {
  on_a_desktop([](Desktop& on) -> Task<> {
    auto label = "detached-" + co_await on.tear_off("a");
    co_await on.move({1400, 300}, 200ms);
    on.news();
    co_await on.call("detached-w", "drag_set_pane_placement",
                     R"({"placement":{"kind":"beside","target":"x","side":"left"}})");
    // The window has already made room when the call returns; the pointer doesn't have to move
    // first.
    EXPECT_THAT(on.news(), ElementsAre(label + ": step aside"));
    co_await on.call("detached-w", "drag_set_pane_placement", R"({"placement":null})");
    co_await on.move({1450, 300}, 100ms);
    EXPECT_TRUE(on.desk.find(label)->visible);
    // With the placement withdrawn, the window follows the pointer again: 1450 - 60 = 1390.
    EXPECT_EQ(on.desk.find(label)->position, (Point{1390, 280}));
  });
}

TEST(Drag, LeavesTheTabInANewWindowWhenDroppedOutside) {
  on_a_desktop([](Desktop& on) -> Task<> {
    auto id = co_await on.tear_off("a");
    auto label = "detached-" + id;
    co_await on.move({1400, 300});  // over panes, but no page has set a placement
    on.news();
    co_await on.let_go({1400, 300});
    // The window hadn't been opened during the short wait over w, so the drop does that first, at
    // 1400 - 60 = 1340 and 300 - 20 = 280. Then it becomes an ordinary window: no longer on top,
    // and listed in the taskbar.
    EXPECT_THAT(on.news(),
                ElementsAre("drag-pane-exit to detached-w", label + ": open /detached?window=" + id,
                            label + ": move 1340 280 into view", label + ": not on top",
                            label + ": in taskbar", label + ": focus", "drag-end"));
    EXPECT_EQ(on.desk.find(label)->position, (Point{1340, 280}));
    EXPECT_EQ(on.shown(id), "main: *b, new: *a, w: *x");
  });
}

// On a busy computer, the button may be released before the drag has begun here.
TEST(Drag, DropsATabWhereTheButtonWasReleased) {
  on_a_desktop([](Desktop& on) -> Task<> {
    // The command below still reports the cursor at x = 1050, over w. The drop goes by this
    // position instead, which is over the tab a in main, and x lands in front of it.
    on.desk.set_pointer(desk::Pointer{{60, 20}, false});
    co_await on.call("detached-w", "drag_start",
                     R"({"tabId":"x","fromWindowId":"w","cursorX":1050,"cursorY":20,"grabOffsetX":50,
                         "singleTabWindow":true,"tabOffsetX":50,"tabOffsetY":20})");
    co_await on.let_go({60, 20});
    EXPECT_EQ(picture(on.workspace.state()), "main: *x a b");
  });
}

TEST(Drag, EndsWithoutADropOnEscape) {
  on_a_desktop([](Desktop& on) -> Task<> {
    auto id = co_await on.tear_off("a");
    co_await on.move({1120, 20});
    // The button is still held and the pointer is over the tabs of w, so only Escape can end the
    // drag here. The tab isn't brought back to main: it stays in its new window.
    on.desk.set_pointer(desk::Pointer{.at = {1120, 20}, .pressed = true, .escape = true});
    co_await rt::sleep_for(20ms);
    EXPECT_FALSE(on.drags.under_way());
    EXPECT_EQ(on.shown(id), "main: *b, new: *a, w: *x");
  });
}

TEST(Drag, MovesTheOnlyTabOfAWindowIntoAnother) {
  on_a_desktop([](Desktop& on) -> Task<> {
    on.desk.set_pointer(desk::Pointer{{1050, 20}, true});
    co_await on.call("detached-w", "drag_start",
                     R"({"tabId":"x","fromWindowId":"w","cursorX":1050,"cursorY":20,"grabOffsetX":50,
                         "allowMixedTabs":true,"singleTabWindow":true,"tabOffsetX":50,"tabOffsetY":20})");
    co_await on.move({60, 20});
    // A window with a single tab is dragged itself, with no new one made. It is only hidden while
    // over main's tabs and goes away after the drop.
    EXPECT_FALSE(on.desk.find("detached-w")->visible);
    co_await on.let_go({60, 20});
    EXPECT_EQ(picture(on.workspace.state()), "main: *x a b");
    EXPECT_FALSE(on.desk.find("detached-w"));
  });
}

// The window lies over another one.
TEST(Drag, DocksNoTabThatWasOnlyClicked) {
  on_a_desktop([](Desktop& on) -> Task<> {
    // Moves w to x = 50, so the pointer at x = 100 is over both windows. Without this, a wrong
    // drop into main couldn't happen.
    on.desk.tell("detached-w", desk::window::Move{{50, 0}});
    on.desk.set_pointer(desk::Pointer{{100, 20}, true});
    co_await on.call("detached-w", "drag_start",
                     R"({"tabId":"x","fromWindowId":"w","cursorX":100,"cursorY":20,"grabOffsetX":50,
                         "singleTabWindow":true,"tabOffsetX":50,"tabOffsetY":20})");
    // A movement of 7 still counts as a click, so x stays in w even though main lies below the
    // pointer.
    co_await on.move({107, 20});
    co_await on.let_go({107, 20});
    EXPECT_EQ(picture(on.workspace.state()), "main: *a b, w: *x");
  });
}

// A new tab may open in the window while it is hidden.
TEST(Drag, ShowsAHiddenWindowAgainWhenItGotAnotherTab) {
  on_a_desktop([](Desktop& on) -> Task<> {
    on.desk.set_pointer(desk::Pointer{{1050, 20}, true});
    co_await on.call("detached-w", "drag_start",
                     R"({"tabId":"x","fromWindowId":"w","cursorX":1050,"cursorY":20,"grabOffsetX":50,
                         "singleTabWindow":true,"tabOffsetX":50,"tabOffsetY":20})");
    // Over main's tabs, w gets hidden, and y then opens in it unseen.
    co_await on.move({60, 20});
    (void)on.workspace.change(create_tab, Key("w"), terminal("y"));
    co_await on.let_go({60, 20});
    EXPECT_EQ(picture(on.workspace.state()), "main: *x a b, w: *y");
    EXPECT_TRUE(on.desk.find("detached-w")->visible);

    on.desk.set_pointer(desk::Pointer{{1050, 20}, true});
    co_await on.call("detached-w", "drag_start",
                     R"({"tabId":"y","fromWindowId":"w","cursorX":1050,"cursorY":20,"grabOffsetX":50,
                         "singleTabWindow":true,"tabOffsetX":50,"tabOffsetY":20})");
    co_await on.move({60, 20});
    (void)on.workspace.change(create_tab, Key("w"), terminal("z"));
    (void)on.workspace.change(close_tab, "y");
    // The pointer stays where it was; this only gives the drag time to notice that its tab is
    // gone. It ends by itself and shows the window, which now holds z.
    co_await on.move({60, 20});
    EXPECT_FALSE(on.drags.under_way());
    EXPECT_TRUE(on.desk.find("detached-w")->visible);
  });
}

TEST(Drag, EndsWhenTheAccountIsSignedOut) {
  on_a_desktop([](Desktop& on) -> Task<> {
    co_await on.tear_off("a");
    // The account goes while the drag is still under way. Afterwards just one window is left, so w
    // is closed as well.
    on.windows.forget_account();
    on.drags.cancel();
    co_await rt::sleep_for(1ms);
    EXPECT_EQ(on.desk.windows().size(), 1u);
  });
}

TEST(Drag, ClosesTheWindowThatLostItsLastTab) {
  on_a_desktop([](Desktop& on) -> Task<> {
    // The command is sent from main although x is in w: the source is found by the tab, not by the
    // sender.
    auto id = co_await on.tear_off("x");
    EXPECT_EQ(on.last["drag-source-empty"], R"({"windowId":"w"})");
    co_await on.call("main", "drag_cancel", "{}");
    // Cancelling doesn't undo the detaching. The tab keeps its new window, which must then be
    // visible, while w goes because nothing is left in it.
    EXPECT_EQ(on.shown(id), "main: *a b, new: *x");
    EXPECT_FALSE(on.desk.find("detached-w"));
    EXPECT_TRUE(on.desk.find("detached-" + id)->visible);
    EXPECT_THAT(on.last["drag-end"], HasSubstr(R"("cancelled":true)"));
  });
}

TEST(Drag, ChangesNothingWhenItCantStart) {
  on_a_desktop([](Desktop& on) -> Task<> {
    auto input = [](std::string tab, std::string type) {
      return R"({"input":{"tabId":")" + tab + R"(","windowType":")" + type +
             R"(","screenX":0,"screenY":0,"tabOffsetX":0,"tabOffsetY":0,"grabOffsetX":0,"windowWidth":1,
                "windowHeight":1,"allowMixedTabs":true}})";
    };
    // Each call has one mistake only. The first has an existing tab and a type in the wrong case;
    // the second has an accepted type and an unknown tab. Neither may leave any trace.
    EXPECT_EQ(co_await on.error_of("drag_detach_tab", input("a", "Mixed")),
              R"(Unknown window type: "Mixed")");
    EXPECT_EQ(co_await on.error_of("drag_detach_tab", input("z", "mixed")),
              R"(Failed to move tab: TabNotFound("z"))");
    EXPECT_THAT(on.news(), IsEmpty());
    EXPECT_FALSE(on.drags.under_way());
  });
}

// Such a desktop places and moves the windows itself.
TEST(Drag, EndsAtOnceWhenTheDesktopHidesThePointersPosition) {
  on_a_desktop([](Desktop& on) -> Task<> {
    auto id = co_await on.tear_off("a");
    // Comes after `tear_off`, which sets a position itself.
    on.desk.set_pointer({});
    for (int i = 0; on.drags.under_way() && i < 100; i++) co_await rt::sleep_for(1ms);
    EXPECT_TRUE(on.desk.find("detached-" + id)->visible);

    on.news();
    co_await on.call("detached-w", "drag_start",
                     R"({"tabId":"x","fromWindowId":"w","cursorX":50,"cursorY":20,"grabOffsetX":50,
                         "singleTabWindow":true,"tabOffsetX":50,"tabOffsetY":20})");
    for (int i = 0; on.drags.under_way() && i < 100; i++) co_await rt::sleep_for(1ms);
    auto news = on.news();
    // The desktop is asked to drag the window instead. It must not be hidden, as no pointer
    // position would tell when to show it again.
    EXPECT_THAT(news, testing::Contains("detached-w: drag"));
    EXPECT_THAT(news, testing::Not(testing::Contains("detached-w: hide")));
  });
}

TEST(SpareWindow, IsUsedForATabThatIsDraggedOut) {
  on_a_desktop([](Desktop& on) -> Task<> {
    auto bounds = R"({"bounds":{"x":0,"y":0,"width":900,"height":700,"tabBarHeight":40,"tabPositions":[]}})";
    co_await on.call("main", "session_register_window_bounds", bounds);
    // Registering the bounds twice still leads to one spare window: the count goes from 2 to 3
    // below.
    co_await on.call("main", "session_register_window_bounds", bounds);
    EXPECT_EQ(on.desk.windows().size(), 2u) << "made at once, while somebody works";
    co_await rt::sleep_for(1600ms);
    EXPECT_EQ(on.desk.windows().size(), 3u);
    // A copy of the window as it is now, so its later visibility has to be looked up again by
    // label.
    auto spare = on.desk.windows().back();
    EXPECT_FALSE(spare.visible);
    EXPECT_TRUE(on.spare.is(spare.label));

    // The spare window's page reports that it is ready before the tab is dragged out. The detached
    // tab then gets this window, as the equal labels show.
    co_await on.call(spare.label, "spare_window_ready", "{}");
    on.news();
    EXPECT_EQ("detached-" + co_await on.tear_off("a"), spare.label);
    EXPECT_THAT(on.news(), testing::Contains("spare-adopted to " + spare.label));
    co_await on.move({950, 300});
    EXPECT_TRUE(on.desk.find(spare.label)->visible);
    co_await on.let_go({950, 300});
  });
}

TEST(Windows, ConfirmClosingWhenSessionsWouldEnd) {
  on_a_desktop([](Desktop& on) -> Task<> {
    // Asks to close a window and returns what followed. It waits for the first entry for at most
    // 500 rounds of 2 ms, then a little longer for the rest. The list must be empty beforehand, or
    // the wait ends at once. As a coroutine with captures, this lambda must outlive its calls,
    // which it does as a local variable.
    auto close = [&](std::string label) -> Task<std::vector<std::string>> {
      on.desk.request_close(label);
      for (int patience = 500; patience > 0 && on.happened.empty(); --patience) {
        co_await rt::sleep_for(2ms);
        on.note_requests();
      }
      co_await rt::sleep_for(2ms);
      co_return on.news();
    };
    // The line break in the name appears as a space in the question, so a name can't split its
    // text.
    auto files = terminal("fi\nles");
    files.sftpSessionId = on.copying = on.deleting = on.sharing = "session-files";
    (void)on.workspace.change(create_tab, "w", files);
    on.news();
    // Answers are indexes into the buttons in the order shown: 0 is "Close" and 1 is "Cancel".
    on.desk.buttons = {1};  // "Cancel"
    EXPECT_THAT(
        co_await close("detached-w"),
        ElementsAre(
            "ask Close this window?: Transfers with fi les will be stopped.\n\nDeletions on fi les will be "
            "stopped.\n\nFiles from fi les may still be open in other programs. Changes that you save there "
            "will no longer be uploaded. [Close, Cancel]"));
    on.copying.clear();
    on.deleting.clear();
    on.sharing.clear();

    on.busy = "session-x";
    on.desk.buttons = {1};  // "Cancel"
    EXPECT_THAT(
        co_await close("detached-w"),
        ElementsAre("ask Close this window?: Programs running on x will be stopped. [Close, Cancel]"));

    // The main window is only hidden and keeps its sessions, so it can be shown again.
    EXPECT_THAT(
        co_await close("main"),
        ElementsAre("session-tab-closed", "session-active-tab-changed", "end session-a", "session-tab-closed",
                    "session-active-tab-changed", "end session-b", "main: hide"));
    // With main hidden, w is the last window that can be seen, and closing it would quit the
    // program.
    EXPECT_TRUE(on.windows.is_last("detached-w"));
    co_await on.call("detached-w", "show_main_window", "{}");
    EXPECT_TRUE(on.desk.find("main")->visible);
    EXPECT_FALSE(on.windows.is_last("detached-w"));

    co_await close("main");
    // A tab, such as an agent's terminal, can still open there.
    auto behind = terminal("behind");
    // Shares the session of x, so one busy id makes the question below name both tabs, including
    // the one in the hidden window.
    behind.sshSessionId = on.busy;
    (void)on.workspace.change(create_tab, Key(), behind);
    on.news();
    on.unfinished.tunnels = 2;
    on.unfinished.archives = on.unfinished.deletions = 1;
    on.desk.buttons = {0};
    // Main is hidden again, so this close means quitting. The question then also covers work that
    // belongs to no window, such as tunnels, and answer 0 confirms it.
    auto last = co_await close("detached-w");
    EXPECT_THAT(last[0], testing::AllOf(HasSubstr("Quit vostel?: Programs running on behind and x will be"),
                                        HasSubstr("Compressing or extracting files on this computer"),
                                        HasSubstr("Deletions on this computer will be stopped."),
                                        HasSubstr("2 tunnels are running.")));
    EXPECT_EQ(last.back(), "quit 0");
  });
}

TEST(Windows, ConfirmClosingWhenChangesAreUnsaved) {
  on_a_desktop([](Desktop& on) -> Task<> {
    // Builds the command from its middle part: "keep" replaces the stored pieces, "add" appends
    // one and "get" returns them all.
    auto kept = [&](std::string name, std::string arguments) {
      return on.call("detached-w", "session_" + name + "_unsaved", R"({"tabId":"x",)" + arguments + "}");
    };
    co_await kept("keep", R"("pieces":["a"])");
    co_await kept("add", R"("piece":"b")");
    EXPECT_EQ(co_await kept("get", R"("by":"another page")"), R"(["a","b"])");
    EXPECT_EQ(json::parse(on.last["session-tab-updated"]).at("tab").at("unsaved"), true);

    // Just one question is expected. If closing after the pieces were cleared asked again, the
    // second answer would cancel it and w would stay, failing the last check.
    on.desk.buttons = {1, 1};  // "Cancel"
    on.news();
    on.desk.request_close("detached-w");
    co_await rt::sleep_for(2ms);
    EXPECT_THAT(
        on.news(),
        ElementsAre("ask Close this window?: Your unsaved changes to x will be lost. [Close, Cancel]"));
    co_await kept("keep", R"("pieces":[])");
    on.desk.request_close("detached-w");
    co_await rt::sleep_for(2ms);
    EXPECT_FALSE(on.desk.find("detached-w"));
  });
}

TEST(Windows, ConfirmARestartWhenChangesAreUnsaved) {
  on_a_desktop([](Desktop& on) -> Task<> {
    auto restart = [&] { return on.call("main", "update.confirm_restart", "{}"); };
    EXPECT_EQ(co_await restart(), "true");
    EXPECT_THAT(on.news(), IsEmpty());

    co_await on.call("detached-w", "session_keep_unsaved", R"({"tabId":"x","pieces":["a"]})");
    co_await on.call("main", "session_keep_unsaved", R"({"tabId":"b","pieces":["a"]})");
    on.news();
    on.desk.buttons = {1, 0};  // "Cancel", "Restart"
    // The question names tabs of both windows, b in main and x in w. The command only returns the
    // answer; both windows are still open at the end.
    EXPECT_EQ(co_await restart(), "false");
    EXPECT_THAT(on.news(), ElementsAre("ask Restart vostel?: Your unsaved changes to b and x will be lost. "
                                       "[Restart, Cancel]"));
    EXPECT_EQ(co_await restart(), "true");
    EXPECT_EQ(on.desk.windows().size(), 2u);
  });
}

TEST(Windows, AskForAttentionWhenNoneHasTheFocusOrWhenMinimised) {
  on_a_desktop([](Desktop& on) -> Task<> {
    co_await on.call("detached-w", "window.ask_for_attention", "{}");
    EXPECT_THAT(on.news(), ElementsAre("detached-w: attention"));
    // Focus on another window of the program is enough to suppress the request, unless the asking
    // window is minimised.
    on.desk.give_focus("main");
    co_await on.call("detached-w", "window.ask_for_attention", "{}");
    EXPECT_THAT(on.news(), IsEmpty());
    on.desk.minimise("detached-w");
    co_await on.call("detached-w", "window.ask_for_attention", "{}");
    EXPECT_THAT(on.news(), ElementsAre("detached-w: attention"));
  });
}

TEST(Windows, ConfirmEndingTheProgramWhileANewRecoveryKeyIsShown) {
  on_a_desktop([](Desktop& on) -> Task<> {
    on.unfinished.shows_recovery_key = true;
    // Two questions are expected, neither for w. If closing w did ask, the first answer would
    // cancel it and the check that w is gone would fail.
    on.desk.buttons = {1, 1, 1};          // "Cancel"
    on.desk.request_close("detached-w");  // the page with the key stays open
    co_await rt::sleep_for(2ms);
    EXPECT_FALSE(on.desk.find("detached-w"));
    on.news();
    EXPECT_EQ(co_await on.call("main", "update.confirm_restart", "{}"), "false");
    on.desk.request_close("main");
    co_await rt::sleep_for(2ms);
    EXPECT_THAT(
        on.news(),
        ElementsAre("ask Restart vostel?: The new recovery key will not be shown again. [Restart, Cancel]",
                    "ask Quit vostel?: The new recovery key will not be shown again. [Quit, Cancel]"));
  });
}

TEST(Windows, ConfirmTheEndOfTheSessionIfSomethingWouldBeLost) {
  on_a_desktop([](Desktop& on) -> Task<> {
    on.desk.buttons = {1, 0};  // "Cancel", "Quit"
    std::vector<bool> answers;
    auto answer = [&](bool may_end) { answers.push_back(may_end); };
    on.unfinished.shows_recovery_key = true;
    // Four calls lead to two questions. This one is answered false without asking. In the loop,
    // the first round is cancelled, the second is confirmed with "Quit", and the third needs no
    // question as nothing would be lost.
    on.windows.session_ends(false, answer);
    for (bool unfinished : {true, true, false}) {
      on.unfinished.shows_recovery_key = unfinished;
      on.windows.session_ends(true, answer);
      co_await rt::sleep_for(2ms);
    }
    EXPECT_THAT(answers, ElementsAre(false, false, true, true));
    EXPECT_EQ(on.news().size(), 2);
  });
}

TEST(Windows, ConfirmEndingTheProgramWhileAPageHasUnsavedInput) {
  on_a_desktop([](Desktop& on) -> Task<> {
    // With w gone, main is the last window, so closing it quits the program instead of hiding it.
    on.desk.request_close("detached-w");
    co_await rt::sleep_for(2ms);
    on.news();
    co_await on.call("main", "window.note_input", R"({"loss": "Your key will be lost."})");
    EXPECT_EQ(co_await on.call("main", "window.losses", "{}"), R"(["Your key will be lost."])");
    // The loss was noted for the page as a whole, so asking about certain tabs doesn't return it.
    EXPECT_EQ(co_await on.call("main", "window.losses", R"({"tabIds": ["a", "b"]})"), "[]");
    on.desk.buttons = {1};  // "Cancel"
    on.desk.request_close("main");
    co_await rt::sleep_for(2ms);
    EXPECT_THAT(on.news(), ElementsAre("ask Quit vostel?: Your key will be lost. [Quit, Cancel]"));
    co_await on.call("main", "window.note_input", R"({"loss": ""})");
    on.desk.request_close("main");
    co_await rt::sleep_for(2ms);
    EXPECT_EQ(on.news().back(), "quit 0");
  });
}

TEST(Windows, MoveTheirTabsToTheMainWindowWhenDestroyed) {
  on_a_desktop([](Desktop& on) -> Task<> {
    on.desk.request_close("main");
    co_await rt::sleep_for(1ms);
    // Destroyed directly, without a request to close, so no question could be asked. Its tab x is
    // kept and moves to main, which had been hidden and is shown again for it.
    on.desk.tell("detached-w", desk::window::Destroy{});
    co_await rt::sleep_for(1ms);
    EXPECT_EQ(picture(on.workspace.state()), "main: *x");
    EXPECT_TRUE(on.desk.find("main")->visible);
  });
}

TEST(Windows, CloseAllTabsWhenTheVaultIsLocked) {
  on_a_desktop([](Desktop& on) -> Task<> {
    on.windows.lock();
    EXPECT_EQ(picture(on.workspace.state()), "main: -");
    EXPECT_EQ(on.desk.windows().size(), 1u);
    // Checks only that both entries are present, in any order and among others.
    EXPECT_THAT(on.news(), testing::IsSupersetOf({"main: restart /?locked=1", "take back the secret"}));
    // Nothing is awaited in this test, so this statement is what makes the lambda a coroutine.
    co_return;
  });
}

}  // namespace
}  // namespace vostel::workspace
