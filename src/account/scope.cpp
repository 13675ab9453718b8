#include "account/scope.h"

#include "account/held_database.h"
#include "account/key_manager.h"

namespace vostel::account {

Scope::~Scope() {
  while (!states_.empty()) states_.pop_back();
  ended_->notify_all();
}

Result<void> Scope::require_open() const {
  if (open_) return {};
  return fail("The signed-in account changed while this operation was running; its result was discarded");
}

Task<Result<Held>> Scope::hold() {
  auto lock = co_await keys_.lock();
  CO_TRY(require_open());
  co_return Held(std::move(lock), keys_);
}

Task<Result<HeldDatabase>> Scope::hold(cache::Cache& cache) {
  CO_TRY(co_await cache.require_available());
  co_return HeldDatabase(CO_TRY(co_await hold()), cache);
}

Task<> Scope::former_ended() { return keys_.former_scopes_ended(); }

Task<Result<void>> Scope::require_user(std::string user_id) {
  auto held = CO_TRY(co_await hold());
  CO_TRY(held->require_user(user_id));
  co_return Result<void>();
}

const std::string* Scope::user_id() const {
  return open_ && keys_.session() ? &keys_.session()->user_id : nullptr;
}

void Scope::spawn(Task<> task) {
  // The scope is the first parameter, so that it is destroyed after the task.
  rt::spawn(back_end_, [](std::shared_ptr<Scope>, Task<> task) -> Task<> {
    co_await std::move(task);
  }(shared_from_this(), std::move(task)));
}

void* Scope::find(const std::type_info& type) {
  if (type == typeid(Scope)) return this;
  for (auto& state : states_)
    if (state->type() == type) return state->address();
  return nullptr;
}

void Scope::close() {
  open_ = false;
  for (auto& state : states_) state->close();
}

}  // namespace vostel::account
