#include "app/back_end.h"

#include <pthread.h>

#include <boost/asio/post.hpp>

#include "app/closing.h"
#include "app/commands.h"
#include "app/links.h"
#include "desk/window_commands.h"
#include "local_fs/commands.h"
#include "settings/commands.h"

namespace vostel::app {

/// The shared states, in the order in which they may know each other.
struct BackEnd::States {
  explicit States(Surroundings given, const rt::Executor& executor)
      : surroundings(std::move(given)),
        events(surroundings.deliver),
        closing(*surroundings.desk, executor, [] { return size_t{0}; }),
        links(events, surroundings.link_schemes),
        files(surroundings.folders.data, executor) {}

  Surroundings surroundings;
  desk::Events events;
  Closing closing;
  DeepLinks links;
  settings::StoreFiles files;

  void share_with(desk::Commands& commands) {
    commands.share(*surroundings.desk);
    commands.share(links);
    commands.share(files);
  }
};

BackEnd::BackEnd(Surroundings surroundings) {
  states_ = std::make_unique<States>(std::move(surroundings), executor());
  states_->share_with(commands_);
  for (auto add : {desk::add_window_commands, settings::add_commands, local_fs::add_commands,
                   app::add_commands, add_link_commands})
    add(commands_);

  states_->surroundings.desk->attach(
      executor(), {
                      .call = std::bind_front(&BackEnd::call, this),
                      .close_requested = [this](auto& window) { states_->closing.close_requested(window); },
                      .destroyed = [this](auto&) { states_->closing.destroyed(); },
                      .focused = {},
                  });
  thread_ = std::thread([this] { context_.run(); });
  pthread_setname_np(thread_.native_handle(), "back-end");
}

BackEnd::~BackEnd() {
  context_.stop();
  thread_.join();
}

void BackEnd::started(std::vector<std::string> arguments) {
  boost::asio::post(context_, [this, arguments = std::move(arguments)] { states_->links.started(arguments); });
}

void BackEnd::call(desk::Caller caller, std::string name, SecureString arguments,
                   std::function<void(desk::Answer)> answer) {
  auto run = [](const desk::Commands& commands, desk::Caller caller, std::string name, SecureString arguments,
                std::function<void(desk::Answer)> answer) -> Task<> {
    auto payload = record::parse(arguments, record::wiped_storage());
    if (payload)
      answer(co_await commands.call(std::move(caller), std::move(name), std::move(*payload)));
    else
      answer(std::unexpected(payload.error().text));
  };
  rt::spawn(executor(),
            run(commands_, std::move(caller), std::move(name), std::move(arguments), std::move(answer)));
}

}  // namespace vostel::app
