#include "base/log.h"
#include "base/random.h"
#include "desk/detached_window.h"
#include "desk/spare_window.h"
#include "workspace/commands.h"
#include "workspace/drag.h"
#include "workspace/tabs.h"

namespace vostel::workspace {
namespace {

constexpr Log log{"vostel_lib::ui::drag::commands"};

/// Starts to drag a tab out of its window. While the tab is over its own window, the page moves it itself.
/// When it leaves the window, or another one covers the place, the page calls `drag_detach_tab`. The back end
/// then follows the pointer until the button is released, and sends "drag-end". A window's only tab drags the
/// whole window: for that, the page calls `drag_start` with `singleTabWindow` and nothing else. Where the
/// pointer can't be followed (on Wayland without X11), the new window opens immediately, and the desktop
/// places it.
Result<void> drag_start(Workspace& workspace, Drags& drags, std::string tab,
                        std::optional<std::string> window, double x, double y, double grab_offset,
                        bool single_tab, std::optional<double> offset_x, std::optional<double> offset_y) {
  if (!workspace.state().tab(tab)) return fail("Tab " + tab + " not found");
  // Within a window, the page itself moves the tab.
  if (single_tab)
    drags.start({.tab = std::move(tab),
                 .window = WindowName(std::move(window)),
                 .offset = {offset_x.value_or(0), offset_y.value_or(0)},
                 .grab_offset = grab_offset,
                 .pressed_at = Point{x, y}},
                {x, y});
  return {};
}

struct DetachTabInput {
  std::string tabId;
  std::optional<std::string> fromWindowId;
  double screenX, screenY;        ///< the pointer
  double tabOffsetX, tabOffsetY;  ///< where the pointer shall be in the new window
  double grabOffsetX;             ///< where it is in the tab, from the tab's left edge
  uint32_t windowWidth, windowHeight;
  std::optional<record::TextOf<WindowType>> windowType;
  bool allowMixedTabs;
  std::optional<desk::Colour> backgroundColor;
};
BOOST_DESCRIBE_STRUCT(DetachTabInput, (),
                      (tabId, fromWindowId, screenX, screenY, tabOffsetX, tabOffsetY, grabOffsetX,
                       windowWidth, windowHeight, windowType, allowMixedTabs, backgroundColor))

struct SourceEmpty {
  std::string windowId;
};
BOOST_DESCRIBE_STRUCT(SourceEmpty, (), (windowId))

const bridge::EventOf<SourceEmpty> source_empty("drag-source-empty");
/// The spare window is in use from now on, and loads its tabs.
const bridge::EventOf<std::nullptr_t> spare_adopted("spare-adopted");

/// Gives the tab a window of its own, or leaves everything as it is.
Result<void> move_out(Workspace& workspace, const std::string& tab, const std::string& window,
                      std::optional<WindowType> type) {
  std::string tried = "create window";
  auto moved = workspace.change([&](Draft& draft) -> Changed<void> {
    TRY(create_window(draft, window, type));
    tried = "move tab";
    return move_tab(draft, tab, window, 0);
  });
  if (!moved) return fail("Failed to " + tried + ": " + moved.error().for_log());
  return {};
}

/// Returns the new window's id.
Result<std::string> drag_detach_tab(Workspace& workspace, Drags& drags, desk::Desk& desk,
                                    const bridge::Events& events, desk::SpareWindow& spare,
                                    DetachTabInput input) {
  auto type = input.windowType ? parse_window_type(*input.windowType) : std::nullopt;
  if (input.windowType && !type)
    return fail("Unknown window type: " + json::serialize(json::string(*input.windowType)));
  auto ready =
      type.value_or(WindowType::connection) == WindowType::connection ? spare.ready_window() : std::nullopt;
  auto window = ready.value_or(WindowName(new_id()));
  auto source = WindowName(workspace.state().window_of(input.tabId));
  TRY(move_out(workspace, input.tabId, *window.id(), type));

  Dragged dragged{.tab = input.tabId,
                  .window = window,
                  .offset = {input.tabOffsetX, input.tabOffsetY},
                  .grab_offset = input.grabOffsetX,
                  .torn_off = true};
  desk::Size size{double(input.windowWidth), double(input.windowHeight)};
  if (auto from = desk.find(source.label()); from && (from->maximised || from->fullscreen))
    size = from->normal_size;
  if (ready) {
    spare.take();
    desk.tell(window.label(), desk::window::Resize{size});
    events.emit_to(window.label(), spare_adopted(), nullptr);
    dragged.hidden = true;
  } else {
    dragged.unbuilt = TRY(desk::dragged_window(*window.id(), type ? name_of(*type) : ""));
    dragged.unbuilt->size = size;
    dragged.unbuilt->position = {input.screenX - input.tabOffsetX, input.screenY - input.tabOffsetY};
    dragged.unbuilt->background = input.backgroundColor;
  }
  if (workspace.state().windows.at(source.key()).tabIds.empty()) {
    events.emit(source_empty(), SourceEmpty{source.key()});
    dragged.emptied = source;
  }
  drags.start(std::move(dragged), {input.screenX, input.screenY});
  return *window.id();
}

/// Stops dragging. The tab stays in its new window.
void drag_cancel(Drags& drags) { drags.cancel(); }

/// Says what a drop would do now. Only counts from the window whose panes the tab is over.
void drag_set_pane_placement(Drags& drags, bridge::Caller caller, std::optional<PanePlacement> placement) {
  if (auto window = WindowName::of_label(caller.window)) drags.set_placement(*window, std::move(placement));
}

}  // namespace

void add_drag_commands(bridge::Commands& commands) {
  commands.add("drag_start", bridge::all_windows, drag_start,
               {"tabId", "fromWindowId", "cursorX", "cursorY", "grabOffsetX", "singleTabWindow", "tabOffsetX",
                "tabOffsetY"});
  commands.add("drag_detach_tab", bridge::all_windows, drag_detach_tab, {"input"});
  commands.add("drag_cancel", bridge::all_windows, drag_cancel);
  commands.add("drag_set_pane_placement", bridge::all_windows, drag_set_pane_placement, {"placement"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  commands.add_log(log,
                   {{"drag_start", begins, info,
                     "[drag::commands] drag_start: tab={tabId}, from_window={fromWindowId}, "
                     "single_tab_window={singleTabWindow}"},
                    {"drag_start", fails, error, "[drag::commands] drag_start: {error}"},
                    {"drag_detach_tab", begins, info,
                     "[drag::commands] drag_detach_tab: tab={input.tabId}, from_window={input.fromWindowId}, "
                     "pos=({input.screenX}, {input.screenY})"},
                    {"drag_detach_tab", succeeds, info,
                     "[drag::commands] drag_detach_tab: window_id={result}, tab={input.tabId}"},
                    {"drag_detach_tab", fails, error, "[drag::commands] drag_detach_tab: {error}"},
                    {"drag_cancel", begins, info, "[drag::commands] drag_cancel"}});
}

}  // namespace vostel::workspace
