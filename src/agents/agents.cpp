/*
 * Leads requests from the port to the tools, and ends the work of agents when their rights change.
 * follow_settings() opens the port with a handler that calls serve(), which finds the key for the
 * token; call() then records the call and runs the tool. A sweep every minute tidies connections
 * and terminals, and tries again to open a port that failed. The methods that end work go through
 * errands, approvals, terminals and connections as needed, and close() ends everything before it
 * drops the settings.
 */
#include "agents/agents.h"

#include "agents/mcp/request_check.h"
#include "base/clock.h"
#include "crypto/hash.h"

namespace vostel::agents {
namespace {

using namespace std::chrono_literals;

constexpr auto between_sweeps = 60s;
constexpr int64_t between_uses = 60'000;  ///< milliseconds between updates of a key's last use

struct SignIn {
  std::string id, tabId;
};
BOOST_DESCRIBE_STRUCT(SignIn, (), (id, tabId))
struct SignedIn {
  std::string id;
};
BOOST_DESCRIBE_STRUCT(SignedIn, (), (id))

/// The user must sign in to a terminal before an agent can use it.
const bridge::EventOf<SignIn> sign_in_requested("agents://sign-in-requested");
/// The agent no longer waits for that.
const bridge::EventOf<SignedIn> sign_in_resolved("agents://sign-in-resolved");

/// Compares all keys and all bytes, so that the time it takes reveals nothing.
const AgentKey* find_key(const std::vector<AgentKey>& keys, std::string_view token) {
  // The settings contain only hashes of tokens, so the token is hashed before it is compared.
  auto hash = crypto::sha256_hex(as_bytes(token));
  const AgentKey* found = nullptr;
  for (auto& key : keys)
    if (equal_in_constant_time(as_bytes(key.tokenHash), as_bytes(hash))) found = &key;
  return found;
}

}  // namespace

// Members are initialized in the order of their declaration in the class, not of this list, and
// destroyed in reverse. Later ones such as errands_ and box_ get references to earlier ones, so
// moving a declaration can break this. The callbacks capture `this` and use members when they are
// called.
Agents::Agents(account::Scope& scope, States states)
    : scope_(scope),
      events_(states.events),
      port_(states.port),
      rights_(scope, states.events, std::move(states.data_folder), states.device_keys),
      notices_(scope, states.desk, std::move(states.notifications)),
      activity_(scope, states.events, rights_),
      approvals_(scope.back_end(), states.events,
                 {[this](auto& approval) { notices_.announce(approval.id, prompt_of(approval)); },
                  [this](auto& id) { notices_.settled(id); }},
                 {}),
      window_(scope.back_end(), states.events, [this](auto& id) { window_answered(id); }),
      requests_(scope.back_end(), states.longest_call,
                [this](auto& agent_id) { return approvals_.is_paused(agent_id); }),
      connections_(scope.back_end(),
                   {states.settings, states.hosts, states.known_hosts, states.connector, rights_, window_}),
      terminals_(scope.back_end(), {states.events, states.sessions, states.terminals, approvals_}),
      errands_(scope, {rights_, approvals_, requests_, activity_}),
      box_{rights_, activity_, window_, connections_, terminals_, errands_},
      closed_(scope.back_end()) {}

// The port

Task<> Agents::follow_settings() {
  auto loaded = co_await rights_.load();
  if (!scope_.user_id()) co_return;  // the port already responds that vostel is locked
  auto* documents = loaded ? rights_.get() : nullptr;
  // A failed load leaves `documents` null, so it closes the port and ends all work, just as
  // switching agents off does.
  if (!documents || !documents->access.enabled) {
    port_.close();
    end_all();
    if (std::exchange(listening_, false)) listen_error_.reset();
    co_return;
  }
  // The port holds the account only weakly. Once the account is gone the handler answers 503 and
  // doesn't touch `self`; otherwise `held` keeps the account alive until the request is answered.
  auto serve = [self = this, scope = scope_.weak_from_this()](HttpRequest request) -> Task<HttpAnswer> {
    auto held = scope.lock();
    if (!held) co_return plain_text_answer(503, locked_text);
    co_return co_await self->serve(std::move(request));
  };
  auto opened = port_.open(documents->access.port, std::move(serve));
  listening_ = opened.has_value();
  listen_error_ = opened ? std::nullopt : std::optional(std::move(opened.error().text));
  // This method runs again after a failed opening, also from the sweep itself, so the flag keeps a
  // second loop from starting.
  if (!std::exchange(sweeping_, true)) scope_.spawn(sweep_regularly());
}

Task<HttpAnswer> Agents::serve(HttpRequest request) {
  auto* documents = rights_.get();
  if (!documents) co_return plain_text_answer(503, locked_text);
  if (!documents->access.enabled) co_return plain_text_answer(503, "AI agents are switched off in vostel.");
  auto token = read_bearer_token(request.head);
  auto* key = token ? find_key(documents->access.keys, *token) : nullptr;
  if (!key) co_return unknown_key_answer();
  // With a last use at 100,000 ms, a call at 130,000 ms saves nothing and one at 160,000 ms does.
  // abs() also allows an update after the clock was set back by a minute or more. A key that was
  // never used counts from 0.
  if (int64_t now = now_ms(); std::abs(now - key->lastUsedAt.value_or(0)) >= between_uses)
    scope_.spawn(note_use(key->id, now));
  // `key` points into the documents, which may change once this coroutine suspends, so the id and
  // name are copied first.
  Agent agent{key->id, key->name};
  co_return co_await answer_mcp(std::move(request), {std::bind_front(&Agents::call, this, agent),
                                                     std::bind_front(&Agents::cancel_call, this, agent.id)});
}

Task<ToolResult> Agents::call(Agent agent, std::string call_id, std::string name, json::object arguments) {
  auto call = std::make_shared<OpenCall>(agent.id, std::move(call_id));
  // calls_ has only weak pointers. The agent passed to the tool owns the OpenCall, so an entry
  // expires when the last copy of that agent is gone, and is removed at the next call.
  std::erase_if(calls_, [](auto& other) { return other.expired(); });
  calls_.push_back(call);
  agent.call = call;
  co_return co_await call_tool(box_, std::move(agent), std::move(name), std::move(arguments));
}

/// Withdraws the request that a call waits for, unless its action has begun. If several clients are waiting
/// for a call with this id, it's unknown which one is meant.
void Agents::cancel_call(const std::string& agent_id, const std::string& call_id) {
  std::vector<std::shared_ptr<OpenCall>> meant;
  for (auto& open : calls_)
    if (auto call = open.lock(); call && call->agent_id == agent_id && call->id == call_id)
      meant.push_back(std::move(call));
  // If two clients share a key and both have an open call "1", two calls match and neither is
  // cancelled. The same goes for a call that is already over.
  if (meant.size() != 1) return;
  // This only flags the parked request, so the approvals have to be gone through separately.
  requests_.cancel(agent_id, meant[0]->request_id);
  approvals_.withdraw_ungrantable();
}

Task<> Agents::note_use(std::string key_id, int64_t now) {
  // The agent may continue even if this can't be saved.
  (void)co_await rights_.change<AgentAccess>([&](AgentAccess& access) -> Result<bool> {
    auto key = std::ranges::find(access.keys, key_id, &AgentKey::id);
    // Checked again because several calls may have started this before the first one was saved.
    // Returning false then avoids another write to the disk.
    if (key == access.keys.end() || std::abs(now - key->lastUsedAt.value_or(0)) < between_uses) return false;
    key->lastUsedAt = now;
    return true;
  });
}

Task<> Agents::sweep_regularly() {
  // close() cancels closed_, which ends the loop without waiting for the rest of the minute.
  while (co_await closed_.run(rt::sleep_for(between_sweeps))) {
    connections_.sweep();
    terminals_.sweep();
    if (!listen_error_) continue;
    co_await follow_settings();  // the program that used the port may have ended
    // Pages are told only if the port is open now, not after each failed attempt.
    if (listening_) changed();
  }
}

// Terminals that the user must sign in to

void Agents::ask_to_sign_in(const std::string& request_id, const std::string& tab_id) {
  auto* request = window_.find(request_id);
  auto share = request ? rights_.share_of(request->hostId) : std::nullopt;
  // The insertion fails for a request that was already announced, so the user gets one notice for
  // each request. Nothing is shown either if the request is over or its host is no longer shared.
  if (!share || !sign_ins_.insert(request_id).second) return;
  notices_.announce(request_id, prompt_to_sign_in(request->agentName, share->label.name));
  events_.emit(sign_in_requested(), {request_id, tab_id});
}

void Agents::window_answered(const std::string& request_id) {
  // The bridge reports the end of each of its requests, time-outs included. Those that never asked
  // the user to sign in aren't in the set and stop here.
  if (!sign_ins_.erase(request_id)) return;
  notices_.settled(request_id);
  events_.emit(sign_in_resolved(), {request_id});
}

// Rights that change while agents work

void Agents::end_lost_rights(const Shares& before) {
  errands_.end_unallowed();
  auto after = rights_.in_force();
  std::set<std::string> lost;
  // Only hosts that were shared before can lose anything, so newly shared ones aren't looked at.
  // An unchanged share keeps its work.
  for (auto& [host, had] : before) {
    auto now = after.find(host);
    if (now != after.end() && now->second == had) continue;
    // Questions about a sudo password or host key are withdrawn after any change to the host's
    // share, even if the rights were raised or only the label differs.
    approvals_.withdraw([&](auto& approval) {
      bool is_for_sudo =
          approval.kind == ApprovalKind::sudoPassword || approval.kind == ApprovalKind::hostKey;
      return is_for_sudo && approval.hostId == host;
    });
    if (now == after.end()) terminals_.end([&](auto& terminal) { return terminal.host_id == host; });
    // For example, if host A is no longer shared, its terminals and connections end. If B's rights
    // were lowered, its connections end, but this loop leaves its terminals open. If C only has a
    // new label, its connection is replaced.
    if (now == after.end() || is_lower(now->second, had))
      lost.insert(host);
    else if (now->second.label != had.label)
      connections_.replace(host);
  }
  connections_.end([&](auto& host, auto&) { return lost.contains(host); });
  approvals_.withdraw_ungrantable();
}

void Agents::end_work_on(
    const std::function<bool(const std::string& host_id, const std::vector<std::string>& teams)>& concerned) {
  errands_.end_unallowed();
  // Connections and terminals are each judged by the teams they carry themselves, not by the
  // current settings.
  connections_.end([&](auto& host, auto& connection) { return concerned(host, connection.teams()); });
  terminals_.end([&](auto& terminal) { return concerned(terminal.host_id, terminal.teams); });
  approvals_.withdraw_ungrantable();
}

void Agents::end_work_of(const std::string& agent_id) {
  errands_.end_unallowed();
  approvals_.withdraw([&](auto& approval) { return approval.agentId == agent_id; });
  // Only terminals of this agent end. Connections aren't touched here, since they are selected by
  // host and not by agent.
  terminals_.end([&](auto& terminal) { return terminal.agent.id == agent_id; });
}

void Agents::end_all() {
  errands_.end_unallowed();
  approvals_.withdraw([](auto&) { return true; });
  terminals_.end([](auto&) { return true; });
  connections_.end_all();
}

void Agents::close() {
  // The port is locked only if this account had it open.
  if (std::exchange(listening_, false)) port_.lock();
  closed_.cancel();
  // Wakes the callers that wait for the window, which then get an error instead of waiting for
  // their time limit.
  window_.withdraw_all();
  end_all();
  // Actions that are still finishing keep their State through their Handle, so clearing the map
  // doesn't invalidate it.
  requests_.clear();
  rights_.close();
  // Comes last, so that pages that fetch the data again find the settings already gone.
  changed();
}

}  // namespace vostel::agents
