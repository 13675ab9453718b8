#pragma once

#include <map>
#include <memory>

#include "desk/events.h"
#include "rt/signal.h"

namespace vostel::agents {

/// Sends requests to the main window for what only it can do: open terminals, and choose the identity for a
/// host. A request is an event with a "requestId", and the page responds with a command. Used on the back
/// end's thread.
class WindowBridge {
 public:
  WindowBridge(const rt::Executor& back_end, const desk::Events& events)
      : executor_(back_end), events_(events) {}

  /// Waits for the response and parses it as an Answer.
  template <class Answer>
  Task<Result<Answer>> ask(std::string event, json::object question, std::chrono::milliseconds limit) {
    auto value = CO_TRY(co_await ask_for_value(std::move(event), std::move(question), limit));
    auto answer = record::from_json<Answer>(value);
    if (!answer) co_return fail("Unexpected answer from vostel: " + answer.error().text);
    co_return std::move(*answer);
  }

  /// Returns false when no caller is waiting for this response any more.
  bool answer(const std::string& request_id, Result<json::value> answer);

  /// Ends all pending requests without a response.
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
