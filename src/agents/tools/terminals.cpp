/*
 * Keeps the terminals that agents have opened and decides how long they stay with them. Opening
 * goes through `reserve` and then `add`, which pairs the session with a mirror of its output;
 * `find` hands a terminal out to its own agent only. Session events come in through the watcher
 * set in the constructor and update the mirrors and `sizes_`. `take_over` marks an agent's
 * terminal and leaves it in `all_` for `sweep`, while `end` removes it at once and notes a running
 * session in `left_`.
 */
#include "agents/tools/terminals.h"

namespace vostel::agents {
namespace {

using Clock = std::chrono::steady_clock;

/// How long an ended terminal is kept for an agent that hasn't read all output.
constexpr auto keep_ended = std::chrono::minutes(10);

AgentTerminalInfo info_of(const AgentTerminal& terminal) {
  return {terminal.id,       terminal.session_id, terminal.host_id,   terminal.host_name,
          terminal.agent.id, terminal.agent.name, terminal.taken_over};
}

}  // namespace

AgentTerminals::AgentTerminals(const rt::Executor& back_end, States states)
    : back_end_(back_end), states_(states) {
  states_.terminals.watch({
      .printed = [this](auto& session, ByteView output) { mirrors_.printed(session, output); },
      .resized =
          [this](auto& session, uint32_t columns, uint32_t rows) {
            sizes_[session] = {columns, rows};
            mirrors_.resized(session, columns, rows);
          },
      .ended =
          [this](auto& session, auto&) {
            sizes_.erase(session);
            mirrors_.ended(session);
            if (left_.erase(session)) changed();
            for (auto& [id, terminal] : all_)
              if (terminal->session_id == session) withdraw_input(*terminal);
          },
  });
}

Result<std::shared_ptr<void>> AgentTerminals::reserve(const std::string& agent_id) {
  // Places being opened count as well, so parallel calls can't pass the limit together: with 14
  // open terminals and 2 reservations, the next call fails. Terminals that the user took over no
  // longer count.
  size_t open = reserved_.count(agent_id);
  for (auto& [id, terminal] : all_) open += terminal->agent.id == agent_id && !terminal->taken_over;
  if (open >= most_of_one_agent)
    return fail(fmt::format("You already have {} terminals open. Close one with close_terminal.", open));
  auto place = reserved_.insert(agent_id);
  // A shared_ptr runs its deleter even for a null pointer, which makes this a plain guard. It
  // erases by iterator, as erasing by `agent_id` would free all places of this agent at once. The
  // guard must not outlive this object.
  return std::shared_ptr<void>(nullptr, [this, place](void*) { reserved_.erase(place); });
}

Task<> AgentTerminals::set_usual_size(std::string session_id) {
  if (!sizes_.contains(session_id))
    (void)co_await states_.terminals.resize(session_id, Screen::usual_columns, Screen::usual_rows);
}

Result<std::shared_ptr<AgentTerminal>> AgentTerminals::add(AgentTerminal terminal) {
  auto session = session_of(terminal);
  if (!session) return fail("The terminal's session ended before it could be used.");
  // No output can arrive before the mirror is attached below, so it misses none.
  terminal.mirror = std::make_shared<TerminalMirror>(back_end_);
  // `sizes_` holds columns first, but the mirror takes rows first. The size is set before the
  // replay so that the old output wraps at the session's present width.
  if (auto size = sizes_.find(terminal.session_id); size != sizes_.end())
    terminal.mirror->resize(size->second.second, size->second.first);
  for (auto& chunk : session->history().chunks()) terminal.mirror->replay(chunk);
  mirrors_.attach(terminal.session_id, terminal.mirror);
  terminal.confirmed = Clock::now();
  auto added = std::make_shared<AgentTerminal>(std::move(terminal));
  all_[added->id] = added;
  changed();
  return added;
}

Result<std::shared_ptr<AgentTerminal>> AgentTerminals::find(const std::string& id, const Agent& agent) const {
  auto found = all_.find(id);
  // Another agent's id gets the same answer as an unknown one, so the answer doesn't reveal that
  // it exists.
  if (found == all_.end() || found->second->agent.id != agent.id)
    return fail("No such terminal. Open one with open_terminal.");
  return found->second;
}

std::shared_ptr<sessions::Terminal> AgentTerminals::session_of(const AgentTerminal& terminal) const {
  return states_.sessions.find<sessions::Terminal>(terminal.session_id);
}

std::vector<AgentTerminalInfo> AgentTerminals::list() const {
  std::vector<AgentTerminalInfo> list;
  for (auto& [id, terminal] : all_) list.push_back(info_of(*terminal));
  for (auto& [session, info] : left_) list.push_back(info);
  return list;
}

void AgentTerminals::withdraw_input(const AgentTerminal& terminal) const {
  states_.approvals.withdraw([&](auto& approval) { return approval.terminalId == terminal.id; });
}

void AgentTerminals::remove(const std::string& id) {
  auto taken = all_.extract(id);
  if (!taken) return;
  withdraw_input(*taken.mapped());
  if (!taken.mapped()->taken_over) mirrors_.detach(taken.mapped()->session_id);
  taken.mapped()->mirror->end();
  changed();
}

bool AgentTerminals::take_over(const std::string& session_id) {
  if (left_.erase(session_id)) {
    changed();
    return true;
  }
  for (auto& [id, terminal] : all_) {
    if (terminal->session_id != session_id || terminal->taken_over) continue;
    terminal->taken_over = true;
    withdraw_input(*terminal);
    mirrors_.detach(session_id);
    terminal->mirror->end();
    changed();
    return true;
  }
  changed();  // the page that asked shows an old state
  return false;
}

void AgentTerminals::end(const std::function<bool(const AgentTerminal&)>& concerned) {
  std::vector<std::shared_ptr<AgentTerminal>> ended;
  for (auto& [id, terminal] : all_)
    if (concerned(*terminal)) ended.push_back(terminal);
  for (auto& terminal : ended) {
    // A session that has ended gets no entry in `left_`, as the event that would erase the entry
    // has already passed.
    if (!terminal->taken_over && !terminal->mirror->ended()) {
      auto& left = left_[terminal->session_id] = info_of(*terminal);
      left.takenOver = true;
      left.accessEnded = true;
    }
    remove(terminal->id);
    // Set only after `remove`, which wouldn't detach the mirror otherwise. Code that still holds
    // the terminal can see by it that the agent has lost it.
    terminal->taken_over = true;
  }
}

void AgentTerminals::sweep() {
  std::vector<std::string> over;
  for (auto& [id, terminal] : all_) {
    // The wait counts from the first sweep that sees the end, not from the end itself. If that
    // sweep runs at 12:00, one at 12:09 keeps the terminal and one at 12:10 removes it, unless the
    // agent has read everything before.
    if (terminal->mirror->ended() && terminal->ended_at == Clock::time_point())
      terminal->ended_at = Clock::now();
    bool waited = terminal->mirror->ended() && Clock::now() - terminal->ended_at >= keep_ended;
    if (terminal->taken_over || terminal->mirror->read_to_end() || waited) over.push_back(id);
  }
  for (auto& id : over) remove(id);
}

}  // namespace vostel::agents
