#pragma once

#include "account/scope.h"
#include "cache/cache.h"

namespace vostel::account {

/// The key manager's lock and the database, for commands that need both. The database is opened before the
/// lock is taken: opening it can take seconds, and all other callers would wait for the lock.
///
///     auto held = CO_TRY(co_await state.lock(cache));
///     auto* session = CO_TRY(held->require_user(userId));
///     auto rows = CO_TRY(co_await held.use(list_accounts));
class HeldDatabase final : public Held {
 public:
  HeldDatabase(Held held, cache::Cache& cache) : Held(std::move(held)), cache_(&cache) {}

  /// Works like the function of Cache.
  template <class Group>
  auto use(Group group) const {
    return cache_->use(std::move(group));
  }
  template <class Group>
  auto run(Group group) const {
    return cache_->run(std::move(group));
  }

 private:
  cache::Cache* cache_;
};

}  // namespace vostel::account
