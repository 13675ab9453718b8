#include <malloc.h>

#include <cstdlib>
#include <iostream>

#include "app/back_end.h"
#include "app/deployment.h"
#include "app/environment.h"
#include "app/log_file.h"
#include "desk/gtk_desk.h"
#include "front/assets.h"
#include "platform/deep_links.h"
#include "platform/single_instance.h"

using namespace vostel;

namespace {

constexpr Log log_to{"vostel_lib"};
constexpr int failed_start = 101;

void register_links(const desk::ApplicationContext& context) {
  for (auto& scheme : context.deep_link_schemes)
    if (auto done = platform::register_link_scheme(context.identifier, scheme); !done)
      log_to.warn("[Setup] Failed to register deep-link schemes: {}", done.error().text);
}

}  // namespace

int main(int count, char** given) {
  std::vector<std::string> arguments(given + 1, given + count);
  // A WebDriver starts the program with this word, and several of them may run at once.
  bool automation = std::erase(arguments, "--automation") != 0;

  auto context = desk::generate_context(desk::Assets(front::assets()), app::production_api);
  auto folders = platform::Folders::of(context.identifier);

  std::function<void(platform::SingleInstance::Arguments)> started;
  std::unique_ptr<platform::SingleInstance> instance;
  std::promise<app::BackEnd*> back_end_ready;
  if (!automation) {
    instance = platform::SingleInstance::claim(context.identifier, arguments,
                                               [ready = back_end_ready.get_future().share()](auto arguments) {
                                                 ready.get()->started(std::move(arguments));
                                               });
    if (!instance) return 0;
  }

  auto log_file = app::log_file_name(std::chrono::system_clock::now());
  app::set_up_log(app::log_level(std::getenv("VOSTEL_LOG")), folders.logs, log_file);
  app::prune_old_logs(folders.logs, log_file);

  auto desk = desk::GtkDesk::create({
      .context = context,
      .scripts = {app::environment_script(app::environment_of(context.identifier))},
      .data_folder = folders.data,
      .automation = automation,
  });
  if (!desk) {
    std::cerr << desk.error().text << '\n';
    return failed_start;
  }
  std::shared_ptr<desk::GtkDesk> windows = std::move(*desk);
  app::BackEnd back_end({
      .identifier = context.identifier,
      .version = context.version,
      .link_schemes = context.deep_link_schemes,
      .folders = folders,
      .secrets = platform::open_secret_store(folders.local_data / "secrets"),
      .desk = windows,
      .deliver = [&](desk::Event event) { windows->deliver(std::move(event)); },
  });
  back_end_ready.set_value(&back_end);
  back_end.started(arguments);
  if (!automation) register_links(context);

  if (auto opened = windows->open(context.main_window); !opened) {
    std::cerr << opened.error().text << '\n';
    return failed_start;
  }
  int code = windows->run();
  instance.reset();
  return code;
}
