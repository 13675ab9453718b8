#pragma once

#include <webkit2/webkit2.h>

#include <unordered_map>

#include "desk/context.h"
#include "desk/desk.h"
#include "desk/main_thread.h"
#include "desk/places.h"

namespace vostel::desk {

class PageWindow;

struct Unref {
  void operator()(void* object) const { g_object_unref(object); }
};
template <class T>
using GObjectRef = std::unique_ptr<T, Unref>;

/// Connects the program to its display, unless it is already. False when there is none. All that opens a
/// window begins with this.
bool open_display();

/// What panels leave free of the monitor at a point, or of the one next to it.
GdkRectangle work_area(int x, int y);

/// How another program is started: with nothing that's meant for our pages.
GObjectRef<GAppLaunchContext> launch_context();

/// The desk with real windows: GTK's, with a WebKit page in each.
///
/// Create, run and destroy it on the main thread. It must outlive all who use it, and the back end must live
/// until run() has returned.
class GtkDesk : public Desk {
 public:
  /// How often a page whose process ends by itself begins anew. After so many ends in a row it's the page
  /// itself that can't live; one that has lived for a while can.
  struct Revivals {
    int most = 10;
    std::chrono::milliseconds sound_after{60'000};
  };
  struct Options {
    ApplicationContext context;
    std::vector<std::string> scripts;   ///< each runs in every page before the page's own
    std::filesystem::path data_folder;  ///< for the browser's storage and the places of the windows
    bool automation = false;            ///< a WebDriver started this process and will steer its pages
    Revivals revivals = {};
  };

  /// Fails when there's no display.
  static Result<std::unique_ptr<GtkDesk>> create(Options options);
  ~GtkDesk() override;

  /// Starts the pages of the windows that are open, before run(): their processes take a while, and the
  /// caller can do something else in the meantime. No page can call anybody yet.
  void start_pages();

  /// The user has started the program once more, and the next window that gets the focus is for that.
  /// Desktops know the start by this id, and keep behind what nobody has asked for. May be called from any
  /// thread.
  void started_again(std::string startup_id);

  /// Runs the windows until quit() is called, closes them and gives its code. Once. A signal that asks the
  /// process to end is a quit(0); more of them change nothing for as long as this object lives.
  int run();

  Task<std::optional<size_t>> ask(Question question) override;
  Task<std::vector<std::filesystem::path>> ask(FileQuestion question) override;
  Task<std::string> clipboard_text() override;
  void set_clipboard_text(SecureString text) override;
  void set_clipboard_secret(SecureString text) override;
  void take_back_secret() override;
  Task<std::optional<Pointer>> pointer() override;
  Task<Result<void>> open_url(std::string url) override;
  void quit(int code) override;

 private:
  friend class PageWindow;

  explicit GtkDesk(Options options);
  void serve_pages();
  void load_icon();
  void allow_automation();
  void clear_secret();

  void carry_out(WindowSpec spec) override;
  void carry_out(const std::string& label, WindowRequest request) override;
  void carry_out(const std::vector<std::string>& labels, Event event) override;

  /// The window with this label, or none.
  GtkWindow* window(const std::optional<std::string>& label) const;

  Options options_;
  std::shared_ptr<MainThread> main_thread_ = std::make_shared<MainThread>();
  Places places_;
  GObjectRef<WebKitWebContext> web_;
  GObjectRef<WebKitSettings> settings_;
  std::vector<std::shared_ptr<PageWindow>> open_;
  GMainLoop* loop_ = g_main_loop_new(nullptr, false);
  std::vector<unsigned> signals_;
  std::string startup_id_;
  int exit_code_ = 0;
  bool secret_on_clipboard_ = false;
};

}  // namespace vostel::desk
