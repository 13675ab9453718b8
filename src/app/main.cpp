#include <cstdio>
#include <cstdlib>
#include <future>
#include <iostream>

#include "app/back_end.h"
#include "app/data_folder.h"
#include "app/deployment.h"
#include "app/environment.h"
#include "app/former_release.h"
#include "app/log_file.h"
#include "app/restart.h"
#include "app/start_error.h"
#include "desk/gtk/engine_environment.h"
#include "desk/gtk/gtk_desk.h"
#include "desk/process_limits.h"
#include "front/assets.h"
#include "platform/desktop_entry.h"
#include "platform/single_instance.h"
#include "rt/threads.h"
#include "update/run_records.h"

using namespace vostel;

namespace {

constexpr Log log_to{"vostel_lib"};
constexpr int failed_start = 101, lost_display = 1;

void register_with_desktop(const desk::ApplicationContext& context, const fs::path& data_folder) {
  auto icon = data_folder / "icon.png";
  auto image = context.assets.lookup_asset("/icon.png").value_or("");
  if (auto present = read_file(icon); !present || *present != to_bytes(image))
    (void)write_file(icon, as_bytes(image));  // without it, the menu shows a general icon
  for (auto& scheme : context.deep_link_schemes)
    if (auto done = platform::register_program(context.identifier, scheme, icon); !done)
      log_to.warn("[Setup] Failed to register deep-link schemes: {}", done.error().text);
}

/// Ends the process without running static destructors: other threads are still running and may use what
/// those would destroy.
[[noreturn]] void leave(int code) {
  app::finish_log();
  std::fflush(nullptr);
  std::_Exit(code);
}

/// Returns the id that the desktop assigned to this start, on Wayland or X11. It is for an instance that is
/// already running; a window of this process uses it automatically.
std::string startup_id() {
  for (auto* name : {"XDG_ACTIVATION_TOKEN", "DESKTOP_STARTUP_ID"})
    if (auto* id = std::getenv(name)) return id;
  return {};
}

/// The displays of this desktop session. Wayland desktops often have one for X11 programs, too.
std::vector<std::string> displays() {
  std::vector<std::string> names;
  for (auto* name : {"DISPLAY", "WAYLAND_DISPLAY"}) {
    std::string display = std::getenv(name) ? std::getenv(name) : "";
    display.resize(std::min(display.size(), display.find('.', display.find(':'))));  // ":0.0" is also ":0"
    if (!display.empty()) names.push_back(std::move(display));
  }
  return names;
}

/// Removes browser engine settings with which other programs could access the pages, and through them the
/// vault.
void forget_engine_settings() {
  for (auto* name : {"WEBKIT_INSPECTOR_SERVER", "WEBKIT_INSPECTOR_HTTP_SERVER",
                     "WEBKIT_DISABLE_SANDBOX_THIS_IS_DANGEROUS"})
    unsetenv(name);
}

constexpr std::string_view help =
    "Usage: vostel [LINK]\n"
    "\n"
    "An SSH client. Where it is already running, its window comes to the front.\n"
    "\n"
    "  LINK       a vostel:// link to open\n"
    "  --help     print this text\n"
    "  --version  print the version\n"
    "\n"
    "VOSTEL_LOG sets how much is logged: error, warn, info, debug or trace.\n";

/// Returns the output for options that need no window, or nothing for other arguments.
std::optional<std::string> answer_to(const std::vector<std::string>& arguments, std::string_view version) {
  if (arguments == std::vector<std::string>{"--version"}) return fmt::format("vostel {}\n", version);
  if (arguments == std::vector<std::string>{"--help"}) return std::string(help);
  return {};
}

/// How the program was started.
struct Start {
  desk::ApplicationContext context;
  platform::Folders folders;
  std::vector<std::string> arguments;
  bool automation;  ///< by a WebDriver. Then several instances may run at the same time
  std::string log_file;
};

/// Receives the later starts of a program that is already running. The first may come before there is
/// anything to receive it.
using StartedAgain = std::promise<std::function<void(platform::SingleInstance::Start)>>;

/// Opens the main window and runs the program behind it, until the user quits. Returns the exit code.
int show(const Start& start, const update::Program& program,
         std::unique_ptr<platform::SingleInstance> instance, StartedAgain& started_again) {
  auto& [context, folders, arguments, automation, log_file] = start;
  auto desk = desk::GtkDesk::create({
      .context = context,
      .scripts = {app::environment_script(app::environment_of(context.identifier))},
      .data_folder = folders.data,
      .automation = automation,
  });
  if (!desk) {
    update::forget_run_start(program);
    std::cerr << desk.error().text << '\n';
    leave(failed_start);
  }
  std::shared_ptr<desk::GtkDesk> windows = std::move(*desk);
  // Opened before the back end is created, since the page's processes start more slowly: the back end is
  // ready before the page's first call.
  if (auto opened = windows->open(context.main_window); !opened) {
    std::cerr << opened.error().text << '\n';
    leave(failed_start);
  }
  windows->start_pages();
  auto back_end = std::make_unique<app::BackEnd>(app::BackEnd::Surroundings{
      .identifier = context.identifier,
      .version = program.version,
      .program = program.file,
      .publisher = program.publisher,
      .link_schemes = context.deep_link_schemes,
      .folders = folders,
      .secrets = platform::open_secret_store(folders.local_data / "secrets"),
      .desk = windows,
      .main_window = context.main_window,
      .deliver = [&](bridge::Event event) { windows->deliver(std::move(event)); },
  });
  started_again.set_value([&](auto later) {
    windows->started_again(std::move(later.startup_id));
    back_end->call({"main"}, "show_main_window", SecureString("{}"), [](auto) {});
    back_end->started(std::move(later.arguments));
  });
  back_end->started(arguments);

  // The page doesn't need to wait for this.
  boost::asio::post(rt::blocking_pool(), [start] {
    app::prune_old_logs(start.folders.logs, start.log_file);
    if (!start.automation) register_with_desktop(start.context, start.folders.data);
  });
  auto end = [&] {
    instance.reset();  // no later start may reach the back end any more
    back_end.reset();
  };
  windows->when_display_is_lost([&] {
    end();
    update::forget_run_start(program);
    leave(lost_display);
  });
  int code = windows->run();
  end();
  return code;
}

/// Runs the program. Returns its exit code, or restart_code.
int run(const fs::path& file, std::vector<std::string> arguments) {
  bool automation = std::erase(arguments, "--automation") != 0;
  if (!automation) forget_engine_settings();

  auto context = desk::generate_context(desk::Assets(front::assets()), app::production_api);
  if (auto answer = answer_to(arguments, context.version)) {
    std::cout << *answer;
    return 0;
  }
  auto folders = platform::Folders::of(context.identifier);
  if (auto open = app::open_data_folder(folders.data); !open) {
    app::tell_failed_start(open.error().text);
    return failed_start;
  }
  desk::set_engine_environment(folders.data);

  std::unique_ptr<platform::SingleInstance> instance;
  StartedAgain started_again;
  if (!automation) {
    auto claimed = platform::SingleInstance::claim(
        context.identifier, {arguments, startup_id()}, displays(),
        [ready = started_again.get_future().share()](auto start) { ready.get()(std::move(start)); });
    if (!claimed) {
      app::tell_failed_start(claimed.error().text);
      return failed_start;
    }
    instance = std::move(*claimed);
    if (!instance) return 0;
  }

  // SingleInstance doesn't find an instance with another runtime folder, such as one that was started outside
  // of the desktop. It would write the same files.
  auto data = FolderLock::take(folders.data);
  if (!data) {
    app::tell_failed_start(
        fmt::format("vostel is already running with the data in {}. Use its window or quit it first.",
                    folders.data.native()));
    leave(failed_start);  // returning would destroy the promise that a later start may be waiting for
  }
  app::remove_unfinished_data(folders.data);

  auto log_file = app::log_file_name(std::chrono::system_clock::now());
  app::set_up_log(app::log_level(std::getenv("VOSTEL_LOG")), folders.logs, log_file);
  app::finish_log_in_crashes();
  log_to.info("[Setup] vostel {}", context.version);

  update::Program program{context.version, file, folders.data, app::publisher_of(context.identifier)};
  if (app::take_former_release(program)) app::start_again(file, arguments);
  return show({std::move(context), std::move(folders), std::move(arguments), automation, log_file}, program,
              std::move(instance), started_again);
}

}  // namespace

int main(int count, char** arguments) {
  desk::set_process_limits();
  auto file = update::running_file();
  int code = run(file, {arguments + 1, arguments + count});
  if (code == app::restart_code) app::start_again(file, {});
  leave(code);
}
