/*
 * Holds the account's agent settings in memory and works out from them what agents may do. load()
 * reads them from the disk once; change() edits a copy, saves it and then puts it in place. Both
 * work on the documents under working_, and ask the scope again after waiting, because the account
 * may have closed meanwhile. shares() and share_of() give what the user has set, and in_force()
 * passes that through the limits of teams.
 */
#include "agents/access/settings.h"

#include "agents/mcp/agent_port.h"
#include "rt/threads.h"

namespace vostel::agents {

Task<Result<void>> AgentSettings::load() {
  CO_TRY(scope_.require_open());
  if (documents_) co_return Result<void>();
  auto lock = co_await working_.lock();
  // Another caller may have finished loading while this one waited for the lock.
  if (documents_) co_return Result<void>();
  if (!scope_.user_id()) co_return fail(std::string(locked_text));
  auto user_id = *scope_.user_id();
  auto keys = co_await device_keys_.get();
  if (!keys) co_return fail("This device's keys are not ready.");
  auto store = std::make_shared<AgentStore>(folder_, user_id, **keys);
  auto loaded = CO_TRY(co_await rt::run_blocking([store] { return store->load(); }));
  // If the account was closed during the read, storing the documents now would bring back what
  // close() has dropped.
  CO_TRY(scope_.require_open());
  store_ = std::move(store);
  documents_ = std::move(loaded);
  co_return Result<void>();
}

const Documents* AgentSettings::get() const { return documents_ ? &*documents_ : nullptr; }

template <class Document>
Task<Result<void>> AgentSettings::change(std::function<Result<bool>(Document&)> change) {
  // load() locks working_ itself, so it must be over before the lock is taken here.
  CO_TRY(co_await load());
  auto lock = co_await working_.lock();
  CO_TRY(scope_.require_open());
  auto place = [this]() -> Document& {
    if constexpr (std::same_as<Document, AgentAccess>)
      return documents_->access;
    else
      return documents_->grants;
  };
  // Copied under the lock, so that of two simultaneous changes the second starts from the result
  // of the first and doesn't undo it. The blocking pool shares ownership of the copy.
  auto changed = std::make_shared<Document>(place());
  if (!CO_TRY(change(*changed))) co_return Result<void>();
  CO_TRY(co_await rt::run_blocking(
      [store = store_, changed]() -> Result<void> { return store->save(std::as_const(*changed)); }));
  CO_TRY(scope_.require_open());
  place() = std::move(*changed);
  events_.emit(agents_changed(), {});
  co_return Result<void>();
}
// The template's body is in this source file, so each document type that callers elsewhere use
// needs an instantiation here.
template Task<Result<void>> AgentSettings::change(std::function<Result<bool>(AgentAccess&)>);
template Task<Result<void>> AgentSettings::change(std::function<Result<bool>(AgentGrants&)>);

Shares AgentSettings::shares() const { return documents_ ? sharing().all() : Shares(); }

Shares AgentSettings::in_force() const {
  auto all = shares();
  for (auto& [host, share] : all) share = teams_.in_force(std::move(share));
  return all;
}

std::optional<EffectiveShare> AgentSettings::share_of(const std::string& host) const {
  return documents_ ? sharing().share_of(host) : std::nullopt;
}

std::optional<EffectiveShare> AgentSettings::in_force(const std::string& host) const {
  auto share = share_of(host);
  return share ? std::optional(teams_.in_force(std::move(*share))) : std::nullopt;
}

Result<void> AgentSettings::check(const Agent& agent) const {
  TRY(scope_.require_open());
  if (!documents_) return fail(std::string(locked_text));
  if (!documents_->access.enabled) return fail("AI agents are switched off in vostel.");
  // Looks in the current list of keys, so an agent whose call began before its key was removed
  // fails here too.
  if (!std::ranges::count(documents_->access.keys, agent.id, &AgentKey::id))
    return fail("This access key was revoked in vostel.");
  return {};
}

void AgentSettings::close() {
  documents_.reset();
  tree_.reset();
  teams_ = {};
}

}  // namespace vostel::agents
