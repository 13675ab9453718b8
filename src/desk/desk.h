#pragma once

#include <atomic>
#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <variant>
#include <vector>

#include "base/secret.h"
#include "bridge/commands.h"
#include "bridge/events.h"
#include "rt/task.h"

namespace vostel::desk {

using bridge::Answer, bridge::Caller, bridge::Event;

/// All lengths are logical pixels; points on the screen are relative to its top left corner.
struct Point {
  double x = 0, y = 0;
  bool operator==(const Point&) const = default;
};
BOOST_DESCRIBE_STRUCT(Point, (), (x, y))
struct Size {
  double width = 0, height = 0;
  bool operator==(const Size&) const = default;
};
BOOST_DESCRIBE_STRUCT(Size, (), (width, height))

struct Monitor {
  std::string name;
  Point position;
  Size size;
  double scaleFactor = 1;  ///< the device pixels per logical pixel
  bool primary = false;
};
BOOST_DESCRIBE_STRUCT(Monitor, (), (name, position, size, scaleFactor, primary))

struct Colour {
  static constexpr std::string_view typescript = "string";
  uint8_t red = 0, green = 0, blue = 0, alpha = 255;

  /// "#" with 3, 6 or 8 hexadecimal digits, a list of 3 or 4 numbers, or an object with the names above.
  static Result<Colour> from_json(const json::value& value);
};

/// The pointer, at any position on the desktop.
struct Pointer {
  Point at;
  bool pressed = false;  ///< the main button is down
  bool escape = false;   ///< the Escape key is down, even if another program has the focus
};

/// The background of windows whose page hasn't reported its theme yet.
inline constexpr Colour dark{13, 12, 11};

/// How a new window is made.
struct WindowSpec {
  std::string label;       ///< its name, unique among the open windows
  std::string page = "/";  ///< the page's path and query, such as "/detached?window=1"
  std::string title = "vostel";
  Size size{1000, 700};
  Size smallest{800, 500};
  std::optional<Point> position;  ///< if empty, the system chooses one
  bool resizable = true;
  bool visible = true;
  bool frame = false;  ///< the system's own title bar and border
  bool on_top = false;
  bool in_taskbar = true;
  std::optional<Colour> background;  ///< shown until the page paints
  bool keeps_place = false;          ///< opens with the position and size it had when the program last ended
};

/// What is known about an open window.
struct Window {
  std::string label;
  Point position;  ///< the outer corner's
  Size size;
  Size normal_size;  ///< the size that it has when it's neither maximized nor full screen
  bool visible = true;
  bool focused = false;
  bool minimised = false;
  bool maximised = false;
  bool fullscreen = false;
  bool on_top = false;
  std::string title;
};

/// The requests to a window.
namespace window {
struct Show {};
struct Hide {};
/// Hides the window while it's dragged. Under Wayland, X11 programs learn where the pointer is only as long
/// as the window exists in which its button was pressed: there, the window becomes transparent.
struct StepAside {};
struct Focus {};
struct Attention {};  ///< asks for the user's attention until the window gets the focus
struct Minimise {};
struct Unminimise {};
struct ToggleMaximise {};
struct Close {};    ///< like a click on the close button: calls the close hook
struct Destroy {};  ///< closes immediately: the label is free when tell() returns
struct Drag {};     ///< the window follows the pointer, whose button is down, until the button is released
struct Restart {    ///< ends the page's process, with everything in its memory, and shows another page
  std::string page;
};
struct Move {
  Point to;
  bool into_view = false;  ///< not as far if part of the window would be off the screen
};
struct Resize {
  Size to;
};
struct StayOnTop {
  bool on;
};
struct InTaskbar {
  bool on;
};
struct SavePlace {};  ///< saves the places of all windows now, not only when the program ends
struct Dark {  ///< a dark theme for what the toolkit draws: open lists and file dialogs, in all windows
  std::optional<bool> on;  ///< empty: like the rest of the desktop
};
struct Announce {  ///< a screen reader speaks the text
  std::string text;
};
}  // namespace window

using WindowRequest =
    std::variant<window::Show, window::Hide, window::StepAside, window::Focus, window::Attention,
                 window::Minimise, window::Unminimise, window::ToggleMaximise, window::Close, window::Destroy,
                 window::Drag, window::Restart, window::Move, window::Resize, window::StayOnTop,
                 window::InTaskbar, window::SavePlace, window::Dark, window::Announce>;

/// A question with buttons. Its window is blocked while it's open.
struct Question {
  std::string title;
  std::string text;
  std::vector<std::string> buttons;  ///< the last has the focus, and must change nothing
  bool warning = false;
  std::optional<std::string> window;  ///< the label of the window that it blocks
};

/// A question for files or folders.
struct FileQuestion {
  enum class Kind { open_file, open_files, open_folder, save_file };
  struct Filter {
    std::string name;
    std::vector<std::string> extensions;  ///< without the dot; "*" matches every file
  };
  Kind kind = Kind::open_file;
  std::string title;
  std::filesystem::path start;  ///< the first folder to show, or the suggested file
  std::vector<Filter> filters;
  std::optional<std::string> window;
};

/// Returns the address of a file or folder, for Desk::open_url().
std::string file_url(const std::filesystem::path& path);

/// The windows that show our pages, and other services of the desktop.
///
/// Windows are addressed by their labels. Everything here may be called from any thread and never waits for
/// the window system: requests are queued and carried out later, in the order of the calls, so a window can
/// be used as soon as open() has returned. Only deliver() and listen() must be called on the back end's
/// thread.
class Desk {
 public:
  /// Called for events of windows: on the back end's thread and in order, unless a comment says otherwise.
  struct Hooks {
    /// Returns whether a window's page may call a command. Runs on the window system's thread. Without this
    /// hook, pages may call all commands.
    std::function<bool(std::string_view window, std::string_view command)> may_call;
    /// A page calls a command that it may call. Runs on the window system's thread and must not block.
    /// `answer` may be called on any thread.
    std::function<void(Caller caller, std::string command, SecureString arguments,
                       std::function<void(Answer)> answer)>
        call;
    /// The user or the page wants to close the window. It stays open until the hook's owner destroys it.
    /// Without this hook it's destroyed immediately.
    std::function<void(const std::string& label)> close_requested;
    /// The user wants to end the desktop's session, and the program with it. If something would be lost, the
    /// session may end only after the user was asked, which isn't always possible. `answer` may be called on
    /// any thread. Without this hook, the session may end.
    std::function<void(bool may_ask, std::function<void(bool may_end)> answer)> session_ends;
    /// Not called when the program ends.
    std::function<void(const std::string& label)> destroyed;
    /// Files of other programs were dropped on the window: their paths, which the engine doesn't tell the
    /// page.
    std::function<void(const std::string& label, std::vector<std::string> paths)> dropped;
  };

  virtual ~Desk() = default;

  /// Connects the back end. Call it once, before any page is open.
  void attach(rt::Executor back_end, Hooks hooks);

  /// Opens a window. Fails if the label is in use.
  Result<void> open(WindowSpec spec);

  /// Sends a request to a window. Returns false if the window doesn't exist.
  bool tell(std::string_view label, WindowRequest request);

  /// All open windows, including hidden ones, in the order in which they were opened.
  std::vector<Window> windows() const;
  std::optional<Window> find(std::string_view label) const;

  /// Sends an event to the pages that listen to it. Each page gets its events in the order of the calls.
  void deliver(Event event);
  /// Turns the events of this name on or off for the window's page.
  void listen(const std::string& label, const std::string& event, bool on = true);

  /// Returns the index of the pressed button, or nothing if the question was closed or couldn't be shown.
  virtual Task<std::optional<size_t>> ask(Question question) = 0;
  /// Returns the chosen paths; none if the user cancelled. Fails if a folder that the dialog reads doesn't
  /// respond.
  virtual Task<Result<std::vector<std::filesystem::path>>> ask(FileQuestion question) = 0;

  virtual Task<std::string> clipboard_text() = 0;
  virtual void set_clipboard_text(SecureString text) = 0;
  /// Puts a secret on the clipboard, marked so that clipboard managers don't store it.
  virtual void set_clipboard_secret(SecureString text) = 0;
  /// Removes the secret from the clipboard, if it's still there.
  virtual void take_back_secret() = 0;

  /// Returns nothing if the desktop reports the pointer only to the window under it.
  virtual Task<std::optional<Pointer>> pointer() = 0;
  /// Returns the label of the window that the user sees at a point of the screen, as if `except` weren't
  /// there. Returns nothing if another program's window covers the point, if none does, or if the desktop
  /// doesn't report that.
  virtual Task<std::optional<std::string>> window_at(Point point, std::string except) = 0;

  /// Whether to keep Escape from all pages, for a drag that it cancels.
  void keep_escape(bool keep) { keeps_escape_ = keep; }

  /// Opens an address with the user's default program. The caller must check that a page may open it.
  virtual Task<Result<void>> open_url(std::string url) = 0;
  /// Shows a file or folder in the user's file manager, selected among its neighbours.
  virtual Task<Result<void>> reveal(std::filesystem::path path) = 0;

  virtual Task<std::vector<Monitor>> monitors() = 0;

  /// Ends the program's window loop; the process then ends with this code.
  virtual void quit(int code) = 0;

 protected:
  virtual void carry_out(WindowSpec spec) = 0;
  virtual void carry_out(const std::string& label, WindowRequest request) = 0;
  /// Sends an event to several windows, so that it's prepared only once.
  virtual void carry_out(const std::vector<std::string>& labels, Event event) = 0;

  // Called by the window system, on its thread.
  bool may_call(std::string_view window, std::string_view command) const;
  void call(Caller caller, std::string command, SecureString arguments, std::function<void(Answer)> answer);
  void changed(const std::string& label, const std::function<void(Window&)>& change);
  void new_page(const std::string& label);  ///< the window has a new page, which has no listeners yet
  void dropped(const std::string& label, std::vector<std::string> paths);
  void close_requested(const std::string& label);
  void session_ends(bool may_ask, std::function<void(bool may_end)> answer);

  std::atomic<bool> keeps_escape_ = false;

 private:
  void on_back_end(std::move_only_function<void()> work);

  rt::Executor back_end_;
  Hooks hooks_;
  mutable std::mutex mutex_;
  std::vector<Window> windows_;
  std::map<std::string, std::set<std::string>> listeners_;  // by window; used only on the back end's thread
  std::vector<Event> standing_;                             // the same
};

}  // namespace vostel::desk
