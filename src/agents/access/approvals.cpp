#include "agents/access/approvals.h"

#include <algorithm>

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

}  // namespace

/// Withdraws the request when its caller stops waiting.
class Approvals::Withdrawal {
 public:
  Withdrawal(Approvals& approvals, std::shared_ptr<Pending> pending)
      : approvals_(approvals), pending_(std::move(pending)) {}
  Withdrawal(const Withdrawal&) = delete;
  ~Withdrawal() { approvals_.settle(pending_, {Outcome::Kind::withdrawn}); }

 private:
  Approvals& approvals_;
  std::shared_ptr<Pending> pending_;
};

Task<Result<Outcome>> Approvals::ask(Approval approval, std::function<bool()> grantable) {
  auto of_agent = [&](auto& entry) { return entry.second->approval.agentId == approval.agentId; };
  if (std::ranges::count_if(pending_, of_agent) >= static_cast<ptrdiff_t>(most_of_one_agent))
    co_return fail(
        "Too many of your requests are already waiting for the user. Try again when some have been "
        "answered.");

  approval.id = new_id();
  approval.createdAt = now_ms();
  approval.expiresAt = approval.createdAt + limit_.count();
  auto pending = std::make_shared<Pending>(executor_, std::move(approval), std::move(grantable));
  pending_.emplace(pending->approval.id, pending);
  Withdrawal withdrawal(*this, pending);
  events_.emit(approval_requested(), pending->approval);
  if (watchers_.announce) watchers_.announce(pending->approval);
  if (!co_await rt::within(limit_, settled(pending))) settle(pending, {Outcome::Kind::timed_out});
  co_return std::move(*pending->outcome);
}

Task<> Approvals::settled(std::shared_ptr<Pending> pending) {
  while (!pending->outcome) co_await pending->changed.wait();
}

/// Only the first outcome counts.
void Approvals::settle(std::shared_ptr<Pending> pending, Outcome outcome) {
  auto& id = pending->approval.id;
  if (pending_.erase(id) == 0) return;
  pending->outcome = std::move(outcome);
  pending->changed.notify_all();
  if (watchers_.settled) watchers_.settled(id);
  events_.emit(approval_resolved(), Resolved{id});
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
  settle(pending, {static_cast<Outcome::Kind>(answer)});
  return {};
}

Result<void> Approvals::answer_password(const std::string& id, SecureString password) {
  if (password.view().find_first_of(std::string_view("\n\r\0", 3)) != std::string_view::npos)
    return fail("The password contains a line break, which sudo cannot read.");
  auto pending = TRY(find(id));
  if (pending->approval.kind != ApprovalKind::sudoPassword)
    return fail("This request does not ask for a password.");
  settle(pending, {Outcome::Kind::password, std::move(password)});
  return {};
}

void Approvals::withdraw(const std::function<bool(const Approval&)>& concerned) {
  withdraw_pending([&](auto& pending) { return concerned(pending.approval); });
}

void Approvals::withdraw_ungrantable() {
  withdraw_pending([](auto& pending) { return !pending.grantable(); });
}

void Approvals::withdraw_pending(const std::function<bool(const Pending&)>& concerned) {
  std::vector<std::shared_ptr<Pending>> taken;
  for (auto& [id, pending] : pending_)
    if (concerned(*pending)) taken.push_back(pending);
  for (auto& pending : taken) settle(pending, {Outcome::Kind::withdrawn});
}

std::vector<Approval> Approvals::open() const {
  std::vector<Approval> approvals;
  for (auto& [id, pending] : pending_) approvals.push_back(pending->approval);
  std::ranges::sort(approvals, {}, [](auto& one) { return std::pair(one.createdAt, one.id); });
  return approvals;
}

}  // namespace vostel::agents
