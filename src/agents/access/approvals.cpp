/*
 * Keeps the requests of agents until the user answers, the time runs out or they are withdrawn.
 * ask() registers a request and waits in present(), which shows it whenever its agent isn't
 * paused. Each ending goes through settle(), which takes the request out of `pending_`, stores the
 * outcome and wakes the waiting coroutines through `changed`. Answers also feed note_answer(),
 * whose pauses hide an agent's requests until present() shows them again.
 */
#include "agents/access/approvals.h"

#include <algorithm>

#include "agents/rules/characters.h"
#include "base/clock.h"
#include "rt/race.h"

namespace vostel::agents {
namespace {

struct Resolved {
  std::string id;
};
BOOST_DESCRIBE_STRUCT(Resolved, (), (id))

const bridge::EventOf<Approval> approval_requested("agents://approval-requested");
const bridge::EventOf<Resolved> approval_resolved("agents://approval-resolved");

constexpr size_t longest_outline = 200;  ///< characters

/// Returns what pages show of a request in a single line.
Approval outline(const Approval& approval) {
  Approval line;
  line.id = approval.id;
  line.agentId = approval.agentId;
  line.agentName = approval.agentName;
  line.hostId = approval.hostId;
  line.hostName = approval.hostName;
  line.kind = approval.kind;
  line.detail = shortened(approval.detail, longest_outline);
  line.createdAt = approval.createdAt;
  line.expiresAt = approval.expiresAt;
  return line;
}

}  // namespace

/// Withdraws the request when its caller stops waiting.
class Approvals::Withdrawal {
 public:
  Withdrawal(Approvals& approvals, std::shared_ptr<Pending> pending)
      : approvals_(approvals), pending_(std::move(pending)) {}
  Withdrawal(const Withdrawal&) = delete;
  // Also runs after a normal end, where settle() finds the request gone and does nothing.
  ~Withdrawal() { approvals_.settle(pending_, {Outcome::Kind::withdrawn}); }

 private:
  Approvals& approvals_;
  std::shared_ptr<Pending> pending_;
};

Task<Result<Outcome>> Approvals::ask(Approval approval, std::function<bool()> grantable) {
  auto of_agent = [&](auto& entry) { return entry.second->approval.agentId == approval.agentId; };
  // Hidden requests count too. With 32 pending, the next one is turned down.
  if (std::ranges::count_if(pending_, of_agent) >= static_cast<ptrdiff_t>(most_of_one_agent))
    co_return fail(
        "Too many of your requests are already waiting for the user. Try again when some have been "
        "answered.");

  approval.id = new_id();
  approval.createdAt = now_ms();
  // The same limit bounds the wait below, and time spent hidden counts: by default, `expiresAt` is
  // 600000 ms after `createdAt`.
  approval.expiresAt = approval.createdAt + times_.limit.count();
  auto pending = std::make_shared<Pending>(executor_, std::move(approval), std::move(grantable));
  pending_.emplace(pending->approval.id, pending);
  Withdrawal withdrawal(*this, pending);
  // present() returns only once there is an outcome, and a timeout sets one here, so the outcome
  // can be dereferenced below.
  if (!co_await rt::within(times_.limit, present(pending))) settle(pending, {Outcome::Kind::timed_out});
  co_return std::move(*pending->outcome);
}

/// Shows the request whenever its agent isn't paused, until it has ended.
Task<> Approvals::present(std::shared_ptr<Pending> pending) {
  while (!pending->outcome) {
    auto pause = denials_[pending->approval.agentId].pause_ends - Clock::now();
    if (pause > Clock::duration::zero()) {
      // Ends early if the request is settled. Otherwise the loop checks again, since another
      // denial may have prolonged the pause.
      co_await rt::within(pause, settled(pending));
      continue;
    }
    // Each showing takes a new place, so a request that reappears after a pause moves behind those
    // that are already visible.
    pending->place = ++last_place_;
    events_.emit(approval_requested(), pending->approval);
    if (watchers_.announce) watchers_.announce(pending->approval);
    while (!pending->outcome && pending->place) co_await pending->changed.wait();
  }
}

void Approvals::hide(Pending& pending) {
  // A place of 0 sends present() back to its outer loop, where it waits out the pause, or ends if
  // there is an outcome.
  pending.place = 0;
  pending.changed.notify_all();
  if (watchers_.settled) watchers_.settled(pending.approval.id);
  events_.emit(approval_resolved(), Resolved{pending.approval.id});
}

void Approvals::note_answer(const std::string& agent, bool denied) {
  auto& denials = denials_[agent];
  if (!denied) {
    denials = {};
    return;
  }
  if (++denials.in_a_row < 2) return;
  auto pause = times_.first_pause;
  // With the default times, the second denial in a row pauses for 5 s, the third for 10, then 20
  // and 40; the sixth would give 80 and is cut to 60. The loop stops at the maximum, so a long
  // series can't overflow.
  for (int i = 2; i < denials.in_a_row && pause < times_.longest_pause; ++i) pause *= 2;
  denials.pause_ends = Clock::now() + std::min(pause, times_.longest_pause);
  for (auto& [id, other] : pending_)
    if (other->approval.agentId == agent && other->place) hide(*other);
}

bool Approvals::is_paused(const std::string& agent_id) const {
  auto denials = denials_.find(agent_id);
  return denials != denials_.end() && denials->second.pause_ends > Clock::now();
}

Task<> Approvals::settled(std::shared_ptr<Pending> pending) {
  while (!pending->outcome) co_await pending->changed.wait();
}

/// Only the first outcome counts.
void Approvals::settle(std::shared_ptr<Pending> pending, Outcome outcome) {
  // Refers into the request, which the `pending` parameter keeps alive after the map has let go of
  // it.
  auto& id = pending->approval.id;
  if (pending_.erase(id) == 0) return;
  pending->outcome = std::move(outcome);
  hide(*pending);
}

Result<std::shared_ptr<Approvals::Pending>> Approvals::find(const std::string& id) const {
  auto found = pending_.find(id);
  if (found == pending_.end()) return fail("This request is no longer open.");
  return found->second;
}

Result<void> Approvals::answer(const std::string& id, ApprovalAnswer answer) {
  auto pending = TRY(find(id));
  if (pending->approval.kind == ApprovalKind::sudoPassword && answer != ApprovalAnswer::deny)
    return fail("This request asks for the password.");
  // The cast relies on `once`, `always` and `deny` coming first in both enums, in the same order.
  settle(pending, {static_cast<Outcome::Kind>(answer)});
  // Must follow settle(): the answered request has then left `pending_`, so a pause that starts
  // here hides only the others.
  note_answer(pending->approval.agentId, answer == ApprovalAnswer::deny);
  return {};
}

Result<void> Approvals::answer_password(const std::string& id, SecureString password) {
  if (password.empty()) return fail("Enter the password first.");
  // The explicit length is needed because the null character would otherwise end the set. A
  // rejected password leaves the request open for another try.
  if (password.view().find_first_of(std::string_view("\n\r\0", 3)) != std::string_view::npos)
    return fail("The password contains a line break, which sudo cannot read.");
  auto pending = TRY(find(id));
  if (pending->approval.kind != ApprovalKind::sudoPassword)
    return fail("This request does not ask for a password.");
  settle(pending, {Outcome::Kind::password, std::move(password)});
  note_answer(pending->approval.agentId, false);
  return {};
}

void Approvals::withdraw(const std::function<bool(const Approval&)>& concerned) {
  withdraw_pending([&](auto& pending) { return concerned(pending.approval); });
}

void Approvals::withdraw_ungrantable() {
  withdraw_pending([](auto& pending) { return !pending.grantable(); });
}

void Approvals::withdraw_pending(const std::function<bool(const Pending&)>& concerned) {
  // Collected first, because settle() erases from `pending_` and would invalidate the iterator of
  // a loop over it.
  std::vector<std::shared_ptr<Pending>> taken;
  for (auto& [id, pending] : pending_)
    if (concerned(*pending)) taken.push_back(pending);
  for (auto& pending : taken) settle(pending, {Outcome::Kind::withdrawn});
}

std::vector<Approval> Approvals::open() const {
  // `pending_` is sorted by id; this map sorts by place, which gives the order of appearance.
  std::map<uint64_t, const Approval*> shown;
  for (auto& [id, pending] : pending_)
    if (pending->place) shown.emplace(pending->place, &pending->approval);
  std::vector<Approval> approvals;
  for (auto& [place, approval] : shown)
    approvals.push_back(approvals.empty() ? *approval : outline(*approval));
  return approvals;
}

}  // namespace vostel::agents
