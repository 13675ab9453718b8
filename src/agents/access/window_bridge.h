#pragma once

#include <map>
#include <memory>

#include "agents/rules/records.h"
#include "base/random.h"
#include "bridge/events.h"
#include "rt/signal.h"

namespace vostel::agents {

/// A request for an agent that only the main window can fulfil. The page responds with agents_bridge_answer.
struct WindowRequest {
  std::string hostId, agentName;
  Limits levels;  ///< what agents may do on the host
  std::string requestId = {};
};
BOOST_DESCRIBE_STRUCT(WindowRequest, (), (hostId, agentName, levels, requestId))

/// Sends requests to the main window for what only it can do: open terminals, and choose the identity for a
/// host. Used on the back end's thread.
class WindowBridge {
 public:
  /// `ended` is called with the id of each request that is over.
  WindowBridge(const rt::Executor& back_end, const bridge::Events& events,
               std::function<void(const std::string& id)> ended = {})
      : executor_(back_end), events_(events), ended_(std::move(ended)) {}

  /// Waits for the response and parses it as an Answer.
  template <class Answer, class Request>
  Task<Result<Answer>> ask(const bridge::EventOf<Request>& event, std::type_identity_t<Request> request,
                           std::chrono::milliseconds limit) {
    request.requestId = new_id();
    auto value = CO_TRY(co_await ask_for_value(request, [&] { events_.emit(event(), request); }, limit));
    auto answer = record::from_json<Answer>(value);
    if (!answer) co_return fail("Unexpected answer from vostel: " + answer.error().text);
    co_return std::move(*answer);
  }

  /// Returns false when no caller is waiting for this response any more.
  bool answer(const std::string& request_id, Result<json::value> answer);

  /// Returns a pending request, or null when it's over. The pointer is valid only until the caller suspends.
  const WindowRequest* find(const std::string& request_id) const;

  /// Ends all pending requests without a response.
  void withdraw_all();

 private:
  struct Question;
  Task<Result<json::value>> ask_for_value(WindowRequest request, std::function<void()> send,
                                          std::chrono::milliseconds limit);

  rt::Executor executor_;
  const bridge::Events& events_;
  std::function<void(const std::string& id)> ended_;
  std::map<std::string, std::shared_ptr<Question>> open_;
};

}  // namespace vostel::agents
