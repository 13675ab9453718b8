// Commands for the real windows. They don't change the model: a page first creates a window there, and then
// opens the real one for it.

#include <cmath>

#include "base/log.h"
#include "desk/detached_window.h"
#include "workspace/commands.h"
#include "workspace/windows.h"

namespace vostel::workspace {
namespace {

constexpr Log log{"vostel_lib::ui::commands"};

using bridge::Caller, desk::Desk;
using Colour = std::optional<desk::Colour>;
using Number = std::optional<double>;

/// Opens the window that `session_create_window` has created, whose id is passed as `tabId`. The title stays
/// until the page sets its own.
Result<std::string> create_detached_window(Desk& desk, std::string id, Colour background,
                                           std::optional<std::string> title) {
  // Fails here already if the id gives no window description.
  auto spec = TRY(desk::detached_window(id));
  spec.visible = false;  // its page makes it visible
  spec.background = background;
  if (title) spec.title = std::move(*title);  // until its page sets another one
  // Copied before the description is moved into `open`, because the label is also the result that
  // the page gets.
  auto label = spec.label;
  if (desk.find(label)) return fail("Window for tab " + id + " already exists");
  TRY(desk.open(std::move(spec)));
  return label;
}

// What a page passes as the single argument `input`. The window type stays text here, so that an
// unknown one can be answered with a message that quotes it.
struct DetachedWindowInput {
  std::string tabId;
  double x, y;
  uint32_t width, height;
  double tabOffsetX, tabOffsetY;
  std::optional<record::TextOf<WindowType>> windowType;
};
// Members are read by these names, so a new member has to be added here as well. The log lines at
// the end also refer to them, as in {input.tabId}.
BOOST_DESCRIBE_STRUCT(DetachedWindowInput, (),
                      (tabId, x, y, width, height, tabOffsetX, tabOffsetY, windowType))

Result<void> create_detached_window_at_position(Desk& desk, DetachedWindowInput input) {
  // A missing type is accepted and passed on as empty text. Serializing puts the text in quotes
  // and escapes control characters, so it stays on one line in the message.
  if (input.windowType && !parse_window_type(*input.windowType))
    return fail("Unknown window type: " + json::serialize(json::string(*input.windowType)));
  auto spec = TRY(desk::dragged_window(input.tabId, input.windowType.value_or("")));
  spec.size = {double(input.width), double(input.height)};
  // Moves the corner up and left by the tab offset, so that the dragged tab stays under the given
  // point. A point of (500, 300) with an offset of (40, 12) puts the window at (460, 288).
  spec.position = {input.x - input.tabOffsetX, input.y - input.tabOffsetY};
  if (auto opened = desk.open(std::move(spec)); !opened)
    return fail("Failed to create detached window: " + opened.error().text);
  return {};
}

// Opens an editor window whose size and place derive from the window that it comes from. The
// numbers are optional, and each missing size has its own default.
Result<void> open_file_editor_window(Desk& desk, std::string id, Number x, Number y, Number width,
                                     Number height, Colour background) {
  auto spec = TRY(desk::detached_window(id, name_of(WindowType::file_editor)));
  // At least 800 by 500, and 1100 by 750 if no size is given: a width of 600 becomes 800, while
  // 1300 stays. fmax also returns the minimum when the number is NaN, which std::max would not do
  // reliably.
  spec.size = {std::fmax(width.value_or(1100), 800), std::fmax(height.value_or(750), 500)};
  // Shifted by 30 in both directions so that the source window stays visible behind it: (100, 200)
  // gives (130, 230). With only one coordinate, no position is set.
  if (x && y) spec.position = {*x + 30, *y + 30};
  spec.background = background;
  if (desk.find(spec.label)) return fail("Window " + spec.label + " already exists");
  return desk.open(std::move(spec));
}

/// Closes a detached window whose last tab is gone, without asking. When the user closes a window, call
/// "window.close".
Result<void> close_detached_window(Desk& desk, Caller caller) {
  // The label comes from the caller and not from an argument, so a page can close only its own
  // window. The prefix keeps the main window out.
  if (!caller.window.starts_with("detached-")) return fail("Only a detached window closes itself here");
  log.info("[WINDOW] Closing detached window: {}", caller.window);
  desk.tell(caller.window, desk::window::Destroy{});
  return {};
}

/// Sends these requests to a detached window, in order.
Result<void> tell(Desk& desk, const std::string& id, std::initializer_list<desk::WindowRequest> requests) {
  auto label = WindowName(id).label();
  // An id that stands for the main window is refused with the same message as an unknown one, so
  // the commands below can't move, hide or refocus the main window. Nothing is sent unless the
  // window exists.
  if (label == "main" || !desk.find(label)) return fail("Window detached-" + id + " not found");
  for (auto& request : requests) desk.tell(label, request);
  return {};
}

// Turns a window that was being dragged into an ordinary one, which other windows can cover and
// which the taskbar lists.
Result<void> finalize_detached_window(Desk& desk, std::string id) {
  return tell(desk, id, {desk::window::StayOnTop{false}, desk::window::InTaskbar{true}});
}
Result<void> focus_detached_window(Desk& desk, std::string id) {
  return tell(desk, id, {desk::window::Focus{}});
}
Result<void> show_detached_window(Desk& desk, std::string id) {
  return tell(desk, id, {desk::window::Show{}});
}
Result<void> hide_detached_window(Desk& desk, std::string id) {
  return tell(desk, id, {desk::window::Hide{}});
}
// Uses the same subtraction as create_detached_window_at_position, so the window doesn't jump when
// a drag continues after it was opened.
Result<void> update_detached_window_position(Desk& desk, std::string id, double x, double y, double offset_x,
                                             double offset_y) {
  return tell(desk, id, {desk::window::Move{{x - offset_x, y - offset_y}}});
}

void show_main_window(Windows& windows) { windows.show_main_window(); }
// Draws attention only if the user may have missed something: the caller is minimised, or no
// window of the program has the focus. If the user works in another window here and the caller is
// merely behind it, nothing happens.
void ask_for_attention(Desk& desk, Caller caller) {
  auto window = desk.find(caller.window);
  bool unseen = window && window->minimised;
  if (unseen || std::ranges::none_of(desk.windows(), &desk::Window::focused))
    desk.tell(caller.window, desk::window::Attention{});
}
void spare_window_ready(desk::SpareWindow& spare, Caller caller) { spare.ready(caller.window); }

// `found` is the answer to test. An empty `windowId` alone doesn't say that there is no window,
// since the id is allowed to be empty.
struct WindowAtPosition {
  bool found = false;
  Nullable<std::string> windowId;
};
BOOST_DESCRIBE_STRUCT(WindowAtPosition, (), (found, windowId))

/// Returns the window that the user sees at a position. Pages ask this often while something is dragged.
Task<WindowAtPosition> get_window_at_position(Desk& desk, double x, double y,
                                              std::optional<std::string> except) {
  // The exclusion is given as an id and turned into a label, so "42" becomes "detached-42". While
  // a window is dragged it lies under the pointer itself, and a page can exclude it to learn what
  // is beneath.
  auto label = co_await desk.window_at({x, y}, except ? "detached-" + *except : "");
  // A window whose label gives no name counts as none, so the page isn't offered a target that the
  // model can't address.
  auto name = label ? WindowName::of_label(*label) : std::nullopt;
  if (!name) {
    log.debug("[WINDOW] No window found at position ({}, {})", x, y);
    co_return WindowAtPosition{};
  }
  log.debug("[WINDOW] Found window at position ({}, {}): {}", x, y, *label);
  co_return WindowAtPosition{true, name->id()};
}

/// Returns what the user would lose with these tabs and panes, in sentences. Without any, it's what they
/// would lose if the vault were locked.
std::vector<std::string> losses(Windows& windows, std::optional<std::vector<std::string>> panes) {
  // An empty list differs from a missing one: it names no panes and so yields no losses, while a
  // missing list asks about everything the vault holds.
  return panes ? windows.losses_with(*panes) : windows.losses_with_vault();
}
/// Tells in sentences what would be lost on the pages, so that the user is asked before the vault is locked
/// or vostel quits. Empty if nothing.
void note_input(Windows& windows, std::string loss) { windows.note_input(std::move(loss)); }
// False means that the user is being asked. The window then closes by itself after a yes, so the
// page has nothing more to do.
bool tunnel_confirm_close(Windows& windows, bridge::Caller caller) {
  return windows.may_close(caller.window);
}
/// Asks the user if something would be lost. Returns whether to continue.
Task<bool> update_confirm_restart(Windows& windows, bridge::Caller caller) {
  // The label is moved into the task, which keeps its own copy, because the caller is gone by the
  // time the user answers.
  return windows.may_restart(std::move(caller.window));
}

}  // namespace

// Registers the functions above under the names that pages call. The list in braces names the
// page's arguments in the order of the parameters, leaving out the desk, the windows and the
// caller, which the bridge supplies. Changing the order of parameters therefore means changing the
// list too.
void add_window_commands(bridge::Commands& commands) {
  commands.add("create_detached_window", bridge::all_windows, create_detached_window,
               {"tabId", "backgroundColor", "title"});
  commands.add("create_detached_window_at_position", bridge::all_windows, create_detached_window_at_position,
               {"input"});
  commands.add("open_file_editor_window", bridge::all_windows, open_file_editor_window,
               {"windowId", "sourceX", "sourceY", "sourceWidth", "sourceHeight", "backgroundColor"});
  commands.add("close_detached_window", bridge::all_windows, close_detached_window);
  commands.add("finalize_detached_window", bridge::all_windows, finalize_detached_window, {"windowId"});
  commands.add("focus_detached_window", bridge::all_windows, focus_detached_window, {"windowId"});
  commands.add("show_detached_window", bridge::all_windows, show_detached_window, {"windowId"});
  commands.add("hide_detached_window", bridge::all_windows, hide_detached_window, {"windowId"});
  commands.add("update_detached_window_position", bridge::all_windows, update_detached_window_position,
               {"windowId", "x", "y", "tabOffsetX", "tabOffsetY"});
  commands.add("show_main_window", bridge::all_windows, show_main_window);
  commands.add("window.ask_for_attention", bridge::all_windows, ask_for_attention);
  commands.add("window.losses", bridge::all_windows, losses, {"tabIds"});
  // Offered to the main window only, as is the restart below; the other commands can be called
  // from all windows.
  commands.add("window.note_input", bridge::main_window, note_input, {"loss"});
  commands.add("spare_window_ready", bridge::all_windows, spare_window_ready);
  commands.add("tunnel_confirm_close", bridge::all_windows, tunnel_confirm_close);
  commands.add("update.confirm_restart", bridge::main_window, update_confirm_restart);
  commands.add("get_window_at_position", bridge::all_windows, get_window_at_position,
               {"x", "y", "excludeWindowId"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  // The placeholders are the argument names registered above, plus {result} and {error}, so
  // renaming an argument means changing its lines here. close_detached_window logs its start
  // itself, since the caller's label is not an argument. Frequent commands such as moving a window
  // log only failures.
  commands.add_log(
      log,
      {{"create_detached_window", begins, info, "[WINDOW] Creating detached window with ID: {tabId}"},
       {"create_detached_window", succeeds, info, "[WINDOW] Successfully created detached window: {result}"},
       {"create_detached_window", fails, error,
        "[WINDOW] Failed to create detached window for tab {tabId}: {error}"},
       {"create_detached_window_at_position", begins, info,
        "[WINDOW] Creating detached window for tab {input.tabId} at ({input.x}, {input.y}) with size "
        "{input.width}x{input.height}, tab offset ({input.tabOffsetX}, {input.tabOffsetY})"},
       {"create_detached_window_at_position", succeeds, info,
        "[WINDOW] Successfully created detached window: detached-{input.tabId}"},
       {"create_detached_window_at_position", fails, error,
        "[WINDOW] Failed to create detached window: {error}"},
       {"open_file_editor_window", begins, info,
        "[WINDOW] Opening file editor window for window ID: {windowId}"},
       {"open_file_editor_window", succeeds, info,
        "[WINDOW] Successfully opened file editor window: detached-{windowId}"},
       {"open_file_editor_window", fails, error, "[WINDOW] Failed to open file editor window: {error}"},
       {"close_detached_window", succeeds, info, "[WINDOW] Successfully closed detached window"},
       {"close_detached_window", fails, error, "[WINDOW] Failed to close window: {error}"},
       {"finalize_detached_window", begins, info, "[WINDOW] Finalizing detached window {windowId}"},
       {"finalize_detached_window", succeeds, info, "[WINDOW] Successfully finalized detached window"},
       {"focus_detached_window", succeeds, info, "[WINDOW] Focused detached window detached-{windowId}"},
       {"focus_detached_window", fails, error,
        "[WINDOW] Failed to focus window detached-{windowId}: {error}"},
       {"show_detached_window", fails, error, "[WINDOW] Failed to show window detached-{windowId}: {error}"},
       {"hide_detached_window", fails, error, "[WINDOW] Failed to hide window detached-{windowId}: {error}"},
       {"update_detached_window_position", fails, error,
        "[WINDOW] Failed to update window position: {error}"}});
}

}  // namespace vostel::workspace
