/*
 * Keeps long actions of agents in a map from request id to a shared State, which the action
 * changes through its Handle and the agent reads through wait(). park() first drops old entries
 * and makes room, then adds the new one. wait() gives either a status text with the id to ask
 * again, or the result, which counts as fetched once its `sent` callback runs. The map, the Handle
 * and each waiting coroutine share ownership of the State, so an entry can leave the map while the
 * others still use it.
 */
#include "agents/access/parked_requests.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/random.h"
#include "rt/race.h"

namespace vostel::agents {
namespace {

using Clock = std::chrono::steady_clock;

/// How long a result is kept for its agent.
constexpr auto keep_results = std::chrono::seconds(2100);

}  // namespace

struct ParkedRequests::Handle::State {
  State(const rt::Executor& executor, std::string agent_id, Stage stage)
      : agent_id(std::move(agent_id)), stage(stage), changed(executor) {}

  std::string agent_id;
  Stage stage;
  std::optional<ToolResult> result;
  bool fetched = false;    ///< the result was sent to the agent
  bool ended = false;      ///< there is a result, or there will never be one
  bool cancelled = false;  ///< by the agent
  // Set once, when the request is parked, so age() counts from there and not from the end of the
  // action.
  Clock::time_point since = Clock::now();
  Clock::duration age() const { return Clock::now() - since; }
  rt::Signal changed;
};

ParkedRequests::Handle::~Handle() {
  // A handle that was moved from has a null state_, and must not end the request that the new
  // handle now holds.
  if (!state_) return;
  state_->ended = true;
  state_->changed.notify_all();
}

void ParkedRequests::Handle::running() { state_->stage = Stage::running; }

void ParkedRequests::Handle::finish(ToolResult result) {
  state_->result = std::move(result);
  state_->ended = true;
  state_->changed.notify_all();
}

Result<ParkedRequests::Handle> ParkedRequests::park(const std::string& agent_id, Stage stage) {
  // Requests that haven't ended stay, whatever their age.
  std::erase_if(requests_, [](auto& entry) {
    auto& state = *entry.second;
    return state.fetched || (state.ended && state.age() >= keep_results);
  });
  if (!make_room(agent_id))
    return fail("Too many of your requests are still in progress. Try again when some have finished.");
  auto state = std::make_shared<State>(executor_, agent_id, stage);
  auto id = new_id();
  requests_.emplace(id, state);
  return Handle(std::move(state), std::move(id));
}

/// Makes room if the agent has too many requests, by dropping its oldest result that wasn't fetched.
bool ParkedRequests::make_room(const std::string& agent_id) {
  size_t count = 0;
  auto oldest = requests_.end();
  for (auto entry = requests_.begin(); entry != requests_.end(); ++entry) {
    auto& state = *entry->second;
    if (state.agent_id != agent_id) continue;
    ++count;
    // Only ended requests may be dropped. If an agent has 64 and 3 of them have ended, the one of
    // these that was parked first goes, and the new request brings the count back to 64. If none
    // has ended, park() fails.
    if (state.ended && (oldest == requests_.end() || state.age() > oldest->second->age())) oldest = entry;
  }
  if (count < most_of_one_agent) return true;
  if (oldest == requests_.end()) return false;
  requests_.erase(oldest);
  return true;
}

Task<ToolResult> ParkedRequests::wait(std::string agent_id, std::string request_id) {
  auto found = requests_.find(request_id);
  // An id of another agent gets the same answer as an unknown one, so the caller can't tell
  // whether it exists.
  if (found == requests_.end() || found->second->agent_id != agent_id || found->second->fetched)
    co_return tool_error("No such request: it was already answered, ran out, or belongs to another agent.");
  auto state = found->second;
  co_await rt::within(patience_, ended(state));
  if (!state->ended) {
    bool asking = state->stage == Stage::waiting_for_approval;
    co_return ToolResult{fmt::format(
        "status: {}\nrequest_id: {}\n{} Call await_request with this request_id to get the result.",
        asking ? "waiting_for_approval" : "running", request_id,
        !asking ? "It is still running."
        : is_paused_(agent_id)
            ? "The user denied your last requests, so vostel waits up to a minute before it "
              "shows this one."
            : "The user is asked in vostel.")};
  }
  // This copies the result, so the State keeps its own until `sent` drops it.
  auto result =
      state->result.value_or(tool_error("The request ended without a result; nothing more will come."));
  result.sent = [state] {
    state->fetched = true;
    state->result.reset();
  };
  co_return result;
}

void ParkedRequests::cancel(const std::string& agent_id, const std::string& request_id) {
  auto found = requests_.find(request_id);
  // Only sets a flag: the entry stays and waiting callers aren't woken. The action learns of it
  // through is_cancelled().
  if (found != requests_.end() && found->second->agent_id == agent_id) found->second->cancelled = true;
}

bool ParkedRequests::is_cancelled(const std::string& request_id) const {
  auto found = requests_.find(request_id);
  return found != requests_.end() && found->second->cancelled;
}

// Owns the State through its parameter, and checks the flag again after each wake-up. Returns at
// once if the request has already ended.
Task<> ParkedRequests::ended(std::shared_ptr<State> state) {
  while (!state->ended) co_await state->changed.wait();
}

}  // namespace vostel::agents
