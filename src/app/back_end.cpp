#include "app/back_end.h"

#include <pthread.h>

#include "app/commands.h"
#include "local_fs/commands.h"
#include "settings/commands.h"

namespace vostel::app {

/// The shared states, in the order in which they may know each other.
struct BackEnd::States {
  explicit States(Surroundings given, const rt::Executor& executor)
      : surroundings(std::move(given)), files(surroundings.folders.data, executor) {}

  Surroundings surroundings;
  settings::StoreFiles files;

  void share_with(desk::Commands& commands) { commands.share(files); }
};

BackEnd::BackEnd(Surroundings surroundings) {
  states_ = std::make_unique<States>(std::move(surroundings), executor());
  states_->share_with(commands_);
  for (auto add : {settings::add_commands, local_fs::add_commands, app::add_commands}) add(commands_);

  thread_ = std::thread([this] { context_.run(); });
  pthread_setname_np(thread_.native_handle(), "back-end");
}

BackEnd::~BackEnd() {
  context_.stop();
  thread_.join();
}

rt::Executor BackEnd::executor() const {
  return const_cast<boost::asio::io_context&>(context_).get_executor();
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
