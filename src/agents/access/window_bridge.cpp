#include "agents/access/window_bridge.h"

#include "base/random.h"
#include "rt/race.h"

namespace vostel::agents {

struct WindowBridge::Question {
  explicit Question(const rt::Executor& executor) : answered(executor) {}
  std::optional<Result<json::value>> answer;
  rt::Signal answered;

  static Task<> wait(std::shared_ptr<Question> question) {
    while (!question->answer) co_await question->answered.wait();
  }
};

Task<Result<json::value>> WindowBridge::ask_for_value(std::function<void(std::string id)> send,
                                                      std::chrono::milliseconds limit) {
  auto id = new_id();
  auto open = std::make_shared<Question>(executor_);
  struct Waiting {
    std::map<std::string, std::shared_ptr<Question>>& all;
    std::string id;
    ~Waiting() { all.erase(id); }
  } waiting{open_, id};
  open_.emplace(id, open);
  send(id);
  if (!co_await rt::within(limit, Question::wait(open)))
    co_return fail("vostel's window did not answer in time.");
  co_return std::move(*open->answer);
}

bool WindowBridge::answer(const std::string& request_id, Result<json::value> answer) {
  auto question = open_.extract(request_id);
  if (!question) return false;
  question.mapped()->answer = std::move(answer);
  question.mapped()->answered.notify_all();
  return true;
}

void WindowBridge::withdraw_all() {
  while (!open_.empty()) answer(open_.begin()->first, fail("vostel withdrew the request."));
}

}  // namespace vostel::agents
