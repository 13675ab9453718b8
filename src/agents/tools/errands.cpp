/*
 * Takes an agent's action from the decision to the logged result. `carry_out` decides by the
 * server's share, parks a request and starts `run` in the background, while `collect` waits for
 * the result on the agent's behalf. `run` asks the user if the decision requires it, checks the
 * rights again after waiting, and then lets the action race against `until_unallowed`. An action
 * calls `begin` directly before it takes effect; from then on `has_begun` changes what the agent
 * is told about an interruption.
 */
#include "agents/tools/errands.h"

#include "agents/rules/command_rule.h"
#include "base/clock.h"
#include "base/log.h"
#include "rt/uncancelled.h"

namespace vostel::agents {
namespace {

constexpr Log log{"vostel_lib::agents"};

constexpr std::string_view closed_text = "vostel was locked or quit before this was finished.";
constexpr std::string_view changed_text =
    "What you may do on this server was changed before this was finished.";
// `record` also compares messages with this text to recognize a cancelled request, so both uses
// must share this constant.
constexpr std::string_view cancelled_text = "You cancelled this request.";

}  // namespace

// The suggested rule and the reason are missing here: `carry_out` adds them once the decision is
// known.
Approval Errand::question(ApprovalKind kind) const {
  Approval approval;
  approval.agentId = agent.id;
  approval.agentName = agent.name;
  approval.hostId = server.id;
  approval.hostName = server.share.label.name;
  approval.kind = kind;
  approval.detail = detail;
  approval.terminalId = terminal_id;
  if (as_root) approval.asRoot = true;
  return approval;
}

ActivityEntry Errand::entry(ActivityOutcome outcome, std::optional<std::string> message,
                            std::optional<int64_t> exit_code) const {
  ActivityEntry entry{.at = now_ms(),
                      .agentId = agent.id,
                      .agentName = agent.name,
                      .hostId = server.id,
                      .hostName = server.share.label.name,
                      .kind = kind,
                      .detail = detail,
                      .terminalId = terminal_id,
                      .outcome = outcome,
                      .exitCode = exit_code,
                      .message = std::move(message)};
  if (as_root) entry.asRoot = true;
  return entry;
}

Task<ToolResult> Errands::carry_out(Errand errand, AgentAction action, Approval question, Act act,
                                    Prepare prepare) {
  // A refusal is logged and returned at once, without a parked request. `Ask` leads to a question,
  // and what remains is allowed without one.
  auto decision = decide(errand.server.share, action);
  if (auto* refused = std::get_if<Refuse>(&decision))
    co_return end(errand, ActivityOutcome::refused, std::move(refused->text));
  auto* ask = std::get_if<Ask>(&decision);
  if (ask) {
    question.rule = std::move(ask->suggested_rule);
    question.reason = ask->reason;
  } else {
    // Keeps the action, so that `may_still` can decide it again by the rules in force just before
    // it begins.
    errand.unasked = std::move(action);
  }
  using Stage = ParkedRequests::Stage;
  // Copied because the errand moves into the background task, while `collect` still needs the
  // agent.
  auto agent = errand.agent;
  auto parked = states_.requests.park(agent.id, ask ? Stage::waiting_for_approval : Stage::running);
  if (!parked) co_return tool_error(std::move(parked.error().text));
  auto id = errand.request_id = parked->id();
  // Runs in the background, so it continues even if the agent stops waiting.
  scope_.spawn([](Errands& self, Errand errand, std::optional<Approval> question, Act act, Prepare prepare,
                  ParkedRequests::Handle handle) -> Task<> {
    handle.finish(co_await self.run(errand, std::move(question), act, prepare, handle));
  }(*this, std::move(errand), ask ? std::optional(std::move(question)) : std::nullopt, std::move(act),
                                                 std::move(prepare), std::move(*parked)));
  co_return co_await collect(std::move(agent), std::move(id));
}

// The call learns the request's ID before the wait begins. If the agent's key is no longer valid
// afterwards, a successful result is withheld and replaced by the error.
Task<ToolResult> Errands::collect(Agent agent, std::string request_id) {
  if (auto call = agent.call.lock()) call->request_id = request_id;
  auto result = co_await states_.requests.wait(agent.id, std::move(request_id));
  auto live = states_.rights.check(agent);
  if (!live && !result.is_error) co_return tool_error(std::move(live.error().text));
  co_return std::move(result);
}

Task<ToolResult> Errands::run(Errand& errand, std::optional<Approval> question, Act& act, Prepare& prepare,
                              ParkedRequests::Handle& handle) {
  // Without a question, this whole block is skipped and the checks below it are the first ones in
  // this task.
  if (question) {
    // `prepare` gets the question before the user sees it, and is abandoned if the agent loses its
    // rights meanwhile.
    auto prepared =
        prepare ? co_await rt::unless(until_unallowed(errand), prepare(errand, *question)) : Result<void>();
    // The user isn't asked if the agent's key was revoked or the account has changed.
    if (auto live = states_.rights.check(errand.agent); !live)
      co_return tool_error(std::move(live.error().text));
    if (!prepared) co_return end(errand, ActivityOutcome::failed, std::string(closed_text));
    if (!*prepared) co_return end(errand, ActivityOutcome::failed, std::move(prepared->error().text));
    if (auto allowed = may_still(errand); !allowed)
      co_return end(errand, ActivityOutcome::refused, std::move(allowed.error().text));
    // Copied first, because the next line moves the question away.
    auto rule = question->rule;
    auto answered = co_await ask(errand, std::move(*question));
    if (!answered) co_return end(errand, ActivityOutcome::refused, std::move(answered.error().text));
    auto kind = answered->kind;
    if (kind != Outcome::Kind::once && kind != Outcome::Kind::always)
      co_return end(errand, ActivityOutcome::denied,
                    why_not(errand, kind, "The user denied this in vostel."));
    // Adding the rule may fail or change nothing; what the user approved goes ahead regardless. It
    // also waits, which is one more reason for the checks that follow.
    if (kind == Outcome::Kind::always && rule) co_await add_rule(errand, std::move(*rule));
  }
  // An agent without a valid key must not leave log entries either.
  if (auto live = states_.rights.check(errand.agent); !live)
    co_return tool_error(std::move(live.error().text));
  if (auto allowed = may_still(errand); !allowed)
    co_return end(errand, ActivityOutcome::refused, std::move(allowed.error().text));

  handle.running();
  // Each errand removes exactly the entry that it inserted, so a host with two running errands
  // stays listed until both are done.
  auto in_use = hosts_in_use_.insert(errand.server.share.label.name);
  auto done = co_await rt::unless(until_unallowed(errand), act(errand));
  hosts_in_use_.erase(in_use);
  auto allowed = may_still(errand);
  // Empty if the action was interrupted. The reason from `may_still` is used only if the action
  // hadn't begun, because those texts tell the agent to try again or speak of a time before the
  // start. If rights were lowered and then restored, there is no such reason, so the general text
  // applies.
  if (!done) {
    std::string why(!scope_.is_open()             ? closed_text
                    : allowed || errand.has_begun ? changed_text
                                                  : allowed.error().text);
    if (errand.has_begun) why += " The server may still finish it.";
    done = ActionResult::failed(std::move(why));
  }
  auto& result = *done;
  // Failure takes precedence: an approved command that couldn't start is logged as failed.
  // `question` still counts as present here, because moving its content out doesn't empty the
  // optional.
  auto outcome = result.is_error ? ActivityOutcome::failed
                 : question      ? ActivityOutcome::approved
                                 : ActivityOutcome::allowed;
  record(errand.entry(outcome, result.message, result.exit_code));
  co_return std::move(result);
}

// For a part that must finish even if the errand is cancelled. The wrapping coroutine holds the
// account's scope, so the scope exists until the part is done.
Task<ActionResult> Errands::complete(Task<ActionResult> part) const {
  auto keep = [](std::shared_ptr<account::Scope>, Task<ActionResult> part) -> Task<ActionResult> {
    co_return co_await std::move(part);
  };
  return rt::uncancelled(keep(scope_.shared_from_this(), std::move(part)));
}

// The set merges errands on hosts of the same name and sorts the names.
std::vector<std::string> Errands::hosts_in_use() const {
  std::set<std::string> names(hosts_in_use_.begin(), hosts_in_use_.end());
  return {names.begin(), names.end()};
}

// Uses `may_go_on` and not `may_still`, so removing a rule doesn't interrupt an action that the
// rule had allowed. Returns at once if the errand is already disallowed. The errand must outlive
// the task.
Task<> Errands::until_unallowed(const Errand& errand) {
  while (may_go_on(errand)) co_await rights_changed_.wait();
}

// The log and the agent get the same text.
ToolResult Errands::end(const Errand& errand, ActivityOutcome outcome, std::string text) {
  record(errand.entry(outcome, text));
  return tool_error(std::move(text));
}

void Errands::record(ActivityEntry entry) {
  if (entry.message == cancelled_text) {  // it's written for the agent
    entry.message.reset();
    entry.cancelled = true;
  }
  states_.activity.record(std::move(entry));
}

// Compares the share on which the decision was based with the one in force now. The order
// determines which reason is given: a team's lowered limits are checked before `is_lower`, so that
// they aren't blamed on the user.
Result<void> Errands::may_go_on(const Errand& errand) const {
  TRY(states_.rights.check(errand.agent));
  auto& decided = errand.server.share;
  auto now = states_.rights.in_force(errand.server.id);
  if (!now) return fail("This server is no longer shared with AI agents.");
  auto& teams = states_.rights.teams();
  if (!teams.admits(decided.label) || !teams.admits(now->label))
    return fail("This server's team does not allow AI agents.");
  if (!is_same_server(decided.label, now->label))
    return fail("This server changed while vostel was waiting for the user. Try again.");
  if (teams.in_force(decided) != decided)
    return fail(
        "The organization of this server's team lowered what AI agents may do here while the user was asked. "
        "Try again.");
  if (is_lower(*now, decided))
    return fail("The user lowered what AI agents may do on this server while being asked. Try again.");
  return {};
}

// Adds what matters only until the action begins: cancellation, and the rule that made a question
// unnecessary. If that rule is removed and the decision becomes `Ask`, this fails, since nobody
// was asked.
Result<void> Errands::may_still(const Errand& errand) const {
  TRY(may_go_on(errand));
  if (states_.requests.is_cancelled(errand.request_id)) return fail(std::string(cancelled_text));
  // Has a value here, because `may_go_on` has just failed otherwise and nothing waits in between.
  auto now = states_.rights.in_force(errand.server.id);
  if (errand.unasked && !std::holds_alternative<Allow>(decide(*now, *errand.unasked)))
    return fail("The rule that allowed this was removed before it began. Try again.");
  return {};
}

// Call this directly before the effect, with no wait in between, or the rights could change
// unnoticed. If it fails, `has_begun` stays false and the action must not start.
Result<void> Errands::begin(Errand& errand) const {
  TRY(may_still(errand));
  errand.has_begun = true;
  return {};
}

// The predicate tells the approvals whether the question still makes sense. It refers to the
// errand, which must therefore live until the returned task is done.
Task<Result<Outcome>> Errands::ask(const Errand& errand, Approval question) const {
  return states_.approvals.ask(std::move(question), [&] { return may_still(errand).has_value(); });
}

// A withdrawn question carries no reason, so the rights are checked again to find one. An answer
// that is neither a timeout nor a withdrawal gives the caller's text.
std::string Errands::why_not(const Errand& errand, Outcome::Kind answer, std::string denied) const {
  if (answer == Outcome::Kind::timed_out) return "Nobody answered in vostel in time; nothing was done.";
  if (answer != Outcome::Kind::withdrawn) return denied;
  auto allowed = may_still(errand);
  return allowed ? "vostel withdrew the request; nothing was done." : std::move(allowed.error().text);
}

/// Adds a rule to the share that applies to the server: its own, or its folder's grant.
Task<> Errands::add_rule(const Errand& errand, std::string rule) {
  // Returns false and leaves the list as it was if the rule is already there, the list is full or
  // the rule is invalid.
  auto add = [&rule](Levels& levels) {
    if (std::ranges::count(levels.rules, rule)) return false;
    if (levels.rules.size() >= most_rules || !validate_command_rule(rule)) return false;
    levels.rules.push_back(rule);
    return true;
  };
  // Looked up again, because the share may have changed or ended while the user was being asked.
  auto share = states_.rights.in_force(errand.server.id);
  if (!share) co_return;
  Result<void> added;
  if (share->folder)
    added = co_await states_.rights.change<AgentGrants>([&](AgentGrants& grants) -> Result<bool> {
      // The grant is searched for inside the change, as it may have been removed or blocked by
      // then.
      auto grant = grants.folders.find(*share->folder);
      return grant != grants.folders.end() && !grant->second.blocked && add(grant->second);
    });
  else
    added = co_await states_.rights.change<AgentAccess>([&](AgentAccess& access) -> Result<bool> {
      auto own = access.hosts.find(errand.server.id);
      return own != access.hosts.end() && add(own->second);
    });
  // Only logged, since the approval for this one action doesn't depend on the rule.
  if (!added) log.warn("[Agents] Could not add the rule: {}", added.error().text);
}

}  // namespace vostel::agents
