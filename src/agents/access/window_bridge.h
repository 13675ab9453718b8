#pragma once

#include <map>
#include <memory>

#include "desk/events.h"
#include "rt/signal.h"

namespace vostel::agents {

/// Asks the main window for what only it can do: it opens terminals, and knows which identity signs in where.
/// A question is an event with a "requestId"; the page answers by command. Used on the back end's thread.
class WindowBridge {
 public:
  WindowBridge(const rt::Executor& back_end, const desk::Events& events)
      : executor_(back_end), events_(events) {}

  /// Waits for the answer, read as an Answer.
  template <class Answer>
  Task<Result<Answer>> ask(std::string event, json::object question, std::chrono::milliseconds limit) {
    auto value = CO_TRY(co_await ask_for_value(std::move(event), std::move(question), limit));
    auto answer = record::from_json<Answer>(value);
    if (!answer) co_return fail("Unexpected answer from vostel: " + answer.error().text);
    co_return std::move(*answer);
  }

  /// False when nobody waits for this answer any more.
  bool answer(const std::string& request_id, Result<json::value> answer);

  /// Ends all waits without an answer.
  void withdraw_all();

 private:
  struct Question;
  Task<Result<json::value>> ask_for_value(std::string event, json::object question,
                                          std::chrono::milliseconds limit);

  rt::Executor executor_;
  const desk::Events& events_;
  std::map<std::string, std::shared_ptr<Question>> open_;
};

}  // namespace vostel::agents
