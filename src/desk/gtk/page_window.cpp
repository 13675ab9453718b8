#include "desk/gtk/page_window.h"

#include <gdk/gdkx.h>
#include <string.h>
#include <unistd.h>

#include "base/encoding.h"
#include "base/log.h"
#include "base/random.h"
#include "desk/gtk/engine_environment.h"
#include "desk/gtk/page_script.h"
#include "desk/origin.h"
#include "desk/window_commands.h"

namespace vostel::desk {
namespace {

constexpr Log log{"vostel_lib::desk"};

constexpr double border = 5;  // the width in pixels of the edge by which a frameless window is resized

GdkRGBA to_rgba(Colour colour) {
  return {colour.red / 255.0, colour.green / 255.0, colour.blue / 255.0, colour.alpha / 255.0};
}

/// Sets the color that is shown until the page has painted. The default is the theme's, which is light in
/// most themes.
void paint_background(GtkWidget* window, GdkRGBA colour) {
  GObjectRef<GtkCssProvider> style(gtk_css_provider_new());
  auto* text = gdk_rgba_to_string(&colour);
  auto rule = std::string("window { background: ") + text + "; }";
  g_free(text);
  gtk_css_provider_load_from_data(style.get(), rule.c_str(), -1, nullptr);
  gtk_style_context_add_provider(gtk_widget_get_style_context(window), GTK_STYLE_PROVIDER(style.get()),
                                 GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
}

/// The area for a new window without a position: on the monitor with the pointer.
GdkRectangle area_at_pointer() {
  auto* seat = gdk_display_get_default_seat(gdk_display_get_default());
  int x = 0, y = 0;
  if (auto* pointer = seat ? gdk_seat_get_pointer(seat) : nullptr)
    gdk_device_get_position(pointer, nullptr, &x, &y);
  return work_area(x, y);
}

/// Moves and shrinks a place so that the whole window is visible. Not every window manager does that.
WindowPlace within_monitor(WindowPlace place) {
  auto area = work_area(place.x + place.width / 2, place.y + place.height / 2);
  place.width = std::min(place.width, area.width);
  place.height = std::min(place.height, area.height);
  place.x = std::clamp(place.x, area.x, area.x + area.width - place.width);
  place.y = std::clamp(place.y, area.y, area.y + area.height - place.height);
  return place;
}

/// Logs when the page painted for the first time, in milliseconds since 1970, for measuring the start-up
/// time.
void log_first_paint(WebKitWebView* view) {
  auto painted = [](GObject* view, GAsyncResult* result, void*) {
    auto* time =
        webkit_web_view_call_async_javascript_function_finish(WEBKIT_WEB_VIEW(view), result, nullptr);
    if (!time) return;
    log.debug("[Windows] First paint at {:.0f}", jsc_value_to_double(time));
    g_object_unref(time);
  };
  static constexpr char script[] = R"js(
    return new Promise((resolve) =>
      new PerformanceObserver((list) => resolve(performance.timeOrigin + list.getEntries()[0].startTime))
        .observe({ type: "paint", buffered: true }));
  )js";
  webkit_web_view_call_async_javascript_function(view, script, -1, nullptr, nullptr, nullptr, nullptr,
                                                 painted, nullptr);
}

/// Sends a page its answer as the message of an error, even if the command succeeded. The message for an
/// actual error begins with "!" and its kind; no JSON begins with "!".
///
/// The answer must not be sent as a value. A value belongs to a script context, which the engine replaces
/// after 10 s without a call. A string of the old context would leave a freed one in the new context's
/// tables, and the program would crash when that context is destroyed.
void answer_page(WebKitScriptMessageReply* reply, Answer answer) {
  SecureString text(answer ? std::move(*answer)
                           : fmt::format("!{}\n{}", record::name_of(answer.error().kind),
                                         answer.error().text));  // it may hold a password
  webkit_script_message_reply_return_error_message(reply, text.view().data());
}

}  // namespace

PageWindow::PageWindow(GtkDesk& desk, WindowSpec spec)
    : desk_(desk), spec_(std::move(spec)), key_(to_hex(random_bytes(16))) {
  keep_descriptors();
  build_window();
  build_view();
  watch_window();
  watch_view();
  load(spec_.page);
  // Prepares the window while the page's processes start, so that it only has to be shown later.
  gtk_widget_realize(GTK_WIDGET(view_));
  if (spec_.visible) (*this)(window::Show{});
}

PageWindow::~PageWindow() {
  settle();
  if (next_attempt_) g_source_remove(next_attempt_);
  g_signal_handlers_disconnect_by_data(window_, this);
  g_signal_handlers_disconnect_by_data(view_, this);
  g_signal_handlers_disconnect_by_data(webkit_web_view_get_user_content_manager(view_), this);
  gtk_widget_destroy(GTK_WIDGET(window_));
}

void PageWindow::load(const std::string& page) { go_to(std::string(page_origin) + page); }

void PageWindow::go_to(std::string address, unsigned delay) {
  if (next_attempt_) g_source_remove(std::exchange(next_attempt_, 0));
  keep_descriptors();
  if (!delay) {
    auto lacks = desk_.lacks_for_page();
    if (lacks.empty()) return webkit_web_view_load_uri(view_, address.c_str());
    if (address != awaited_) log.error("[Windows] The page of '{}' waits for {}", label(), lacks);
  }
  awaited_ = std::move(address);
  auto again = [](void* window) -> gboolean {
    auto* self = static_cast<PageWindow*>(window);
    self->next_attempt_ = 0;
    self->go_to(self->awaited_);
    return G_SOURCE_REMOVE;
  };
  next_attempt_ = g_timeout_add_seconds(std::max(delay, 1U), again, this);
}

void PageWindow::build_window() {
  window_ = GTK_WINDOW(gtk_window_new(GTK_WINDOW_TOPLEVEL));
  gtk_window_set_title(window_, spec_.title.c_str());
  gtk_window_set_decorated(window_, spec_.frame);
  gtk_window_set_resizable(window_, spec_.resizable);
  auto area = spec_.position ? work_area(int(spec_.position->x), int(spec_.position->y)) : area_at_pointer();
  gtk_window_set_default_size(window_, std::min(int(spec_.size.width), area.width),
                              std::min(int(spec_.size.height), area.height));
  // Some desktops make a window as small as its place between others, whatever its limits. GTK would then ask
  // for more, and draw nothing until it gets it. So four fit beside each other, with borders and gaps.
  GdkGeometry limits{.min_width = std::min(int(spec_.smallest.width), area.width / 5),
                     .min_height = std::min(int(spec_.smallest.height), area.height / 5)};
  gtk_window_set_geometry_hints(window_, nullptr, &limits, GDK_HINT_MIN_SIZE);
  if (spec_.background) paint_background(GTK_WIDGET(window_), to_rgba(*spec_.background));
  if (spec_.position) (*this)(window::Move{*spec_.position});
  if (spec_.on_top) (*this)(window::StayOnTop{true});
  if (!spec_.in_taskbar) (*this)(window::InTaskbar{false});
  if (spec_.keeps_place)
    if (auto place = desk_.places_.find(spec_.label)) restore_place(*place);
}

void PageWindow::build_view() {
  auto* content = webkit_user_content_manager_new();
  webkit_user_content_manager_register_script_message_handler_with_reply(content, bridge_name, nullptr);
  auto add = [&](const std::string& source) {
    auto pages = std::string(page_origin) + "/*";
    const char* ours[] = {pages.c_str(), nullptr};
    auto* script = webkit_user_script_new(source.c_str(), WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
                                          WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, ours, nullptr);
    webkit_user_content_manager_add_script(content, script);
    webkit_user_script_unref(script);
  };
  add(bridge_script(key_));
  for (auto& script : desk_.options_.scripts) add(script);

  view_ = WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", desk_.web_.get(), "settings",
                                       desk_.settings_.get(), "user-content-manager", content,
                                       "is-controlled-by-automation", desk_.options_.automation, nullptr));
  g_object_unref(content);
  if (spec_.background) {
    auto colour = to_rgba(*spec_.background);
    webkit_web_view_set_background_color(view_, &colour);
  }
  gtk_container_add(GTK_CONTAINER(window_), GTK_WIDGET(view_));
  gtk_widget_show(GTK_WIDGET(view_));
  // Lays out the page of a hidden window for the size that the window will have.
  GtkAllocation area{};
  gtk_window_get_default_size(window_, &area.width, &area.height);
  gtk_widget_size_allocate(GTK_WIDGET(view_), &area);
}

void PageWindow::restore_place(const WindowPlace& saved) {
  auto place = within_monitor(saved);  // the monitors may have changed
  if (place.width > 0 && place.height > 0) {
    gtk_window_set_default_size(window_, place.width, place.height);
    gtk_window_move(window_, place.x, place.y);
    desk_.changed(label(),
                  [&](Window& window) { window.normal_size = {double(place.width), double(place.height)}; });
  }
  if (place.maximised) gtk_window_maximize(window_);
  if (place.fullscreen) gtk_window_fullscreen(window_);
}

void PageWindow::watch_window() {
  auto close = [](GtkWidget*, GdkEvent*, PageWindow* self) -> gboolean {
    (*self)(window::Close{});
    return true;  // keeps the window open until it's destroyed
  };
  auto configured = [](GtkWidget*, GdkEvent*, PageWindow* self) -> gboolean {
    self->place_changed();
    return false;
  };
  auto state = [](GtkWidget*, GdkEventWindowState* event, PageWindow* self) -> gboolean {
    self->state_changed(event->new_window_state);
    return false;
  };
  g_signal_connect(window_, "delete-event", G_CALLBACK(+close), this);
  g_signal_connect(window_, "configure-event", G_CALLBACK(+configured), this);
  g_signal_connect(window_, "window-state-event", G_CALLBACK(+state), this);
  // Not every window manager counts the focus as a state of the window.
  auto focus = [](GtkWindow*, GParamSpec*, PageWindow* self) { self->focus_changed(); };
  g_signal_connect(window_, "notify::is-active", G_CALLBACK(+focus), this);
}

void PageWindow::watch_view() {
  auto message = [](WebKitUserContentManager*, JSCValue* value, WebKitScriptMessageReply* reply,
                    PageWindow* self) -> gboolean {
    auto* text = jsc_value_to_string(value);  // null if it can't be converted to a text
    std::string_view view(text ? text : "");
    self->page_calls(view, reply);
    if (text) explicit_bzero(text, view.size());
    g_free(text);
    return true;
  };
  auto decide = [](WebKitWebView*, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type,
                   PageWindow* self) -> gboolean {
    if (self->decide(decision, type)) return false;
    webkit_policy_decision_ignore(decision);
    return true;
  };
  auto loading = [](WebKitWebView*, WebKitLoadEvent event, PageWindow* self) {
    if (event == WEBKIT_LOAD_COMMITTED) self->page_changed();
  };
  auto died = [](WebKitWebView*, WebKitWebProcessTerminationReason reason, PageWindow* self) {
    self->page_died(reason);
  };
  auto titled = [](WebKitWebView*, GParamSpec*, PageWindow* self) { self->title_changed(); };
  // Suppresses the engine's menu: it offers going back and reloading, which would discard the page's state.
  auto menu = [](WebKitWebView*, WebKitContextMenu*, GdkEvent*, WebKitHitTestResult*,
                 PageWindow*) -> gboolean { return true; };
  auto pressed = [](GtkWidget*, GdkEventButton* event, PageWindow* self) -> gboolean {
    return self->pressed(*event);
  };
  auto moved = [](GtkWidget*, GdkEventMotion* event, PageWindow* self) -> gboolean {
    return self->moved(*event);
  };
  auto key = [](GtkWidget*, GdkEventKey* event, PageWindow* self) -> gboolean {
    return event->keyval == GDK_KEY_Escape && self->desk_.keeps_escape_;
  };
  // The engine tells the page that files hover or are dropped, but not which ones.
  auto hovered = [](GtkWidget*, GdkDragContext*, int, int, GtkSelectionData* data, unsigned, unsigned,
                    PageWindow* self) { self->files_hover(data); };
  auto dropped = [](GtkWidget*, GdkDragContext* drag, int, int, unsigned, PageWindow* self) -> gboolean {
    self->files_dropped(drag);
    return false;
  };

  g_signal_connect(webkit_web_view_get_user_content_manager(view_),
                   "script-message-with-reply-received::vostel", G_CALLBACK(+message), this);
  g_signal_connect(view_, "decide-policy", G_CALLBACK(+decide), this);
  g_signal_connect(view_, "load-changed", G_CALLBACK(+loading), this);
  g_signal_connect(view_, "web-process-terminated", G_CALLBACK(+died), this);
  g_signal_connect(view_, "notify::title", G_CALLBACK(+titled), this);
  g_signal_connect(view_, "context-menu", G_CALLBACK(+menu), this);
  g_signal_connect(view_, "button-press-event", G_CALLBACK(+pressed), this);
  g_signal_connect(view_, "motion-notify-event", G_CALLBACK(+moved), this);
  g_signal_connect(view_, "key-press-event", G_CALLBACK(+key), this);
  g_signal_connect(view_, "drag-data-received", G_CALLBACK(+hovered), this);
  g_signal_connect(view_, "drag-drop", G_CALLBACK(+dropped), this);
}

void PageWindow::page_changed() {
  page_since_ = std::chrono::steady_clock::now();
  page_ = webkit_web_view_get_uri(view_);
  if (Log::enabled(Log::Level::debug)) log_first_paint(view_);
  desk_.new_page(label());
}

void PageWindow::page_died(WebKitWebProcessTerminationReason reason) {
  if (restarting_) return;
  log.error("[Windows] The page of '{}' has ended by itself (reason {})", label(), static_cast<int>(reason));
  doubt_engine_environment();
  // Reloads the page: without it, a frameless window couldn't even be closed.
  auto now = std::chrono::steady_clock::now();
  if (now - std::exchange(page_since_, now) >= std::chrono::minutes(1)) revivals_ = 0;
  auto page = page_.empty() ? std::string(page_origin) + spec_.page : page_;
  // Tells the new page that key presses may have been lost.
  constexpr std::string_view mark = "revived=1";
  if (!page.contains(mark)) page.append(page.contains('?') ? "&" : "?").append(mark);
  // Never gives up, because the terminals go on, but waits a second longer each time, up to half a minute.
  go_to(std::move(page), std::min(revivals_++, 30U));
}

void PageWindow::title_changed() {
  auto* title = webkit_web_view_get_title(view_);  // null or empty while a page loads
  if (!title || !*title) return;
  gtk_window_set_title(window_, title);
  desk_.changed(label(), [&](Window& window) { window.title = title; });
}

void PageWindow::files_hover(GtkSelectionData* data) {
  char** addresses = gtk_selection_data_get_uris(data);
  if (!addresses) return;
  dragged_.clear();
  for (char** address = addresses; *address; ++address)
    if (char* path = g_filename_from_uri(*address, nullptr, nullptr)) {
      dragged_.emplace_back(path);
      g_free(path);
    }
  g_strfreev(addresses);
}

void PageWindow::files_dropped(GdkDragContext* drag) {
  // A drag that started in a page has no files: forget those of an earlier drag that left the window.
  auto* files = GDK_ATOM_TO_POINTER(gdk_atom_intern_static_string("text/uri-list"));
  bool has_files = g_list_find(gdk_drag_context_list_targets(drag), files);
  if (auto paths = std::exchange(dragged_, {}); has_files && !paths.empty())
    desk_.dropped(label(), std::move(paths));
}

void PageWindow::place_changed() {
  WindowPlace place;
  gtk_window_get_position(window_, &place.x, &place.y);
  gtk_window_get_size(window_, &place.width, &place.height);
  desk_.changed(label(), [&](Window& window) {
    window.position = {double(place.x), double(place.y)};
    window.size = {double(place.width), double(place.height)};
  });
  // Some window managers report a window's new size before they report that it's maximized.
  auto settled = [](void* self) -> gboolean {
    static_cast<PageWindow*>(self)->note_place();
    return G_SOURCE_REMOVE;
  };
  if (unsettled_) g_source_remove(unsettled_);
  unsettled_ = g_timeout_add(300, settled, this);
}

void PageWindow::settle() {
  if (!unsettled_) return;
  g_source_remove(unsettled_);
  note_place();
}

void PageWindow::note_place() {
  unsettled_ = 0;
  auto* window = gtk_widget_get_window(GTK_WIDGET(window_));
  if (!window || gdk_window_get_state(window) & (GDK_WINDOW_STATE_MAXIMIZED | GDK_WINDOW_STATE_FULLSCREEN))
    return;
  auto place = desk_.places_.find(label()).value_or(WindowPlace{});
  gtk_window_get_position(window_, &place.x, &place.y);
  gtk_window_get_size(window_, &place.width, &place.height);
  if (std::exchange(restored_, false)) fit_on_screen(place);
  desk_.changed(label(),
                [&](Window& known) { known.normal_size = {double(place.width), double(place.height)}; });
  if (spec_.keeps_place) desk_.places_[label()] = place;
}

void PageWindow::fit_on_screen(WindowPlace& place) {
  if (gdk_display_get_n_monitors(gdk_display_get_default()) > 1) return;  // it may extend over several
  auto visible = within_monitor(place);
  if (visible.width == place.width && visible.height == place.height) return;
  place = visible;
  gtk_window_resize(window_, place.width, place.height);
  gtk_window_move(window_, place.x, place.y);
}

void PageWindow::state_changed(GdkWindowState state) {
  bool maximised = state & GDK_WINDOW_STATE_MAXIMIZED, fullscreen = state & GDK_WINDOW_STATE_FULLSCREEN;
  desk_.changed(label(), [&](Window& window) {
    restored_ |= window.maximised && !maximised;
    window.minimised = state & GDK_WINDOW_STATE_ICONIFIED;
    window.maximised = maximised;
    window.fullscreen = fullscreen;
  });
  if (spec_.keeps_place) {
    auto& place = desk_.places_[label()];
    place.maximised = maximised;
    place.fullscreen = fullscreen;
  }
  if (restored_) place_changed();
}

void PageWindow::focus_changed() {
  bool focused = gtk_window_is_active(window_);
  desk_.changed(label(), [&](Window& window) { window.focused = focused; });
  if (focused) gtk_window_set_urgency_hint(window_, FALSE);
}

bool PageWindow::decide(WebKitPolicyDecision* decision, WebKitPolicyDecisionType type) {
  if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE) return true;
  auto* action =
      webkit_navigation_policy_decision_get_navigation_action(WEBKIT_NAVIGATION_POLICY_DECISION(decision));
  std::string address = webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));

  auto keys = webkit_navigation_action_get_modifiers(action);
  bool clicked =
      webkit_navigation_action_get_navigation_type(action) == WEBKIT_NAVIGATION_TYPE_LINK_CLICKED &&
      webkit_navigation_action_get_mouse_button(action) == GDK_BUTTON_PRIMARY &&
      !(keys & (GDK_MOD1_MASK | GDK_META_MASK));
  bool new_window =
      type == WEBKIT_POLICY_DECISION_TYPE_NEW_WINDOW_ACTION || keys & (GDK_CONTROL_MASK | GDK_SHIFT_MASK);
  if (clicked && new_window && may_open(address)) {
    g_app_info_launch_default_for_uri_async(address.c_str(), launch_context().get(), nullptr, nullptr,
                                            nullptr);
    return false;
  }
  return type == WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION && check_navigation(label(), address);
}

void PageWindow::page_calls(std::string_view text, WebKitScriptMessageReply* reply) {
  bool knows_key = text.starts_with(key_);
  if (knows_key) text.remove_prefix(key_.size());
  auto name_end = std::min(text.find('\n'), text.size());
  std::string command(text.substr(0, name_end));

  if (!knows_key || !is_own_page(page_) || !desk_.may_call(label(), command))
    return answer_page(reply, fail("Command " + command + " not allowed by ACL"));
  webkit_script_message_reply_ref(reply);
  auto answer = [&desk = desk_, reply](Answer answer) {
    desk.main_thread_->post([reply, answer = std::move(answer)]() mutable {
      answer_page(reply, std::move(answer));
      webkit_script_message_reply_unref(reply);
    });
  };
  auto arguments = SecureString::copy_of(text.substr(std::min(name_end + 1, text.size())));
  desk_.call({label()}, std::move(command), std::move(arguments), std::move(answer));
}

void PageWindow::send(Outbox::Message message) {
  if (next_attempt_) return;  // a script would start the page's process
  outbox_.push(std::move(message));
  send_next();
}

void PageWindow::send_next() {
  while (auto piece = outbox_.next()) {
    // A script fails if its page no longer exists; that needs no handling.
    auto done = [](GObject* view, GAsyncResult* result, void* data) {
      std::unique_ptr<std::weak_ptr<PageWindow>> window(static_cast<std::weak_ptr<PageWindow>*>(data));
      if (auto* value = webkit_web_view_evaluate_javascript_finish(WEBKIT_WEB_VIEW(view), result, nullptr))
        g_object_unref(value);
      if (auto self = window->lock()) {
        self->outbox_.taken();
        self->send_next();
      }
    };
    webkit_web_view_evaluate_javascript(view_, piece->data(), static_cast<gssize>(piece->size()), nullptr,
                                        nullptr, nullptr, done, new std::weak_ptr(weak_from_this()));
  }
}

void PageWindow::operator()(window::Show) {
  gtk_widget_show(GTK_WIDGET(window_));
  if (!std::exchange(aside_, false)) return;
  auto* surface = gtk_widget_get_window(GTK_WIDGET(window_));
  gdk_window_set_opacity(surface, 1);
  gdk_window_raise(surface);
}

void PageWindow::operator()(window::Hide) {
  int x, y;
  gtk_window_get_position(window_, &x, &y);
  gtk_widget_hide(GTK_WIDGET(window_));
  gtk_window_move(window_, x, y);  // GTK would let the window manager choose a new position
}

void PageWindow::operator()(window::StepAside) {
  auto* surface = gtk_widget_get_window(GTK_WIDGET(window_));
  // A hidden window leaves the keyboard to the next one at once, so this is better wherever it's possible.
  bool on_xwayland = GDK_IS_X11_WINDOW(surface) && getenv("WAYLAND_DISPLAY");
  if (!on_xwayland) return (*this)(window::Hide{});
  aside_ = true;
  gdk_window_set_opacity(surface, 0);
}

void PageWindow::operator()(window::Focus) {
  if (auto id = std::exchange(desk_.startup_id_, {}); !id.empty())
    gtk_window_set_startup_id(window_, id.c_str());
  // Desktops leave a window in the background if another program was used after this time. GTK takes it from
  // the last key press or click in our windows.
  auto* surface = gtk_widget_get_window(GTK_WIDGET(window_));
  gtk_window_present_with_time(
      window_, GDK_IS_X11_WINDOW(surface) ? gdk_x11_get_server_time(surface) : GDK_CURRENT_TIME);
}

void PageWindow::operator()(window::Attention) {
  if (GDK_IS_X11_DISPLAY(gdk_display_get_default())) return gtk_window_set_urgency_hint(window_, TRUE);
  // Wayland has no such hint. There, a window that wants to come to the front is only announced while another
  // program has the focus. If we have it, the window would take the keyboard from ours.
  bool in_use =
      std::ranges::any_of(desk_.open_, [](auto& open) { return gtk_window_is_active(open->window()); });
  if (!in_use && gtk_widget_get_visible(GTK_WIDGET(window_))) gtk_window_present(window_);
}
void PageWindow::operator()(window::Minimise) { gtk_window_iconify(window_); }
void PageWindow::operator()(window::Unminimise) { gtk_window_deiconify(window_); }

void PageWindow::operator()(window::ToggleMaximise) {
  gtk_window_is_maximized(window_) ? gtk_window_unmaximize(window_) : gtk_window_maximize(window_);
}

void PageWindow::operator()(window::Close) { desk_.close_requested(label()); }

void PageWindow::operator()(const window::Restart& restart) {
  outbox_.clear();
  restarting_ = true;
  // A WebDriver would treat the end of the process as a crash.
  if (!desk_.options_.automation) webkit_web_view_terminate_web_process(view_);
  restarting_ = false;
  load(restart.page);
}

void PageWindow::operator()(window::Drag) {
  gtk_window_begin_move_drag(window_, GDK_BUTTON_PRIMARY, static_cast<int>(last_press_.x_root),
                             static_cast<int>(last_press_.y_root), last_press_.time);
}

void PageWindow::operator()(window::Move move) {
  WindowPlace place{.x = static_cast<int>(move.to.x), .y = static_cast<int>(move.to.y)};
  if (move.into_view) {
    gtk_window_get_size(window_, &place.width, &place.height);
    place = within_monitor(place);
  }
  gtk_window_move(window_, place.x, place.y);
}

void PageWindow::operator()(window::Resize resize) {
  gtk_window_resize(window_, static_cast<int>(resize.to.width), static_cast<int>(resize.to.height));
}

void PageWindow::operator()(window::StayOnTop top) {
  gtk_window_set_keep_above(window_, top.on);
  desk_.changed(label(), [&](Window& window) { window.on_top = top.on; });
}
void PageWindow::operator()(window::InTaskbar bar) { gtk_window_set_skip_taskbar_hint(window_, !bar.on); }

void PageWindow::operator()(window::SavePlace) {
  settle();
  desk_.places_.save();
}

void PageWindow::operator()(window::Dark dark) {
  if (std::exchange(desk_.dark_, dark.on) != dark.on) desk_.apply_style();
}

void PageWindow::operator()(const window::Announce& news) {
  // Screen readers speak a notification in a status bar without saying what it is.
  GObjectRef<AtkObject> bar(ATK_OBJECT(g_object_new(ATK_TYPE_OBJECT, nullptr)));
  atk_object_set_role(bar.get(), ATK_ROLE_STATUSBAR);
  atk_object_set_parent(bar.get(), gtk_widget_get_accessible(GTK_WIDGET(window_)));
  auto* label = gtk_label_new(news.text.c_str());  // never in the window
  announced_.emplace_back(GTK_WIDGET(g_object_ref_sink(label)));
  auto* notification = gtk_widget_get_accessible(label);
  atk_object_set_role(notification, ATK_ROLE_NOTIFICATION);
  atk_object_set_parent(notification, bar.get());
  atk_object_notify_state_change(notification, ATK_STATE_SHOWING, true);
  constexpr size_t most = 50;  // a screen reader asks for a text only when its turn comes
  if (announced_.size() > most) announced_.pop_front();
}

std::optional<GdkWindowEdge> PageWindow::edge_at(double x, double y) const {
  if (spec_.frame || !spec_.resizable || gtk_window_is_maximized(window_)) return std::nullopt;
  int width, height;
  gtk_window_get_size(window_, &width, &height);
  int column = x < border ? 0 : x >= width - border ? 2 : 1;
  int row = y < border ? 0 : y >= height - border ? 2 : 1;
  static constexpr std::optional<GdkWindowEdge> edges[3][3] = {
      {GDK_WINDOW_EDGE_NORTH_WEST, GDK_WINDOW_EDGE_NORTH, GDK_WINDOW_EDGE_NORTH_EAST},
      {GDK_WINDOW_EDGE_WEST, std::nullopt, GDK_WINDOW_EDGE_EAST},
      {GDK_WINDOW_EDGE_SOUTH_WEST, GDK_WINDOW_EDGE_SOUTH, GDK_WINDOW_EDGE_SOUTH_EAST},
  };
  return edges[row][column];
}

bool PageWindow::pressed(const GdkEventButton& event) {
  // The engine would take back and forward for the left one.
  if (event.button > GDK_BUTTON_SECONDARY) return true;
  last_press_ = event;
  auto edge = edge_at(event.x, event.y);
  if (!edge || event.button != GDK_BUTTON_PRIMARY) return false;
  gtk_window_begin_resize_drag(window_, *edge, static_cast<int>(event.button), static_cast<int>(event.x_root),
                               static_cast<int>(event.y_root), event.time);
  return true;
}

bool PageWindow::moved(const GdkEventMotion& event) {
  auto edge = edge_at(event.x, event.y);
  if (!edge || event.state & GDK_BUTTON1_MASK) return false;  // lets the page set its own cursor again
  static constexpr const char* cursors[] = {"nw-resize", "n-resize",  "ne-resize", "w-resize",
                                            "e-resize",  "sw-resize", "s-resize",  "se-resize"};
  GObjectRef<GdkCursor> cursor(gdk_cursor_new_from_name(gdk_display_get_default(), cursors[*edge]));
  gdk_window_set_cursor(event.window, cursor.get());
  return true;
}

}  // namespace vostel::desk
