/*
 * Matches each request to the window with the answer that arrives later under the same id.
 * ask_for_value() enters a Question in open_, sends the request and waits, while answer() takes
 * the Question out, fills it and wakes the waiting coroutine. However that coroutine ends, its id
 * is then reported to ended_.
 */
#include "agents/access/window_bridge.h"

#include "rt/race.h"

namespace vostel::agents {

struct WindowBridge::Question {
  Question(const rt::Executor& executor, WindowRequest request)
      : request(std::move(request)), answered(executor) {}
  WindowRequest request;
  std::optional<Result<json::value>> answer;
  rt::Signal answered;

  static Task<> wait(std::shared_ptr<Question> question) {
    while (!question->answer) co_await question->answered.wait();
  }
};

Task<Result<json::value>> WindowBridge::ask_for_value(WindowRequest request, std::function<void()> send,
                                                      std::chrono::milliseconds limit) {
  auto id = request.requestId;
  auto open = std::make_shared<Question>(executor_, std::move(request));
  struct Waiting {
    WindowBridge& bridge;
    std::string id;
    // Erases nothing if answer() has already taken the entry out. After a time-out it removes the
    // entry, so a late answer is refused.
    ~Waiting() {
      bridge.open_.erase(id);
      if (bridge.ended_) bridge.ended_(id);
    }
  } waiting{*this, id};
  // Must come before send(), or an answer that arrives at once would find no entry.
  open_.emplace(id, open);
  send();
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

const WindowRequest* WindowBridge::find(const std::string& request_id) const {
  auto question = open_.find(request_id);
  return question == open_.end() ? nullptr : &question->second->request;
}

// The loop ends because answer() takes an entry out of open_ each time.
void WindowBridge::withdraw_all() {
  while (!open_.empty()) answer(open_.begin()->first, fail("vostel withdrew the request."));
}

}  // namespace vostel::agents
