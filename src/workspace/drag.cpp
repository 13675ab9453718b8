/*
 * Follows a dragged tab by asking the desk for the pointer about every 4 ms, in a coroutine on the
 * back end's thread. Each position becomes a landing, then a drop target, then a hover. A change
 * of hover sends events to the page concerned and hides, shows or moves the dragged window.
 * `current_` is the shared state: a coroutine goes on only while it still points to its own drag,
 * so this must be checked after every wait. A drag finishes with `leave`, `land` and `end`, in
 * this order.
 */
#include "workspace/drag.h"

#include <cmath>

#include "base/log.h"
#include "workspace/panes.h"
#include "workspace/tabs.h"

namespace vostel::workspace {
namespace {

using namespace std::chrono_literals;

constexpr Log log{"vostel_lib::ui::drag::poll"};

constexpr auto tick = 4ms;  // a quarter of a frame
// While the pointer only crosses a gap between two windows, no window appears.
constexpr auto before_showing = 50ms, before_building = 100ms;
// A window that the pointer only crosses must not cover the one that the user aims at.
constexpr auto before_raising = 500ms;
constexpr double tab_height = 36;  // as in the pages: `tabHeight`

/// A tab of another window is over this one's tabs or panes. Only this window gets the events.
struct PaneHover {
  std::string targetWindow;
  double windowX, windowY;  ///< the pointer in this window
};
struct PaneEnter : PaneHover {
  SessionTab tabData;
};
struct GhostHover : PaneHover {
  // Null if no tab positions of the target window were known when the pointer came over its tab
  // bar.
  Nullable<uint64_t> insertIndex;
};
struct GhostEnter : GhostHover {
  SessionTab tabData;
  double grabOffsetX;
};
struct GhostExit {
  std::string targetWindow;
};
// `dropped` is sent before the workspace changes, so it announces a docking and doesn't confirm
// it. `tabId` is set only together with it.
struct PaneExit {
  std::string targetWindow;
  bool dropped;
  Nullable<std::string> tabId;
};
// If `applied` and `cancelled` are both false, the tab stayed in its own window, for example after
// a release over the bare desktop or a failed move.
struct DragEnd {
  bool applied;
  Nullable<DropTarget> dropTarget;
  bool cancelled;
};
// Bases must be listed, too, or the inherited members would be missing from the description.
BOOST_DESCRIBE_STRUCT(PaneHover, (), (targetWindow, windowX, windowY))
BOOST_DESCRIBE_STRUCT(PaneEnter, (PaneHover), (tabData))
BOOST_DESCRIBE_STRUCT(GhostHover, (PaneHover), (insertIndex))
BOOST_DESCRIBE_STRUCT(GhostEnter, (GhostHover), (tabData, grabOffsetX))
BOOST_DESCRIBE_STRUCT(GhostExit, (), (targetWindow))
BOOST_DESCRIBE_STRUCT(PaneExit, (), (targetWindow, dropped, tabId))
BOOST_DESCRIBE_STRUCT(DragEnd, (), (applied, dropTarget, cancelled))

const bridge::EventOf<GhostEnter> ghost_enter("drag-ghost-enter");
const bridge::EventOf<GhostHover> ghost_update("drag-ghost-update");
const bridge::EventOf<PaneEnter> pane_enter("drag-pane-enter");
const bridge::EventOf<PaneHover> pane_update("drag-pane-update");
const bridge::EventOf<GhostExit> ghost_exit("drag-ghost-exit");
const bridge::EventOf<PaneExit> pane_exit("drag-pane-exit");
const bridge::EventOf<DragEnd> drag_end("drag-end");

// Serves pane events as well: there, the result is converted to its base `PaneHover`, which drops
// the index.
GhostHover payload_of(const Hover& hover) {
  return {{hover.window.label(), hover.at.x, hover.at.y}, hover.index};
}

// Takes the strings by value because it runs detached, after the caller's own have gone.
Task<> explain(desk::Desk& desk, std::string window, std::string reason) {
  co_await desk.ask(desk::Question{.title = "The tab cannot be moved there",
                                   .text = std::move(reason),
                                   .buttons = {"OK"},
                                   .window = std::move(window)});
}

}  // namespace

// The old drag ends first, with its own "drag-end", because there is only one `current_`. The
// corner is set before the coroutine runs, so that a cancel before the first step still finds a
// position: pointer (500, 300) and offset (120, 18) give (380, 282).
void Drags::start(Dragged dragged, Point pointer) {
  if (current_) cancel();
  auto drag = std::make_shared<Carried>(std::move(dragged));
  current_ = drag;
  drag->corner = drag->hanging_at(pointer);
  rt::spawn(back_end_, lead(std::move(drag), pointer));
}

void Drags::cancel() {
  if (!current_) return events_.emit(drag_end(), DragEnd{false, {}, true});
  // This copy keeps the drag alive when `end` resets `current_`.
  auto drag = current_;
  // Without this, "drag-end" would report the last target although nothing was dropped.
  drag->target.reset();
  leave(*drag, false);
  land(*drag);
  end(*drag, false, true);
}

// Only the change from no placement to some placement hides the window; later reports just replace
// the value. If the placement is withdrawn, `stay_outside` brings the window back after its delay.
void Drags::set_placement(const WindowName& window, std::optional<PanePlacement> placement) {
  if (!current_ || current_->hover.over != Hover::Over::panes || current_->hover.window != window) return;
  bool docked = std::exchange(current_->placement, std::move(placement)).has_value();
  if (current_->placement && !docked) give_way(*current_);
}

Task<> Drags::lead(std::shared_ptr<Carried> drag, Point begin) {
  desk_.keep_escape(true);
  co_await follow(std::move(drag), begin);
  // As long as the key is down, it repeats itself.
  for (auto now = co_await desk_.pointer(); now && now->escape; now = co_await desk_.pointer())
    co_await rt::sleep_for(tick);
  // If another drag has started in the meantime, it still needs the key, so the older coroutine
  // leaves it alone.
  if (!current_) desk_.keep_escape(false);
}

// Every `co_await` lets `cancel` or `start` run, hence the repeated comparisons with `current_`.
// Returning without `end` is right there, because whoever replaced the drag has already ended it.
Task<> Drags::follow(std::shared_ptr<Carried> drag, std::optional<Point> begin) {
  for (auto next = Clock::now(); current_ == drag;) {
    auto pointer = co_await desk_.pointer();
    if (current_ != drag) co_return;
    if (!workspace_.state().tab(drag->dragged.tab)) {  // a page has closed the tab during the drag
      leave(*drag, false);
      land(*drag);
      co_return end(*drag, false, true);
    }
    // Some desktops don't report where the pointer is. There, the desktop places new windows and moves
    // existing ones itself.
    if (!pointer) {
      leave(*drag, false);
      // Must be read before `land`, which shows the window and so clears both.
      bool new_window = drag->dragged.unbuilt || drag->dragged.hidden;
      land(*drag);
      if (!new_window) desk_.tell(drag->dragged.window.label(), desk::window::Drag{});
      co_return end(*drag, false, false);
    }
    if (begin) co_await step(drag, *std::exchange(begin, {}));  // even if the drag is very short
    if (current_ != drag) co_return;
    if (pointer->escape) co_return cancel();
    co_await step(drag, pointer->at);
    if (current_ != drag) co_return;
    // Checked after the step, so that the drop uses the hover and target of the place where the
    // button was released.
    if (!pointer->pressed) co_return drop(*drag, pointer->at);
    // Keeps the pace without catching up. If a round was due at 0 ms and took 10, the next is due
    // at 10 rather than 4, and the one after at 14.
    next = std::max(next + tick, Clock::now());
    co_await rt::sleep_for(next - Clock::now());
  }
}

// With a press at (100, 100), the pointer at (120, 125) is 32 pixels away and still a click; at
// (120, 130) it's just over 36, and the tab is loose. Resetting `pressed_at` makes this final,
// even if the pointer returns.
bool Drags::is_loose(Dragged& dragged, Point pointer) {
  auto& from = dragged.pressed_at;
  if (!from) return true;
  if (std::hypot(pointer.x - from->x, pointer.y - from->y) <= tab_height) return false;
  from.reset();
  auto window = desk_.find(dragged.window.label());
  // The command toggles, so it may only go to a window that is maximised now.
  if (window && window->maximised) desk_.tell(window->label, desk::window::ToggleMaximise{});
  return true;
}

Task<std::optional<Landing>> Drags::under(std::shared_ptr<Carried> drag, Point pointer) {
  auto& dragged = drag->dragged;
  if (!is_loose(dragged, pointer)) co_return std::nullopt;
  auto label = co_await desk_.window_at(pointer, dragged.window.label());
  auto open = label ? desk_.find(*label) : std::nullopt;
  // The tab is looked up again because it may have been closed while the desk was asked for the
  // window.
  if (!open || !workspace_.state().tab(dragged.tab)) co_return std::nullopt;
  co_return workspace_.landing(*open, dragged.tab);
}

Task<> Drags::step(std::shared_ptr<Carried> carried, Point pointer) {
  auto landing = co_await under(carried, pointer);
  if (current_ != carried) co_return;
  auto& drag = *carried;
  auto now = Clock::now();
  drag.corner = drag.hanging_at(pointer);
  drag.target = drag.gap.find(landing, pointer, drag.dragged.grab_offset, now);
  auto hover_now = hover(landing, drag.target, pointer);

  if (!hover_now.same_place(drag.hover)) {
    // Must come before the new hover is stored, since the exit event goes to the window in the old
    // one.
    leave(drag, false);
    drag.hover = hover_now;
    drag.hovers_since = now;
    drag.outside_since.reset();
    if (hover_now.over == Hover::Over::nothing)
      carry(drag);
    else
      enter(drag);
  } else if (hover_now != drag.hover) {
    drag.hover = hover_now;
    auto target = hover_now.window.label();
    if (hover_now.over == Hover::Over::tabs)
      events_.emit_to(target, ghost_update(), payload_of(hover_now));
    else
      events_.emit_to(target, pane_update(), payload_of(hover_now));
  }
  // Past this line, a drop would move the tab, so the window below may come to the front. Panes
  // without a placement count as outside.
  if (drag.hover.over != Hover::Over::tabs && !drag.placement) co_return stay_outside(drag, now);
  // Resetting the time makes this happen once per stay, not on every tick.
  if (drag.hovers_since && now - *drag.hovers_since >= before_raising) {
    drag.hovers_since.reset();
    desk_.tell(drag.hover.window.label(), desk::window::Focus{});
  }
}

// Over tabs, the dragged window gives way at once. Over panes, it stays until the page reports a
// placement. The tab is dereferenced unchecked because `under` has found it before returning a
// landing.
void Drags::enter(Carried& drag) {
  auto target = drag.hover.window.label();
  bool over_tabs = drag.hover.over == Hover::Over::tabs;
  if (over_tabs) give_way(drag);
  auto& tab = *workspace_.state().tab(drag.dragged.tab);
  if (over_tabs)
    events_.emit_to(target, ghost_enter(), {payload_of(drag.hover), tab, drag.dragged.grab_offset});
  else
    events_.emit_to(target, pane_enter(), {payload_of(drag.hover), tab});
}

// The main window is never hidden, and an unbuilt one has nothing to hide. The time outside starts
// anew in each case.
void Drags::give_way(Carried& drag) {
  auto& dragged = drag.dragged;
  if (!dragged.unbuilt && !dragged.hidden && !dragged.window.is_main()) {
    desk_.tell(dragged.window.label(), desk::window::StepAside{});
    dragged.hidden = true;
  }
  drag.outside_since.reset();
}

// Emptying the hover makes a second call harmless: it sends nothing.
void Drags::leave(Carried& drag, bool dropped) {
  auto left = std::exchange(drag.hover, {});
  auto window = left.window.label();
  if (left.over == Hover::Over::tabs) events_.emit_to(window, ghost_exit(), GhostExit{window});
  if (left.over != Hover::Over::panes) return;
  auto tab = dropped ? Nullable<std::string>(drag.dragged.tab) : std::nullopt;
  events_.emit_to(window, pane_exit(), PaneExit{window, dropped, tab});
  // After a drop, `apply` still needs the placement.
  if (!dropped) drag.placement.reset();
}

// A hidden or unbuilt window appears only after its delay; a visible one just follows, and gets no
// command while its corner is unchanged.
void Drags::stay_outside(Carried& drag, Clock::time_point now) {
  if (drag.dragged.hidden || drag.dragged.unbuilt) {
    if (!drag.outside_since) drag.outside_since = now;
    if (now - *drag.outside_since < (drag.dragged.unbuilt ? before_building : before_showing)) return;
  } else if (drag.shown_at == drag.corner) {
    return;
  }
  carry(drag);
}

void Drags::carry(Carried& drag) {
  // Read first, because `show` clears both.
  bool appears = drag.dragged.hidden || drag.dragged.unbuilt;
  show(drag);
  if (!appears) return;
  auto label = drag.dragged.window.label();
  // Window managers place a new window so that all of it is visible, but move it to any position on request.
  desk_.tell(label, desk::window::Move{drag.corner});
  // Not every one gives it the focus, and what is typed right after the drop belongs to it.
  desk_.tell(label, desk::window::Focus{});
}

void Drags::show(Carried& drag) {
  auto& dragged = drag.dragged;
  if (dragged.window.is_main()) return;
  auto label = dragged.window.label();
  // Taking the spec out means that the window is built at most once; later calls only move it.
  if (auto spec = std::exchange(dragged.unbuilt, {})) {
    spec->position = drag.corner;
    if (auto opened = desk_.open(std::move(*spec)); !opened)
      log.error("[drag::poll] Failed to create deferred window: {}", opened.error().text);
  } else {
    // Moves before showing, so that the window doesn't flash up at its old place.
    desk_.tell(label, desk::window::Move{drag.corner});
    if (dragged.hidden) desk_.tell(label, desk::window::Show{});
  }
  dragged.hidden = false;
  drag.shown_at = drag.corner;
}

void Drags::drop(Carried& drag, Point pointer) {
  log.info("[drag::poll] Mouse released at ({}, {}) — ending drag", pointer.x, pointer.y);
  drag.corner = drag.hanging_at(pointer);
  bool applied = apply(drag);
  land(drag);
  end(drag, applied, false);
}

/// Moves the tab to where the page under the pointer has shown it.
bool Drags::apply(Carried& drag) {
  // A copy, because `leave` empties the original.
  auto hover = drag.hover;
  bool docks = hover.over == Hover::Over::panes && drag.placement;
  leave(drag, docks);
  Changed<void> done;
  if (docks)
    done = workspace_.change(place_pane, drag.dragged.tab, *drag.placement);
  else if (hover.over == Hover::Over::tabs)
    done = workspace_.change(move_tab, drag.dragged.tab, Key(hover.window.id()), hover.index);
  else
    return false;
  if (done) {
    desk_.tell(hover.window.label(), desk::window::Focus{});
    return true;
  }
  log.error("[drag::poll] Failed to {}: {}", docks ? "dock the tab into panes" : "move tab",
            done.error().for_log());
  // Spawned rather than awaited, so the drag ends without waiting for the user's answer.
  rt::spawn(back_end_, explain(desk_, hover.window.label(), Error(done.error()).text));
  return false;
}

// After a successful drop the window usually has no tab left and closes here. Otherwise `show`
// makes it visible even if its delay hasn't passed.
void Drags::land(Carried& drag) {
  if (drag.dragged.window.is_main() || close_if_empty(drag.dragged.window)) return;
  auto label = drag.dragged.window.label();
  show(drag);
  if (drag.dragged.torn_off) desk_.tell(label, desk::window::Move{drag.corner, true});
  desk_.tell(label, desk::window::StayOnTop{false});
  desk_.tell(label, desk::window::InTaskbar{true});
  desk_.tell(label, desk::window::Focus{});
}

// The caller must hold the drag, because `current_` lets go of it here. The emptied window is
// checked again, as the tab may have been dropped back into it. `current_` is cleared before the
// event, so a new drag started in reply finds none to cancel.
void Drags::end(Carried& drag, bool applied, bool cancelled) {
  if (drag.dragged.emptied) close_if_empty(*drag.dragged.emptied);
  Nullable<DropTarget> target = drag.target;
  current_.reset();
  events_.emit(drag_end(), DragEnd{applied, std::move(target), cancelled});
  log.info("[drag::poll] Drag ended: applied={}, cancelled={}", applied, cancelled);
}

// A window that the state doesn't know counts as empty. The real window is destroyed even if the
// change fails.
bool Drags::close_if_empty(const WindowName& name) {
  auto window = workspace_.state().windows.find(name.key());
  if (name.is_main() || (window != workspace_.state().windows.end() && !window->second.tabIds.empty()))
    return false;
  if (auto closed = workspace_.change(close_window, name.key()); !closed)
    log.error("[drag::poll] Failed to close unopened window: {}", closed.error().for_log());
  desk_.tell(name.label(), desk::window::Destroy{});
  return true;
}

}  // namespace vostel::workspace
