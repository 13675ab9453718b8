#pragma once

#include <webkit2/webkit2.h>

#include <future>
#include <unordered_map>

#include "desk/context.h"
#include "desk/desk.h"
#include "desk/gtk/main_thread.h"
#include "desk/gtk/session_client.h"
#include "desk/places.h"
#include "platform/desktop_style.h"
#include "platform/gobject.h"

namespace vostel::desk {

class PageWindow;

using platform::GObjectRef;

/// Connects the program to its display, unless it's already connected. Returns false if there is none. Must
/// be called before opening any window.
bool open_display();

/// The area not covered by panels on the monitor at this point, or on the nearest one.
GdkRectangle work_area(int x, int y);

/// The context for starting other programs, without the environment variables for our pages.
GObjectRef<GAppLaunchContext> launch_context();

/// The desk with real windows: GTK's, with a WebKit page in each.
///
/// Create, run and destroy it on the main thread. It must outlive everything that uses it, and the back end
/// must exist until run() has returned.
class GtkDesk : public Desk {
 public:
  struct Options {
    ApplicationContext context;
    std::vector<std::string> scripts;   ///< run in every page before the page's own scripts
    std::filesystem::path data_folder;  ///< for the browser's storage and the positions of windows
    bool automation = false;            ///< a WebDriver has started this process and will control its pages
  };

  /// Fails if there is no display.
  static Result<std::unique_ptr<GtkDesk>> create(Options options);
  ~GtkDesk() override;

  /// Starts loading the pages of the open windows before run(), because their processes take a while to
  /// start. Pages can't call commands yet.
  void start_pages();

  /// Called when the user has started the program again. Passes the desktop's id of that start to the next
  /// window that gets the focus; without it, desktops may leave the window in the background. May be called
  /// from any thread.
  void started_again(std::string startup_id);

  /// Sets what is done when the display is gone, because its server or the connection to it has ended. `end`
  /// must end the process: GTK can't go on without a display.
  void when_display_is_lost(std::function<void()> end);

  /// Runs the windows until quit() is called, closes them, and returns the exit code. Call it only once. A
  /// signal that asks the process to end acts like quit(0); further signals are ignored while this object
  /// exists.
  int run();

  Task<std::optional<size_t>> ask(Question question) override;
  Task<Result<std::vector<std::filesystem::path>>> ask(FileQuestion question) override;
  Task<std::string> clipboard_text() override;
  void set_clipboard_text(SecureString text) override;
  void set_clipboard_secret(SecureString text) override;
  void take_back_secret() override;
  Task<std::optional<Pointer>> pointer() override;
  Task<std::optional<std::string>> window_at(Point point, std::string except) override;
  Task<Result<void>> open_url(std::string url) override;
  Task<Result<void>> reveal(std::filesystem::path path) override;
  Task<std::vector<Monitor>> monitors() override;
  void quit(int code) override;

 private:
  friend class PageWindow;

  GtkDesk(Options options, std::future<bool> sandbox_works);
  void serve_pages();
  void load_icon();
  /// Gives the windows the style that the pages have chosen, or else the desktop's.
  void apply_style();
  void allow_automation();
  void clear_secret();
  /// Gives what was copied to the desktop's clipboard manager, since it would end with this process.
  void leave_clipboard();
  /// What a page's process must wait for, or nothing. Otherwise the engine would block or even end the whole
  /// program.
  std::string lacks_for_page() const;

  void carry_out(WindowSpec spec) override;
  void carry_out(const std::string& label, WindowRequest request) override;
  void carry_out(const std::vector<std::string>& labels, Event event) override;

  /// The window with this label, or null.
  GtkWindow* window(const std::optional<std::string>& label) const;

  Options options_;
  std::shared_ptr<MainThread> main_thread_ = std::make_shared<MainThread>();
  Places places_;
  GObjectRef<WebKitWebContext> web_;
  GObjectRef<WebKitSettings> settings_;
  std::vector<std::shared_ptr<PageWindow>> open_;
  GMainLoop* loop_ = g_main_loop_new(nullptr, false);
  std::vector<unsigned> signals_;
  std::function<void()> display_lost_;
  std::shared_ptr<SessionClient> session_;
  std::string startup_id_;
  std::optional<bool> dark_;  ///< as the pages have chosen it; nothing: as the desktop
  platform::DesktopStyle desktops_style_{[this] { apply_style(); }};
  int exit_code_ = 0;
  bool secret_on_clipboard_ = false;
};

}  // namespace vostel::desk
