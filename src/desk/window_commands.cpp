#include "desk/window_commands.h"

#include <algorithm>
#include <array>

namespace vostel::desk {
namespace {

template <class Request>
void tell_own_window(Desk& desk, Caller caller) {
  desk.tell(caller.window, Request{});
}

/// Chooses dark or light for what the desktop draws in all windows, such as file dialogs. Null follows the
/// desktop.
void set_dark(Desk& desk, Caller caller, std::optional<bool> dark) {
  desk.tell(caller.window, window::Dark{dark});
}

bool is_maximized(Desk& desk, Caller caller) {
  auto window = desk.find(caller.window);
  return window && window->maximised;
}

void listen(Desk& desk, Caller caller, std::string event) { desk.listen(caller.window, event); }
void unlisten(Desk& desk, Caller caller, std::string event) { desk.listen(caller.window, event, false); }

void emit(const Events& events, std::string event, std::optional<json::value> payload) {
  events.emit(event, payload.value_or(nullptr));
}
/// Sends an event to the page of the window with this label, which receives it like an event of the back end.
void emit_to(const Events& events, std::string target, std::string event,
             std::optional<json::value> payload) {
  events.emit_to(target, event, payload.value_or(nullptr));
}

Task<std::string> read_text(Desk& desk) { return desk.clipboard_text(); }
void write_text(Desk& desk, SecureString text) { desk.set_clipboard_text(std::move(text)); }
/// Copies a secret. Clipboard managers are asked not to save it, and locking the vault removes it.
void write_secret(Desk& desk, SecureString text) { desk.set_clipboard_secret(std::move(text)); }

Task<Result<void>> open_url(Desk& desk, std::string url) {
  if (!may_open(url)) co_return fail("Not allowed to open url " + url);
  co_return co_await desk.open_url(url);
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
BOOST_DESCRIBE_STRUCT(DialogOptions, (), (title, defaultPath, filters, multiple, directory))

FileQuestion question_of(const DialogOptions& options, std::string window) {
  FileQuestion question{.title = options.title.value_or(""),
                        .start = options.defaultPath.value_or(""),
                        .window = std::move(window)};
  for (auto& filter : options.filters.value_or(std::vector<Filter>{}))
    question.filters.push_back({filter.name, filter.extensions});
  return question;
}

/// Returns a path, an array of paths if the page asked for several, or null.
Task<record::Unchecked<"string | string[] | null">> open(Desk& desk, Caller caller, DialogOptions options) {
  using enum FileQuestion::Kind;
  auto question = question_of(options, caller.window);
  bool several = options.multiple.value_or(false);
  question.kind = options.directory.value_or(false) ? open_folder : several ? open_files : open_file;
  auto chosen = co_await desk.ask(std::move(question));
  if (chosen.empty()) co_return nullptr;
  if (!several) co_return json::string(chosen.front().native());
  json::array paths;
  for (auto& path : chosen) paths.emplace_back(path.native());
  co_return paths;
}

/// Returns the path to write to, or null if the user cancels. Writes nothing; the user has already agreed to
/// replace an existing file.
Task<std::optional<std::string>> save(Desk& desk, Caller caller, DialogOptions options) {
  auto question = question_of(options, caller.window);
  question.kind = FileQuestion::Kind::save_file;
  auto chosen = co_await desk.ask(std::move(question));
  if (chosen.empty()) co_return std::nullopt;
  co_return chosen.front().native();
}

}  // namespace

bool may_open(std::string_view url) {
  static constexpr auto allowed = std::to_array<std::string_view>({"mailto:", "tel:", "http://", "https://"});
  return std::ranges::any_of(allowed, [&](auto prefix) { return url.starts_with(prefix); });
}

void add_window_commands(Commands& commands) {
  commands.add("window.show", all_windows, tell_own_window<window::Show>);
  commands.add("window.hide", all_windows, tell_own_window<window::Hide>);
  commands.add("window.set_focus", all_windows, tell_own_window<window::Focus>);
  commands.add("window.minimize", all_windows, tell_own_window<window::Minimise>);
  commands.add("window.toggle_maximize", all_windows, tell_own_window<window::ToggleMaximise>);
  commands.add("window.close", all_windows, tell_own_window<window::Close>);
  commands.add("window.start_dragging", all_windows, tell_own_window<window::Drag>);
  commands.add("window.is_maximized", all_windows, is_maximized);
  commands.add("window.set_dark", all_windows, set_dark, {"dark"});
  commands.add("event.listen", all_windows, listen, {"event"});
  commands.add("event.unlisten", all_windows, unlisten, {"event"});
  commands.add("event.emit", all_windows, emit, {"event", "payload"});
  commands.add("event.emit_to", all_windows, emit_to, {"target", "event", "payload"});
  commands.add("clipboard-manager.read_text", all_windows, read_text);
  commands.add("clipboard-manager.write_text", all_windows, write_text, {"text"});
  commands.add("clipboard-manager.write_secret", all_windows, write_secret, {"text"});
  commands.add("opener.open_url", all_windows, open_url, {"url"});
  commands.add("dialog.open", all_windows, open, {"options"});
  commands.add("dialog.save", all_windows, save, {"options"});
}

}  // namespace vostel::desk
