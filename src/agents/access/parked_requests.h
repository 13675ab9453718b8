#pragma once

#include <functional>
#include <map>
#include <memory>

#include "agents/mcp/tool_result.h"
#include "base/result.h"
#include "rt/signal.h"

namespace vostel::agents {

/// Actions of agents that take longer than one call. An action is parked under an id. The agent can wait for
/// it repeatedly, and gets the result or the current state each time. The result is kept until it was sent,
/// so an agent that has lost its connection can ask again. Used on the back end's thread.
class ParkedRequests {
 public:
  static constexpr size_t most_of_one_agent = 64;  ///< more than may ask the user, as results are kept too

  /// `is_paused` says whether the user isn't asked about this agent's requests at the moment.
  ParkedRequests(const rt::Executor& back_end, std::chrono::milliseconds patience,
                 std::function<bool(const std::string& agent_id)> is_paused)
      : executor_(back_end), patience_(patience), is_paused_(std::move(is_paused)) {}

  enum class Stage { waiting_for_approval, running };

  /// Held by the action. If it is destroyed without finish(), waiting callers get an error.
  class Handle {
   public:
    Handle(Handle&&) = default;
    ~Handle();
    const std::string& id() const { return id_; }
    void running();
    void finish(ToolResult result);

   private:
    friend ParkedRequests;
    struct State;
    explicit Handle(std::shared_ptr<State> state, std::string id)
        : state_(std::move(state)), id_(std::move(id)) {}
    std::shared_ptr<State> state_;
    std::string id_;
  };

  /// Fails when the agent has too many requests in progress.
  Result<Handle> park(const std::string& agent_id, Stage stage);

  /// Waits for a request of this agent, up to a time limit. Then returns its state.
  Task<ToolResult> wait(std::string agent_id, std::string request_id);

  /// Marks a request of this agent, who no longer needs it. Its action must not begin any more.
  void cancel(const std::string& agent_id, const std::string& request_id);
  bool is_cancelled(const std::string& request_id) const;

  void clear() { requests_.clear(); }

 private:
  using State = Handle::State;
  static Task<> ended(std::shared_ptr<State> state);
  bool make_room(const std::string& agent_id);

  rt::Executor executor_;
  std::chrono::milliseconds patience_;
  std::function<bool(const std::string& agent_id)> is_paused_;
  std::map<std::string, std::shared_ptr<State>> requests_;
};

}  // namespace vostel::agents
