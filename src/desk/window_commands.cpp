/*
 * Connects the command names that pages call with functions that work on the Desk. Requests about
 * a window go to desk.tell() with the label from the Caller, so a page's arguments don't choose
 * the window. Questions about a window read what desk.find() returns, while those about monitors,
 * the pointer and dialogs wait for the desk's answer. The dialog functions translate the page's
 * options into a question, and the answer back into texts.
 */
#include "desk/window_commands.h"

#include <algorithm>
#include <array>

#include "desk/places.h"
#include "platform/screen_reader.h"
#include "rt/threads.h"

namespace vostel::desk {
namespace {

// Serves the commands without arguments. Each request type gives its own function, and the request
// is sent with its default values, so the type must be usable as Request{}.
template <class Request>
void tell_own_window(Desk& desk, Caller caller) {
  desk.tell(caller.window, Request{});
}

/// Chooses dark or light for what the desktop draws in all windows, such as file dialogs. Null follows the
/// desktop.
void set_dark(Desk& desk, Caller caller, std::optional<bool> dark) {
  desk.tell(caller.window, window::Dark{dark});
}

/// Lets the user's screen reader speak a text. The web view doesn't tell it what changes on a page.
void announce(Desk& desk, Caller caller, std::string text) {
  desk.tell(caller.window, window::Announce{std::move(text)});
}

Task<bool> has_screen_reader() { return rt::run_blocking(platform::has_screen_reader); }

/// Returns what is known about the page's own window.
template <auto member>
auto own_window(Desk& desk, Caller caller) {
  // If the desk doesn't know the window, the page gets the default value of the member and not an
  // error.
  return desk.find(caller.window).value_or(Window{}).*member;
}

// For questions that have the same answer in all windows. As a template, it gives a plain function
// for each answer, which can be registered like the others.
template <bool answer>
bool always() {
  return answer;
}

std::vector<std::string> labels(Desk& desk) {
  std::vector<std::string> labels;
  for (auto& window : desk.windows()) labels.push_back(window.label);
  return labels;
}

void set_position(Desk& desk, Caller caller, Point position) {
  desk.tell(caller.window, window::Move{position});
}
void set_always_on_top(Desk& desk, Caller caller, bool alwaysOnTop) {
  desk.tell(caller.window, window::StayOnTop{alwaysOnTop});
}
void set_skip_taskbar(Desk& desk, Caller caller, bool skip) {
  // The page says whether to leave the taskbar out, and the request says whether to be in it, so
  // the value is inverted.
  desk.tell(caller.window, window::InTaskbar{!skip});
}

Task<std::optional<Point>> cursor_position(Desk& desk) {
  auto pointer = co_await desk.pointer();
  // The page gets just the position from what the desk knows about the pointer, or null if there
  // is no pointer.
  co_return pointer ? std::optional(pointer->at) : std::nullopt;
}

// The left and top edges belong to a monitor, the right and bottom ones don't, so that neighbours
// share no point. With one monitor at x 0, 1920 wide, and the next at x 1920, the point 1919 is on
// the first and 1920 on the second. If monitors overlap, the first in the list wins. A point in a
// gap gives null.
std::optional<Monitor> monitor_at(const std::vector<Monitor>& monitors, Point point) {
  auto contains = [&](const Monitor& monitor) {
    double x = point.x - monitor.position.x, y = point.y - monitor.position.y;
    return x >= 0 && y >= 0 && x < monitor.size.width && y < monitor.size.height;
  };
  auto found = std::ranges::find_if(monitors, contains);
  return found == monitors.end() ? std::nullopt : std::optional(*found);
}

Task<std::optional<Monitor>> monitor_from_point(Desk& desk, Point point) {
  co_return monitor_at(co_await desk.monitors(), point);
}

// Returns null if no monitor is marked as primary, also when the list is empty.
Task<std::optional<Monitor>> primary_monitor(Desk& desk) {
  auto monitors = co_await desk.monitors();
  auto found = std::ranges::find(monitors, true, &Monitor::primary);
  co_return found == monitors.end() ? std::nullopt : std::optional(*found);
}

/// Returns the monitor with the middle of the window.
Task<std::optional<Monitor>> current_monitor(Desk& desk, Caller caller) {
  // A window at 100, 50 with the size 800 by 600 has its middle at 500, 350. This function isn't a
  // coroutine: it returns the task of monitor_from_point(), which has its own copy of the point,
  // so the local window needn't outlive the call.
  auto window = desk.find(caller.window).value_or(Window{});
  return monitor_from_point(
      desk, {window.position.x + window.size.width / 2, window.position.y + window.size.height / 2});
}

Task<double> scale_factor(Desk& desk, Caller caller) {
  auto monitor = co_await current_monitor(desk, std::move(caller));
  // If the window's middle is on no monitor, the page gets the default scale factor of Monitor.
  co_return monitor.value_or(Monitor{}).scaleFactor;
}

void listen(Desk& desk, Caller caller, std::string event) { desk.listen(caller.window, event); }
void unlisten(Desk& desk, Caller caller, std::string event) { desk.listen(caller.window, event, false); }

void emit(const bridge::Events& events, std::string event, std::optional<json::value> payload) {
  // Names no target, unlike emit_to(). An absent payload becomes a JSON null, so there is a value
  // to pass on in either case.
  events.pass_on({}, std::move(event), payload.value_or(nullptr));
}
/// Sends an event to the page of the window with this label, which receives it like an event of the back end.
void emit_to(const bridge::Events& events, std::string target, std::string event,
             std::optional<json::value> payload) {
  events.pass_on(std::move(target), std::move(event), payload.value_or(nullptr));
}

Task<std::string> read_text(Desk& desk) { return desk.clipboard_text(); }
void write_text(Desk& desk, SecureString text) { desk.set_clipboard_text(std::move(text)); }
/// Copies a secret. Clipboard managers are asked not to save it, and locking the vault removes it.
void write_secret(Desk& desk, SecureString text) { desk.set_clipboard_secret(std::move(text)); }

Task<Result<void>> open_url(Desk& desk, std::string url) {
  // The check comes before the desk sees the address, and the page gets the refused address back
  // in the error.
  if (!may_open(url)) co_return fail("Not allowed to open url " + url);
  co_return co_await desk.open_url(url);
}

Task<Result<void>> reveal_item_in_dir(Desk& desk, std::string path) {
  if (!path.starts_with('/')) co_return fail("Not an absolute path: " + path);
  co_return co_await desk.reveal(path);
}

struct Filter {
  std::string name;
  std::vector<std::string> extensions;
};
BOOST_DESCRIBE_STRUCT(Filter, (), (name, extensions))

struct DialogOptions {
  std::optional<std::string> title;
  std::optional<std::string> defaultPath;
  std::optional<std::vector<Filter>> filters;
  std::optional<bool> multiple;
  std::optional<bool> directory;
};
// Code that goes through the description sees just the members listed here, so a new option must
// be added to the list too.
BOOST_DESCRIBE_STRUCT(DialogOptions, (), (title, defaultPath, filters, multiple, directory))

FileQuestion question_of(const DialogOptions& options, std::string window) {
  // Absent options become empty texts. The kind is left for the caller to set, because open() and
  // save() differ in it.
  FileQuestion question{.title = options.title.value_or(""),
                        .start = options.defaultPath.value_or(""),
                        .window = std::move(window)};
  // value_or() returns a copy here, and the loop keeps that temporary alive until it ends.
  for (auto& filter : options.filters.value_or(std::vector<Filter>{}))
    question.filters.push_back({filter.name, filter.extensions});
  return question;
}

/// Returns a path, an array of paths if the page asked for several, or null.
Task<Result<record::Unchecked<"string | string[] | null">>> open(Desk& desk, Caller caller,
                                                                 DialogOptions options) {
  using enum FileQuestion::Kind;
  auto question = question_of(options, caller.window);
  bool several = options.multiple.value_or(false);
  // A folder takes precedence over several files. If the page asks for both, the kind is
  // open_folder, but the result is still an array because `several` stays true.
  question.kind = options.directory.value_or(false) ? open_folder : several ? open_files : open_file;
  auto chosen = CO_TRY(co_await desk.ask(std::move(question)));
  // Nothing chosen gives null even if the page asked for several, so it doesn't have to expect an
  // empty array.
  if (chosen.empty()) co_return nullptr;
  if (!several) co_return json::string(chosen.front().native());
  json::array paths;
  for (auto& path : chosen) paths.emplace_back(path.native());
  co_return paths;
}

/// Returns the path to write to, or null if the user cancels. Writes nothing; the user has already agreed to
/// replace an existing file.
Task<Result<std::optional<std::string>>> save(Desk& desk, Caller caller, DialogOptions options) {
  // Of the options, this uses the title, the default path and the filters; `multiple` and
  // `directory` have no effect.
  auto question = question_of(options, caller.window);
  question.kind = FileQuestion::Kind::save_file;
  auto chosen = CO_TRY(co_await desk.ask(std::move(question)));
  if (chosen.empty()) co_return std::nullopt;
  co_return chosen.front().native();
}

enum class MessageKind { info, warning, error };
BOOST_DESCRIBE_ENUM(MessageKind, info, warning, error)

struct MessageOptions {
  std::string message;
  std::optional<std::string> title;
  std::optional<MessageKind> kind;
  std::optional<std::vector<std::string>> buttons;  ///< the last has the focus, and must change nothing
};
BOOST_DESCRIBE_STRUCT(MessageOptions, (), (message, title, kind, buttons))

/// Returns the pressed button's text, or null if the user closed the message.
Task<std::optional<std::string>> message(Desk& desk, Caller caller, MessageOptions options) {
  auto buttons = options.buttons.value_or(std::vector<std::string>{});
  // Covers both an absent list and an empty one, so the question has at least one button.
  if (buttons.empty()) buttons = {"OK"};
  bool has_title = options.title && !options.title->empty();
  // Without a title, the message takes its place and the text stays empty: just "Delete it?"
  // becomes the title "Delete it?" with no text below. Warnings and errors look the same to the
  // desk, which is told only whether the message is more than information.
  auto pressed =
      co_await desk.ask(Question{.title = has_title ? *options.title : options.message,
                                 .text = has_title ? options.message : "",
                                 .buttons = buttons,
                                 .warning = options.kind.value_or(MessageKind::info) != MessageKind::info,
                                 .window = caller.window});
  // The desk answers with a position, the page expects the text: 1 of "Yes", "No" gives "No". That
  // is why the buttons were copied into the question and not moved. at() throws for a position
  // outside the list, and a closed message stays null.
  co_return pressed.transform([&](size_t index) { return buttons.at(index); });
}

}  // namespace

bool may_open(std::string_view url) {
  static constexpr auto allowed = std::to_array<std::string_view>({"mailto:", "tel:", "http://", "https://"});
  return std::ranges::any_of(allowed, [&](auto prefix) { return url.starts_with(prefix); });
}

void add_window_commands(bridge::Commands& commands) {
  using bridge::all_windows, bridge::main_window;
  // The names in braces are the page's arguments. They stand in the order of the function's
  // parameters after the shared objects and the Caller, so both must be changed together.
  commands.add("window.show", all_windows, tell_own_window<window::Show>);
  commands.add("window.hide", all_windows, tell_own_window<window::Hide>);
  commands.add("window.set_focus", all_windows, tell_own_window<window::Focus>);
  commands.add("window.minimize", all_windows, tell_own_window<window::Minimise>);
  commands.add("window.toggle_maximize", all_windows, tell_own_window<window::ToggleMaximise>);
  commands.add("window.close", all_windows, tell_own_window<window::Close>);
  commands.add("window.start_dragging", all_windows, tell_own_window<window::Drag>);
  commands.add("window.internal_toggle_maximize", all_windows, tell_own_window<window::ToggleMaximise>);
  commands.add("window.set_position", all_windows, set_position, {"position"});
  commands.add("window.set_always_on_top", all_windows, set_always_on_top, {"alwaysOnTop"});
  commands.add("window.set_skip_taskbar", all_windows, set_skip_taskbar, {"skip"});
  commands.add("window.set_dark", all_windows, set_dark, {"dark"});
  commands.add("window.announce", all_windows, announce, {"text"});
  commands.add("window.has_screen_reader", all_windows, has_screen_reader);
  commands.add("window.is_visible", all_windows, own_window<&Window::visible>);
  commands.add("window.is_focused", all_windows, own_window<&Window::focused>);
  commands.add("window.is_minimized", all_windows, own_window<&Window::minimised>);
  commands.add("window.is_maximized", all_windows, own_window<&Window::maximised>);
  commands.add("window.is_fullscreen", all_windows, own_window<&Window::fullscreen>);
  commands.add("window.is_always_on_top", all_windows, own_window<&Window::on_top>);
  commands.add("window.title", all_windows, own_window<&Window::title>);
  // Pages draw the frames of their windows, so a page is as large as its window.
  for (auto name : {"window.inner_position", "window.outer_position"})
    commands.add(name, all_windows, own_window<&Window::position>);
  for (auto name : {"window.inner_size", "window.outer_size", "webview.webview_size"})
    commands.add(name, all_windows, own_window<&Window::size>);
  // The plus turns the lambda into a plain function pointer, the same form that the named
  // functions have. The page fills its window, so it starts at the window's origin.
  commands.add("webview.webview_position", all_windows, +[] { return Point{}; });
  commands.add("window.is_decorated", all_windows, always<false>);
  for (auto name : {"window.is_closable", "window.is_enabled", "window.is_maximizable",
                    "window.is_minimizable", "window.is_resizable"})
    commands.add(name, all_windows, always<true>);
  // Both names return the same labels, so a page finds one web view for each window, under the
  // window's label.
  for (auto name : {"window.get_all_windows", "webview.get_all_webviews"})
    commands.add(name, all_windows, labels);
  commands.add("window.cursor_position", all_windows, cursor_position);
  commands.add("window.available_monitors", all_windows, +[](Desk& desk) { return desk.monitors(); });
  commands.add("window.current_monitor", all_windows, current_monitor);
  commands.add("window.primary_monitor", all_windows, primary_monitor);
  commands.add("window.monitor_from_point", all_windows, monitor_from_point, {"point"});
  commands.add("window.scale_factor", all_windows, scale_factor);
  // The window-state commands are open to the main window alone. The place that is saved below is
  // therefore that of the main window.
  commands.add("window-state.filename", main_window, +[] { return std::string(places_file); });
  commands.add("window-state.save_window_state", main_window, tell_own_window<window::SavePlace>);
  commands.add("event.listen", all_windows, listen, {"event"});
  commands.add("event.unlisten", all_windows, unlisten, {"event"});
  commands.add("event.emit", all_windows, emit, {"event", "payload"});
  commands.add("event.emit_to", all_windows, emit_to, {"target", "event", "payload"});
  commands.add("clipboard-manager.read_text", all_windows, read_text);
  commands.add("clipboard-manager.write_text", all_windows, write_text, {"text"});
  commands.add("clipboard-manager.write_secret", all_windows, write_secret, {"text"});
  commands.add("opener.open_url", all_windows, open_url, {"url"});
  commands.add("dialog.open", all_windows, open, {"options"});
  commands.add("opener.reveal_item_in_dir", all_windows, reveal_item_in_dir, {"path"});
  commands.add("dialog.message", all_windows, message, {"options"});
  commands.add("dialog.save", all_windows, save, {"options"});
}

}  // namespace vostel::desk
