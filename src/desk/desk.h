#pragma once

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
#include "desk/commands.h"
#include "desk/events.h"
#include "rt/task.h"

namespace vostel::desk {

/// All lengths are logical pixels; a point on the screen is counted from its top left corner.
struct Point {
  double x = 0, y = 0;
  bool operator==(const Point&) const = default;
};
struct Size {
  double width = 0, height = 0;
  bool operator==(const Size&) const = default;
};
struct Colour {
  static constexpr std::string_view typescript = "string";
  uint8_t red = 0, green = 0, blue = 0, alpha = 255;

  /// "#" with 3, 6 or 8 hexadecimal digits, a list of 3 or 4 numbers, or an object with the names above.
  static Result<Colour> from_json(const json::value& value);
};

/// The pointer, wherever on the desktop it is.
struct Pointer {
  Point at;
  bool pressed = false;  ///< its main button
  bool escape = false;   ///< whether that key is held down, whoever has the keyboard
};

/// Of windows whose page hasn't said which theme it has.
inline constexpr Colour dark{13, 12, 11};

/// How a new window is made.
struct WindowSpec {
  std::string label;       ///< its name, unique among the open windows
  std::string page = "/";  ///< path and query of the page, as "/detached?window=1"
  std::string title = "vostel";
  Size size{1000, 700};
  Size smallest{800, 500};
  std::optional<Point> position;  ///< the system chooses one when there's none
  bool resizable = true;
  bool visible = true;
  bool frame = false;  ///< the system's own title bar and border
  bool on_top = false;
  bool in_taskbar = true;
  std::optional<Colour> background;  ///< until the page paints
  bool keeps_place = false;          ///< opens where it was, and as large, when the program last ended
};

/// What is known about an open window.
struct Window {
  std::string label;
  Point position;  ///< of its outer edge
  Size size;
  bool visible = true;
  bool focused = false;
  uint64_t raised = 0;  ///< the higher, the later it had the focus
  bool minimised = false;
  bool maximised = false;
  bool fullscreen = false;
};

/// What a window can be told.
namespace window {
struct Show {};
struct Hide {};
struct Focus {};
struct Attention {};  ///< asks the user to look at it, until they do
struct Minimise {};
struct Unminimise {};
struct ToggleMaximise {};
struct Close {};    ///< as if the user had asked for it: the close hook decides
struct Destroy {};  ///< at once: the label is free when tell() returns
struct Drag {};     ///< the window follows the pointer, whose button is down, until the button is released
struct Restart {    ///< ends the page's process, and with it all that it knew, and shows another page
  std::string page;
};
struct Move {
  Point to;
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
struct Dark {  ///< whether what the toolkit draws in all windows is dark: lists that open, file dialogs
  std::optional<bool> on;  ///< nothing: as on the rest of the desktop
};
}  // namespace window

using WindowRequest =
    std::variant<window::Show, window::Hide, window::Focus, window::Attention, window::Minimise,
                 window::Unminimise, window::ToggleMaximise, window::Close, window::Destroy, window::Drag,
                 window::Restart, window::Move, window::Resize, window::StayOnTop, window::InTaskbar,
                 window::Dark>;

/// A question with buttons. Its window is blocked while it's open.
struct Question {
  std::string title;
  std::string text;
  std::vector<std::string> buttons;  ///< the last changes nothing: it has the keyboard, and Enter presses it
  bool warning = false;
  std::optional<std::string> window;  ///< the label of the window it belongs to
};

/// A question for files or folders.
struct FileQuestion {
  enum class Kind { open_file, open_files, open_folder, save_file };
  struct Filter {
    std::string name;
    std::vector<std::string> extensions;  ///< without the dot; "*" is every file
  };
  Kind kind = Kind::open_file;
  std::string title;
  std::filesystem::path start;  ///< a folder to begin in, or the proposed file
  std::vector<Filter> filters;
  std::optional<std::string> window;
};

/// The windows that show our pages, and what else the desktop does for us.
///
/// Windows are addressed by their labels. Everything here may be called from any thread and never waits for
/// the window system: a request is noted and carried out later, all in the order of the calls, so a window
/// can be used as soon as open() has returned. Only deliver() and listen() belong to the back end's thread.
class Desk {
 public:
  /// Who is told what windows do. All but `call` run on the back end's thread, in order.
  struct Hooks {
    /// Whether a window's page may call a command. Runs on the window system's thread; without this hook it
    /// may call all.
    std::function<bool(std::string_view window, std::string_view command)> may_call;
    /// A page calls a command that it may call. Runs on the window system's thread and must return at once;
    /// the answer may come from any thread.
    std::function<void(Caller caller, std::string command, SecureString arguments,
                       std::function<void(Answer)> answer)>
        call;
    /// The user or the page wants to close the window. It stays until somebody destroys it. Without this hook
    /// it's destroyed at once.
    std::function<void(const std::string& label)> close_requested;
    /// Not called any more when the program ends.
    std::function<void(const std::string& label)> destroyed;
    std::function<void(const std::string& label)> focused;
    /// Files of other programs were dropped on the window: their paths, which its page isn't told by itself.
    std::function<void(const std::string& label, std::vector<std::string> paths)> dropped;
  };

  virtual ~Desk() = default;

  /// Connects the back end. Once, before a page can call it.
  void attach(rt::Executor back_end, Hooks hooks);

  /// Fails when the label is taken.
  Result<void> open(WindowSpec spec);

  /// False when there's no such window.
  bool tell(std::string_view label, WindowRequest request);

  /// All open windows in the order in which they were opened, hidden ones too.
  std::vector<Window> windows() const;
  std::optional<Window> find(std::string_view label) const;

  /// Sends an event to the pages that listen to it. Each page gets its events in the order of the calls.
  void deliver(Event event);
  /// From now on, or no longer, the window's page gets the events of this name.
  void listen(const std::string& label, const std::string& event, bool on = true);

  /// Gives the number of the pressed button, or nothing when the question was closed or couldn't be shown.
  virtual Task<std::optional<size_t>> ask(Question question) = 0;
  /// Gives what was chosen; nothing when the user changed their mind.
  virtual Task<std::vector<std::filesystem::path>> ask(FileQuestion question) = 0;

  virtual Task<std::string> clipboard_text() = 0;
  virtual void set_clipboard_text(SecureString text) = 0;
  /// Programs that keep what was on the clipboard are asked to leave this out.
  virtual void set_clipboard_secret(SecureString text) = 0;
  /// Takes the secret off the clipboard, if it's still there.
  virtual void take_back_secret() = 0;

  /// Nothing where the desktop tells that only to the window under the pointer.
  virtual Task<std::optional<Pointer>> pointer() = 0;

  /// Opens an address with the program that the user has chosen for it. Whether a page may open it has been
  /// decided before.
  virtual Task<Result<void>> open_url(std::string url) = 0;

  /// Ends the program's window loop; the process then ends with this code.
  virtual void quit(int code) = 0;

 protected:
  virtual void carry_out(WindowSpec spec) = 0;
  virtual void carry_out(const std::string& label, WindowRequest request) = 0;
  /// To several windows at once, since what is sent has to be prepared only once.
  virtual void carry_out(const std::vector<std::string>& labels, Event event) = 0;

  // What the window system reports, from its thread.
  bool may_call(std::string_view window, std::string_view command) const;
  void call(Caller caller, std::string command, SecureString arguments, std::function<void(Answer)> answer);
  void changed(const std::string& label, const std::function<void(Window&)>& change);
  void new_page(const std::string& label);  ///< the window's page begins, and listens to nothing yet
  void focused(const std::string& label);
  void dropped(const std::string& label, std::vector<std::string> paths);
  void close_requested(const std::string& label);

 private:
  void on_back_end(std::move_only_function<void()> work);

  rt::Executor back_end_;
  Hooks hooks_;
  mutable std::mutex mutex_;
  std::vector<Window> windows_;
  uint64_t raises_ = 0;
  std::map<std::string, std::set<std::string>> listeners_;  // by window; the back end's thread only
  std::vector<Event> standing_;                             // the same
};

}  // namespace vostel::desk
