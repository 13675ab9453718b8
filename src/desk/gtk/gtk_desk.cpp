#include "desk/gtk/gtk_desk.h"

#include <gdk/gdkx.h>
#include <glib-unix.h>
#include <libsoup/soup.h>

#include <csignal>
#include <fstream>

#include "base/file.h"
#include "base/log.h"
#include "desk/gtk/engine_environment.h"
#include "desk/gtk/graphics.h"
#include "desk/gtk/page_script.h"
#include "desk/gtk/page_window.h"
#include "desk/gtk/wayland_scale.h"
#include "desk/origin.h"
#include "platform/drives.h"
#include "platform/session_bus.h"
#include "rt/threads.h"

namespace vostel::desk {
namespace {

constexpr Log log{"vostel_lib::desk"};

/// Turns off browser features that slow down or stop pages in hidden or covered windows, because such pages
/// contain running terminals.
void keep_hidden_pages_running(WebKitSettings* settings) {
  auto* features = webkit_settings_get_all_features();
  for (size_t i = 0; i < webkit_feature_list_get_length(features); i++) {
    auto* feature = webkit_feature_list_get(features, i);
    std::string_view name = webkit_feature_get_identifier(feature);
    if (name == "HiddenPageDOMTimerThrottling" || name == "PageVisibilityBasedProcessSuppression")
      webkit_settings_set_feature_enabled(settings, feature, false);
  }
  webkit_feature_list_unref(features);
}

/// Whether the engine's sandbox works here. The engine doesn't test that itself: if its helper lacks a
/// permission, or /sys in some containers, the whole program would end.
bool sandbox_works() {
  const char* attempt[] = {"bwrap",
                           "--ro-bind",
                           "/",
                           "/",
                           "--proc",
                           "/proc",
                           "--dev",
                           "/dev",
                           "--unshare-pid",
                           "--unshare-ipc",
                           "--unshare-uts",
                           "--unshare-net",
                           "true",
                           nullptr};
  // GLib starts a process without copying this one's memory only if it may inherit descriptors.
  auto flags = GSpawnFlags(G_SPAWN_SEARCH_PATH | G_SPAWN_LEAVE_DESCRIPTORS_OPEN | G_SPAWN_STDOUT_TO_DEV_NULL |
                           G_SPAWN_STDERR_TO_DEV_NULL);
  int status = 0;
  return ::access("/sys/block", F_OK) == 0 &&
         g_spawn_sync(nullptr, const_cast<char**>(attempt), nullptr, flags, nullptr, nullptr, nullptr,
                      nullptr, &status, nullptr) &&
         g_spawn_check_wait_status(status, nullptr);
}

/// Deletes the sandbox's notes about processes that have ended. The engine leaves them on a disk in memory.
void delete_old_notes() {
  auto ours = fmt::format("webkit-{}-", getpid());
  for (auto& notes : paths_in(fs::path(g_get_user_runtime_dir()) / ".flatpak")) {
    if (!notes.filename().string().starts_with(ours)) continue;
    pid_t process = 0;
    std::ifstream(notes / "bwrapinfo.json").ignore(100, ':') >> process;  // { "child-pid": 1234, ...
    std::error_code ignored;
    if (process > 0 && kill(process, 0) != 0 && errno == ESRCH) fs::remove_all(notes, ignored);
  }
}

/// Whether the sandbox can write its notes about one more process.
bool has_room_for_sandbox() {
  delete_old_notes();
  constexpr uintmax_t needed = 64 * 1024;
  std::error_code unknown;  // then all sizes are as large as can be
  auto disk = fs::space(g_get_user_runtime_dir(), unknown);
  return disk.available >= needed || disk.capacity == 0;  // some disks in memory have no size
}

/// Makes pages check their memory rarely, because each check takes 30 ms. It would only help with a page that
/// grows without limit.
WebKitMemoryPressureSettings* seldom_looking() {
  auto* settings = webkit_memory_pressure_settings_new();
  webkit_memory_pressure_settings_set_poll_interval(settings, 3600);
  return settings;
}

GObjectRef<WebKitWebContext> new_web_context(const fs::path& folder) {
  GObjectRef<WebKitWebsiteDataManager> data(
      webkit_website_data_manager_new("base-data-directory", (folder / "pages").c_str(),
                                      "base-cache-directory", (folder / "pages" / "cache").c_str(), nullptr));
  auto* pressure = seldom_looking();
  GObjectRef<WebKitWebContext> web(
      WEBKIT_WEB_CONTEXT(g_object_new(WEBKIT_TYPE_WEB_CONTEXT, "website-data-manager", data.get(),
                                      "memory-pressure-settings", pressure, nullptr)));
  webkit_memory_pressure_settings_free(pressure);
  // Otherwise the process of a closed window would be kept for a while, with everything in its memory.
  webkit_web_context_set_cache_model(web.get(), WEBKIT_CACHE_MODEL_DOCUMENT_VIEWER);
  return web;
}

void finish(WebKitURISchemeRequest* request, std::optional<Assets::File> file, const std::string& policy) {
  GObjectRef<WebKitURISchemeRequest> owned(request);
  if (!file) {
    auto* error = g_error_new_literal(G_IO_ERROR, G_IO_ERROR_NOT_FOUND, "There is no such page.");
    webkit_uri_scheme_request_finish_error(request, error);
    g_error_free(error);
    return;
  }
  auto* content = new std::string(std::move(file->content));
  auto* bytes = g_bytes_new_with_free_func(
      content->data(), content->size(), [](void* text) { delete static_cast<std::string*>(text); }, content);
  GObjectRef<GInputStream> stream(g_memory_input_stream_new_from_bytes(bytes));
  g_bytes_unref(bytes);

  GObjectRef<WebKitURISchemeResponse> response(
      webkit_uri_scheme_response_new(stream.get(), static_cast<gint64>(content->size())));
  webkit_uri_scheme_response_set_status(response.get(), 200, nullptr);
  webkit_uri_scheme_response_set_content_type(response.get(), std::string(file->type).c_str());
  if (file->type == "text/html") {
    auto* headers = soup_message_headers_new(SOUP_MESSAGE_HEADERS_RESPONSE);
    soup_message_headers_append(headers, "Content-Security-Policy", policy.c_str());
    webkit_uri_scheme_response_set_http_headers(response.get(), headers);  // takes ownership
  }
  webkit_uri_scheme_request_finish_with_response(request, response.get());
}

/// Answers the requests of all pages. The engine may still send some after the desk has been destroyed.
struct PageServer {
  std::shared_ptr<MainThread> main_thread;
  Assets assets;
  std::string policy;

  void serve(WebKitURISchemeRequest* request) const {
    std::string path = webkit_uri_scheme_request_get_path(request);
    g_object_ref(request);
    boost::asio::post(rt::blocking_pool(), [server = *this, request, path] {
      server.main_thread->post([request, file = server.assets.serve(path), policy = server.policy]() mutable {
        finish(request, std::move(file), policy);
      });
    });
  }
};

/// Whether the desktop enlarges the pixels of X11 programs, so that their texts are coarse.
bool enlarges_x11() {
  int finest = getenv("DISPLAY") ? finest_wayland_scale() : 0;
  if (finest <= 1) return false;
  gdk_set_allowed_backends("x11");
  auto* display = gdk_display_open(nullptr);
  if (!display) return false;
  // X11 has one scale for all monitors.
  int scale = gdk_monitor_get_scale_factor(gdk_display_get_monitor(display, 0));
  gdk_display_close(display);
  return scale < finest;
}

/// Reads what GTK would read from the home folder when it's first needed. If that folder were on a network
/// drive whose server is gone by then, all windows would freeze.
void read_ahead() {
  auto* display = gdk_display_get_default();
  if (!GDK_IS_X11_DISPLAY(display)) return;
  for (auto* cursor :
       {"default", "text", "pointer", "crosshair", "progress", "col-resize", "row-resize", "nw-resize",
        "n-resize", "ne-resize", "w-resize", "e-resize", "sw-resize", "s-resize", "se-resize"})
    GObjectRef<GdkCursor>(gdk_cursor_new_from_name(display, cursor));
  // ~/.Xdefaults may say how texts are drawn in questions.
  auto* surface = gdk_window_create_similar_surface(gdk_get_default_root_window(), CAIRO_CONTENT_COLOR, 1, 1);
  auto* options = cairo_font_options_create();
  cairo_surface_get_font_options(surface, options);
  cairo_font_options_destroy(options);
  cairo_surface_destroy(surface);
}

}  // namespace

bool open_display() {
  if (gdk_display_get_default()) return true;
  platform::outlive_session_bus();  // which GTK is about to use
  // Under Wayland, a window can't get its own position, or the pointer's outside of it. Most Wayland desktops
  // also run X11 programs, which can get both.
  gdk_set_allowed_backends(enlarges_x11() ? "wayland,x11" : "x11,wayland");
  return gtk_init_check(nullptr, nullptr);
}

GdkRectangle work_area(int x, int y) {
  GdkRectangle area{0, 0, G_MAXINT16, G_MAXINT16};  // used if there is no monitor
  if (auto* monitor = gdk_display_get_monitor_at_point(gdk_display_get_default(), x, y))
    gdk_monitor_get_workarea(monitor, &area);
  return area;
}

Result<std::unique_ptr<GtkDesk>> GtkDesk::create(Options options) {
  auto sandbox = std::async(std::launch::async, sandbox_works);  // in parallel with all that follows
  if (!open_display()) return fail("No display is available to open a window on.");
  return std::unique_ptr<GtkDesk>(new GtkDesk(std::move(options), std::move(sandbox)));
}

GtkDesk::GtkDesk(Options options, std::future<bool> sandbox_works)
    : options_(std::move(options)),
      places_(options_.data_folder / places_file),
      web_(new_web_context(options_.data_folder)),
      settings_(webkit_settings_new()) {
  keep_hidden_pages_running(settings_.get());
  if (draws_opengl_by_software() && !may_compose_text_by_xim())
    webkit_settings_set_hardware_acceleration_policy(settings_.get(),
                                                     WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
  serve_pages();
  load_icon();  // before any window: GTK gives open ones no default icon if they had none
  // A blinking caret would wake each page and this program twice per second, even in hidden windows.
  g_object_set(gtk_settings_get_default(), "gtk-cursor-blink-time", G_MAXINT, nullptr);
  if (options_.automation) allow_automation();
  if (sandbox_works.get() && has_room_for_sandbox()) {
    webkit_web_context_set_sandbox_enabled(web_.get(), true);
    webkit_web_context_add_path_to_sandbox(web_.get(), engine_folder(options_.data_folder).c_str(), true);
    // The engine itself adds Wayland's socket only if that's in the usual folder, and named without it.
    auto* socket = getenv("WAYLAND_DISPLAY");
    if (socket && fs::path(socket).is_absolute() && !GDK_IS_X11_DISPLAY(gdk_display_get_default()))
      webkit_web_context_add_path_to_sandbox(web_.get(), socket, true);
  } else {
    log.warn("[Windows] The pages run without a sandbox: bwrap can't make one here");
  }
}

GtkDesk::~GtkDesk() {
  for (auto source : signals_) g_source_remove(source);
  g_main_loop_unref(loop_);
}

void GtkDesk::start_pages() { main_thread_->run(); }

void GtkDesk::started_again(std::string startup_id) {
  main_thread_->post([this, id = std::move(startup_id)]() mutable { startup_id_ = std::move(id); });
}

void GtkDesk::when_display_is_lost(std::function<void()> end) {
  display_lost_ = std::move(end);
  auto* display = gdk_display_get_default();
  if (!GDK_IS_X11_DISPLAY(display)) return;
  XSetIOErrorHandler([](Display*) { return 0; });  // GTK's would end the process immediately
  auto lost = [](Display*, void* data) {
    auto* desk = static_cast<GtkDesk*>(data);
    log.error("[Windows] The display is gone");
    desk->main_thread_->close();
    desk->display_lost_();
  };
  XSetIOErrorExitHandler(GDK_DISPLAY_XDISPLAY(display), lost, this);
}

int GtkDesk::run() {
  read_ahead();
  // The desktop session and the terminal that started us end the program with these signals.
  auto asked_to_end = [](void* desk) -> gboolean {
    static_cast<GtkDesk*>(desk)->quit(0);
    return G_SOURCE_CONTINUE;
  };
  for (int signal : {SIGTERM, SIGINT, SIGHUP}) {
    struct sigaction now;
    // Started with nohup: keep running after the terminal has closed.
    if (sigaction(signal, nullptr, &now) == 0 && now.sa_handler == SIG_IGN) continue;
    signals_.push_back(g_unix_signal_add(signal, asked_to_end, this));
  }
  session_ =
      SessionClient::connect(main_thread_, {
                                               .may_end = std::bind_front(&GtkDesk::session_ends, this),
                                               .end = [this] { quit(0); },
                                           });
  g_main_loop_run(loop_);
  // Done here instead of in the destructor, because open questions still own tasks of the back end.
  main_thread_->close();
  session_.reset();
  open_.clear();
  gdk_display_flush(gdk_display_get_default());  // otherwise, they would stay until the process has ended
  if (platform::home_responds()) places_.save();
  leave_clipboard();
  return exit_code_;
}

void GtkDesk::quit(int code) {
  main_thread_->post([this, code] {
    exit_code_ = code;
    g_main_loop_quit(loop_);
  });
}

std::string GtkDesk::lacks_for_page() const {
  if (!platform::home_responds()) return "a response from the home folder";
  if (!webkit_web_context_get_sandbox_enabled(web_.get()) || has_room_for_sandbox()) return {};
  return std::string("free space in ") + g_get_user_runtime_dir();
}

void GtkDesk::serve_pages() {
  auto* security = webkit_web_context_get_security_manager(web_.get());
  std::string scheme(page_scheme);
  webkit_security_manager_register_uri_scheme_as_secure(security, scheme.c_str());
  webkit_security_manager_register_uri_scheme_as_cors_enabled(security, scheme.c_str());

  auto* server =
      new PageServer{main_thread_, options_.context.assets, options_.context.content_security_policy};
  auto serve = [](WebKitURISchemeRequest* request, void* server) {
    static_cast<PageServer*>(server)->serve(request);
  };
  auto free = [](void* server) { delete static_cast<PageServer*>(server); };
  webkit_web_context_register_uri_scheme(web_.get(), scheme.c_str(), serve, server, free);
}

void GtkDesk::load_icon() {
  GObjectRef<GdkPixbufLoader> loader(gdk_pixbuf_loader_new());
  auto content = options_.context.assets.lookup_asset("/icon.png").value_or("");
  GError* error = nullptr;
  auto* bytes = reinterpret_cast<const uint8_t*>(content.data());
  if (gdk_pixbuf_loader_write(loader.get(), bytes, content.size(), &error) &&
      gdk_pixbuf_loader_close(loader.get(), &error))
    return gtk_window_set_default_icon(gdk_pixbuf_loader_get_pixbuf(loader.get()));
  log.warn("[Windows] No window icon: {}", error->message);
  g_error_free(error);
}

void GtkDesk::apply_style() {
  constexpr auto property = "gtk-application-prefer-dark-theme";
  auto* settings = gtk_settings_get_default();
  if (dark_ || desktops_style_.is_dark())
    g_object_set(settings, property, gboolean(dark_.value_or(true)), nullptr);
  else
    gtk_settings_reset_property(settings, property);
}

void GtkDesk::allow_automation() {
  webkit_web_context_set_automation_allowed(web_.get(), true);
  auto started = [](WebKitWebContext*, WebKitAutomationSession* session, GtkDesk* desk) {
    auto* about = webkit_application_info_new();
    webkit_application_info_set_name(about, desk->options_.context.product_name.c_str());
    webkit_automation_session_set_application_info(session, about);
    webkit_application_info_unref(about);
    auto first_view = [](WebKitAutomationSession*, GtkDesk* desk) -> WebKitWebView* {
      return desk->open_.empty() ? nullptr : desk->open_.front()->view();
    };
    g_signal_connect(session, "create-web-view", G_CALLBACK(+first_view), desk);
  };
  g_signal_connect(web_.get(), "automation-started", G_CALLBACK(+started), this);
}

void GtkDesk::carry_out(WindowSpec spec) {
  main_thread_->post([this, spec = std::move(spec)]() mutable {
    open_.push_back(std::make_shared<PageWindow>(*this, std::move(spec)));
  });
}

void GtkDesk::carry_out(const std::string& label, WindowRequest request) {
  main_thread_->post([this, label, request] {
    auto found = std::ranges::find(open_, label, &PageWindow::label);
    if (found == open_.end()) return;
    if (std::holds_alternative<window::Destroy>(request))
      open_.erase(found);
    else
      std::visit(**found, request);
  });
}

void GtkDesk::carry_out(const std::vector<std::string>& labels, Event event) {
  struct Kept {
    std::string script;
    std::shared_ptr<void> undelivered;
  };
  auto kept = std::make_shared<const Kept>(event_script(event), std::move(event.undelivered));
  Outbox::Message message{{kept, &kept->script}};
  if (event.may_be_dropped)
    message.without = std::make_shared<const std::string>(event_script({{}, event.name, Bytes()}));
  main_thread_->post([this, labels, message] {
    for (auto& window : open_)
      if (std::ranges::find(labels, window->label()) != labels.end()) window->send(message);
  });
}

Task<Result<void>> GtkDesk::reveal(fs::path path) {
  static constexpr auto* service = "org.freedesktop.FileManager1";
  bool shown = co_await rt::run_blocking([url = file_url(path)] {
    GObjectRef<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    if (!bus) return false;
    const char* urls[] = {url.c_str(), nullptr};
    constexpr int longest_wait = 5000;  // milliseconds
    auto* answer = g_dbus_connection_call_sync(bus.get(), service, "/org/freedesktop/FileManager1", service,
                                               "ShowItems", g_variant_new("(^ass)", urls, ""), nullptr,
                                               G_DBUS_CALL_FLAGS_NONE, longest_wait, nullptr, nullptr);
    if (answer) g_variant_unref(answer);
    return answer != nullptr;
  });
  if (shown) co_return Result<void>{};
  // Not every file manager has this service, but all can open a folder.
  co_return co_await open_url(file_url(path.parent_path()));
}

GtkWindow* GtkDesk::window(const std::optional<std::string>& label) const {
  auto found = std::ranges::find(open_, label, &PageWindow::label);
  return found == open_.end() ? nullptr : (*found)->window();
}

}  // namespace vostel::desk
