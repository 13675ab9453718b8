// Services of the desktop other than windows: questions, the clipboard, opening addresses.

#include <gdk/gdkx.h>

#include "desk/gtk/engine_environment.h"
#include "desk/gtk/page_window.h"
#include "desk/gtk/x11_stacking.h"
#include "desk/process_limits.h"
#include "platform/drives.h"
#include "platform/folders.h"

namespace vostel::desk {
namespace {

constexpr int title_bar = 40;  // the height in pixels with window managers that draw large ones

/// Shows a dialog. After it has closed, reports what `read` has returned for the user's response.
template <class T>
void show(GtkWidget* dialog, std::move_only_function<T(int response)> read, MainThread::Report<T> report) {
  // Owned by the dialog's two handlers and freed in `gone`. `result` starts as an empty value, so
  // a dialog destroyed without a response reports that: no button, or no files.
  struct Open {
    std::move_only_function<T(int)> read;
    MainThread::Report<T> report;
    T result{};
  };
  // Reads before destroying, because `read` may still need the dialog. Destroying emits "destroy",
  // so `gone` runs inside that call and frees `open`, which must not be used afterwards.
  auto responded = [](GtkWidget* dialog, int response, Open* open) {
    open->result = open->read(response);
    gtk_widget_destroy(dialog);
  };
  // Also called if the dialog is destroyed together with its window.
  auto gone = [](GtkWidget*, Open* open) {
    open->report(std::move(open->result));
    delete open;
  };
  auto* open = new Open{std::move(read), std::move(report)};
  g_signal_connect(dialog, "response", G_CALLBACK(+responded), open);
  g_signal_connect(dialog, "destroy", G_CALLBACK(+gone), open);
  gtk_window_set_modal(GTK_WINDOW(dialog), true);
  gtk_window_set_destroy_with_parent(GTK_WINDOW(dialog), true);
  gtk_window_present(GTK_WINDOW(dialog));
}

// Each button's index is its response id, which ask() turns back into its answer. With two
// buttons, 1 is added first, then 0, and 1 becomes the default. Texts go through "%s" because they
// may contain percent signs.
GtkWidget* new_dialog(const Question& question, GtkWindow* parent) {
  auto* dialog = gtk_message_dialog_new(parent, GTK_DIALOG_MODAL,
                                        question.warning ? GTK_MESSAGE_WARNING : GTK_MESSAGE_QUESTION,
                                        GTK_BUTTONS_NONE, "%s", question.title.c_str());
  gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(dialog), "%s", question.text.c_str());
  // The program's name instead of the question, which would appear twice if GTK draws the frame.
  gtk_window_set_title(GTK_WINDOW(dialog), g_get_application_name());
  // GTK places the last button where users expect the first one.
  for (auto i = question.buttons.size(); i-- > 0;)
    gtk_dialog_add_button(GTK_DIALOG(dialog), question.buttons[i].c_str(), static_cast<int>(i));
  if (!question.buttons.empty())
    gtk_dialog_set_default_response(GTK_DIALOG(dialog), static_cast<int>(question.buttons.size()) - 1);
  return dialog;
}

GtkWidget* new_dialog(const FileQuestion& question, GtkWindow* parent) {
  struct Form {
    GtkFileChooserAction action;
    const char* accept;
  };
  using enum FileQuestion::Kind;
  auto form = question.kind == save_file     ? Form{GTK_FILE_CHOOSER_ACTION_SAVE, "_Save"}
              : question.kind == open_folder ? Form{GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER, "_Open"}
                                             : Form{GTK_FILE_CHOOSER_ACTION_OPEN, "_Open"};
  auto* title = question.title.empty() ? nullptr : question.title.c_str();
  auto* dialog = gtk_file_chooser_dialog_new(title, parent, form.action, "_Cancel", GTK_RESPONSE_CANCEL,
                                             form.accept, GTK_RESPONSE_ACCEPT, nullptr);
  auto* chooser = GTK_FILE_CHOOSER(dialog);
  gtk_dialog_set_default_response(GTK_DIALOG(dialog), GTK_RESPONSE_ACCEPT);
  // The answer is a list for every kind of question, but it can have several entries only for
  // open_files.
  gtk_file_chooser_set_select_multiple(chooser, question.kind == open_files);
  gtk_file_chooser_set_do_overwrite_confirmation(chooser, true);
  // The dialog opens with its last size, which may be too large for this monitor.
  int x = 0, y = 0;
  // Without a parent, the point stays 0, 0 and picks the monitor there or the nearest one.
  if (parent) gtk_window_get_position(parent, &x, &y);
  auto area = work_area(x, y);
  // The limit applies to the content without the window manager's frame, hence the deduction: an
  // area 1080 high allows 1040.
  GdkGeometry limits{.max_width = area.width, .max_height = area.height - title_bar};
  gtk_window_set_geometry_hints(GTK_WINDOW(dialog), nullptr, &limits, GDK_HINT_MAX_SIZE);

  // With an error code, a path that doesn't exist counts as no directory instead of throwing. A
  // start of /home/ann/a.txt, if it's no directory, gives the folder /home/ann; an empty start or
  // a bare file name gives an empty folder, and so the home folder.
  std::error_code ignored;
  auto folder = fs::is_directory(question.start, ignored) ? question.start : question.start.parent_path();
  // Otherwise the dialog would show recently used files, which may be none.
  gtk_file_chooser_set_current_folder(chooser, folder.empty() ? g_get_home_dir() : folder.c_str());
  // The folder differs from the start only if the start names a file, whose name is then proposed.
  // An empty start proposes nothing.
  if (question.kind == save_file && folder != question.start)
    gtk_file_chooser_set_current_name(chooser, question.start.filename().c_str());

  for (auto& filter : question.filters) {
    auto* shown = gtk_file_filter_new();
    gtk_file_filter_set_name(shown, filter.name.c_str());
    // Extensions come without a dot: "png" becomes "*.png", while "*" stays as it is and matches
    // every file.
    for (auto& extension : filter.extensions)
      gtk_file_filter_add_pattern(shown, extension == "*" ? "*" : ("*." + extension).c_str());
    gtk_file_chooser_add_filter(chooser, shown);
  }
  return dialog;
}

/// Returns null on a Wayland desktop without keyboard and pointer: the clipboard belongs to them there, and
/// GTK would crash.
GtkClipboard* clipboard() {
  auto* display = gdk_display_get_default();
  return gdk_display_get_default_seat(display) ? gtk_clipboard_get(GDK_SELECTION_CLIPBOARD) : nullptr;
}

// The caller owns both the list and the names in it. Each path copies its name before they are
// freed.
std::vector<fs::path> chosen_files(GtkFileChooser* chooser) {
  std::vector<fs::path> files;
  auto* names = gtk_file_chooser_get_filenames(chooser);
  for (auto* name = names; name; name = name->next) files.emplace_back(static_cast<char*>(name->data));
  g_slist_free_full(names, g_free);
  return files;
}

}  // namespace

Task<std::optional<size_t>> GtkDesk::ask(Question question) {
  using Button = std::optional<size_t>;
  return main_thread_->result_of<Button>([this, question = std::move(question)](auto report) {
    // GTK's own responses, such as the one for closing the dialog, are negative and mean that no
    // button was chosen.
    auto read = [](int response) { return response >= 0 ? Button(response) : std::nullopt; };
    show<Button>(new_dialog(question, window(question.window)), read, std::move(report));
  });
}

// Checks the folders before there is a dialog, since a drive that doesn't respond would block the
// main thread and with it all windows. The home folder is included because new_dialog() falls back
// on it. Cancelling isn't a failure: it returns an empty list.
Task<Result<std::vector<fs::path>>> GtkDesk::ask(FileQuestion question) {
  using Files = std::vector<fs::path>;
  // GTK reads these on the main thread.
  for (auto& folder : {platform::home_folder(), question.start})
    if (!folder.empty() && !co_await platform::drive_responds(folder, std::chrono::seconds(5)))
      co_return fail(platform::no_response(folder.native(), platform::DriveUse::reading));
  co_return co_await main_thread_->result_of<Files>([this, question = std::move(question)](auto report) {
    auto* parent = window(question.window);
    auto* dialog = new_dialog(question, parent);
    // The page that asks may end before, for example because the vault is locked.
    auto loading = [](WebKitWebView*, WebKitLoadEvent event, GtkWidget* dialog) {
      if (event == WEBKIT_LOAD_STARTED) gtk_widget_destroy(dialog);
    };
    // Connected with the dialog as the object, so that the handler disappears with it and a later
    // load can't reach a destroyed dialog.
    if (parent)
      g_signal_connect_object(gtk_bin_get_child(GTK_BIN(parent)), "load-changed", G_CALLBACK(+loading),
                              dialog, GConnectFlags{});
    auto read = [dialog](int response) {
      return response == GTK_RESPONSE_ACCEPT ? chosen_files(GTK_FILE_CHOOSER(dialog)) : Files{};
    };
    show<Files>(dialog, read, std::move(report));
  });
}

Task<std::string> GtkDesk::clipboard_text() {
  return main_thread_->result_of<std::string>([](MainThread::Report<std::string> report) {
    if (!clipboard()) return report("");
    // GTK calls this later and passes on just one pointer, so the report lives on the heap until
    // it has been called. A clipboard without text gives the same empty string as no clipboard.
    auto received = [](GtkClipboard*, const char* text, void* to) {
      std::unique_ptr<MainThread::Report<std::string>> report(
          static_cast<MainThread::Report<std::string>*>(to));
      (*report)(text ? text : "");
    };
    gtk_clipboard_request_text(clipboard(), received, new MainThread::Report<std::string>(std::move(report)));
  });
}

void GtkDesk::set_clipboard_text(SecureString text) {
  main_thread_->post([text = std::move(text)] {
    auto* to = clipboard();
    if (!to) return;
    // The length is passed explicitly, so the text needn't end with a null character.
    gtk_clipboard_set_text(to, text.view().data(), static_cast<int>(text.size()));
    // Allows leave_clipboard() to store the text in any format. Must follow the call above,
    // because a new owner of the clipboard resets it.
    gtk_clipboard_set_can_store(to, nullptr, 0);
  });
}

// Offers the text on request instead of handing it over at once, together with a hint for
// clipboard managers that the content is a secret. It's never marked as storable, unlike ordinary
// text.
void GtkDesk::set_clipboard_secret(SecureString text) {
  struct Secret {
    SecureString text;
    // Refers to the desk's secret_on_clipboard_, so the desk must still exist when the clipboard
    // lets go of the secret.
    bool& on_clipboard;
  };
  // Registered with the targets below; GTK passes the value back to `give` to say which form is
  // requested.
  enum Form : unsigned { plain, hint };
  auto give = [](GtkClipboard*, GtkSelectionData* data, unsigned form, void* secret) {
    static constexpr std::string_view marked = "secret";
    auto text = form == hint ? marked : static_cast<Secret*>(secret)->text.view();
    if (form == plain) return (void)gtk_selection_data_set_text(data, text.data(), int(text.size()));
    gtk_selection_data_set(data, gtk_selection_data_get_target(data), 8,
                           reinterpret_cast<const guchar*>(text.data()), int(text.size()));
  };
  // Also called when another program copies something.
  auto gone = [](GtkClipboard*, void* data) {
    std::unique_ptr<Secret> secret(static_cast<Secret*>(data));
    secret->on_clipboard = false;
  };
  main_thread_->post([this, text = std::move(text), give, gone]() mutable {
    if (!clipboard()) return;
    auto* forms = gtk_target_list_new(nullptr, 0);
    gtk_target_list_add_text_targets(forms, plain);
    gtk_target_list_add(forms, gdk_atom_intern_static_string("x-kde-passwordManagerHint"), 0, hint);
    int count = 0;
    auto* table = gtk_target_table_new_from_list(forms, &count);
    auto* secret = new Secret{std::move(text), secret_on_clipboard_};
    // If this replaces an earlier secret, GTK calls `gone` for that one during the call, which
    // sets the flag to false. The assignment comes afterwards and so has the last word.
    secret_on_clipboard_ =
        gtk_clipboard_set_with_data(clipboard(), table, unsigned(count), give, gone, secret);
    // After a failure GTK doesn't call `gone`, so nothing else would free it.
    if (!secret_on_clipboard_) delete secret;
    gtk_target_table_free(table, count);
    gtk_target_list_unref(forms);
  });
}

void GtkDesk::take_back_secret() {
  // Uses the same queue as set_clipboard_secret(), so a secret set just before is already on the
  // clipboard when this runs.
  main_thread_->post([this] { clear_secret(); });
}

void GtkDesk::clear_secret() {
  // The flag is false once anything else has been copied, so newer content stays. Clearing calls
  // `gone`, which resets the flag.
  if (secret_on_clipboard_ && clipboard()) gtk_clipboard_clear(clipboard());
}

void GtkDesk::leave_clipboard() {
  // Must come before storing, which is meant for ordinary text only. Both steps use the clipboard
  // directly, so call this on the main thread.
  clear_secret();
  if (clipboard()) gtk_clipboard_store(clipboard());
}

namespace {
bool is_down(Display* display, KeySym key) {
  char keys[32];  // one bit per key
  XQueryKeymap(display, keys);
  // Key code 9, for example, is bit 1 of byte 1. A key missing from the keyboard gives code 0,
  // which X never uses for a key, so it counts as not pressed.
  auto code = XKeysymToKeycode(display, key);
  return keys[code / 8] >> (code % 8) & 1;
}
}  // namespace

Task<std::optional<Pointer>> GtkDesk::pointer() {
  using Answer = std::optional<Pointer>;
  return main_thread_->result_of<Answer>([](MainThread::Report<Answer> report) {
    auto* display = gdk_display_get_default();
    // Only X11 lets a program ask for the pointer and keys outside its own windows; elsewhere the
    // answer is empty.
    if (!GDK_IS_X11_DISPLAY(display)) return report({});
    auto* device = gdk_seat_get_pointer(gdk_display_get_default_seat(display));
    auto* desktop = gdk_screen_get_root_window(gdk_display_get_default_screen(display));
    Pointer pointer;
    GdkModifierType buttons{};
    // Relative to the root window, so the position is in coordinates of the whole desktop, not of
    // one monitor.
    gdk_window_get_device_position_double(desktop, device, &pointer.at.x, &pointer.at.y, &buttons);
    pointer.pressed = buttons & GDK_BUTTON1_MASK;
    pointer.escape = is_down(GDK_DISPLAY_XDISPLAY(display), XK_Escape);
    report(pointer);
  });
}

Task<std::optional<std::string>> GtkDesk::window_at(Point point, std::string except) {
  using Answer = std::optional<std::string>;
  return main_thread_->result_of<Answer>(
      [this, point, except = std::move(except)](MainThread::Report<Answer> report) {
        if (!GDK_IS_X11_DISPLAY(gdk_display_get_default())) return report({});
        // Null for a missing window and also for one that isn't realized yet.
        auto surface = [](GtkWindow* window) {
          return window ? gtk_widget_get_window(GTK_WIDGET(window)) : nullptr;
        };
        auto* seen = window_seen_at(int(point.x), int(point.y), surface(window(except)));
        // Without the check of `seen`, a null result would match the first window that has no
        // surface yet.
        auto found =
            std::ranges::find_if(open_, [&](auto& open) { return seen && surface(open->window()) == seen; });
        report(found == open_.end() ? Answer() : (*found)->label());
      });
}

GObjectRef<GAppLaunchContext> launch_context() {
  GObjectRef<GAppLaunchContext> context(g_app_launch_context_new());
  for (auto* name : engine_variables()) g_app_launch_context_unsetenv(context.get(), name);
  auto launched = [](GAppLaunchContext*, GAppInfo*, GVariant* about, void*) {
    // The process id is known only after the start. If the launch data lacks it, the limits stay
    // as they are.
    if (int process; g_variant_lookup(about, "pid", "i", &process)) restore_process_limits(process);
  };
  g_signal_connect(context.get(), "launched", G_CALLBACK(+launched), nullptr);
  return context;
}

Task<Result<void>> GtkDesk::open_url(std::string url) {
  return main_thread_->result_of<Result<void>>(
      [url = std::move(url)](MainThread::Report<Result<void>> report) {
        // Runs on the main thread once the start has succeeded or failed. It frees the report and,
        // after its message has been passed on, the error.
        auto opened = [](GObject*, GAsyncResult* result, void* to) {
          std::unique_ptr<MainThread::Report<Result<void>>> report(
              static_cast<MainThread::Report<Result<void>>*>(to));
          GError* error = nullptr;
          if (g_app_info_launch_default_for_uri_finish(result, &error)) return (*report)({});
          (*report)(fail(error->message));
          g_error_free(error);
        };
        g_app_info_launch_default_for_uri_async(url.c_str(), launch_context().get(), nullptr, opened,
                                                new MainThread::Report<Result<void>>(std::move(report)));
      });
}

Task<std::vector<Monitor>> GtkDesk::monitors() {
  using Monitors = std::vector<Monitor>;
  return main_thread_->result_of<Monitors>([](MainThread::Report<Monitors> report) {
    Monitors monitors;
    auto* display = gdk_display_get_default();
    for (int i = 0; i < gdk_display_get_n_monitors(display); i++) {
      auto* monitor = gdk_display_get_monitor(display, i);
      GdkRectangle area;
      // The whole monitor including panels, unlike work_area().
      gdk_monitor_get_geometry(monitor, &area);
      auto* name = gdk_monitor_get_model(monitor);  // null if unknown
      monitors.push_back({.name = name ? name : "",
                          .position = {double(area.x), double(area.y)},
                          .size = {double(area.width), double(area.height)},
                          .scaleFactor = double(gdk_monitor_get_scale_factor(monitor)),
                          .primary = bool(gdk_monitor_is_primary(monitor))});
    }
    report(std::move(monitors));
  });
}

}  // namespace vostel::desk
