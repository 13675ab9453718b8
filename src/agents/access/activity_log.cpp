/*
 * Gathers the agents' actions in memory and moves them into the stored list in the background.
 * record() only queues an entry and starts write() if no writer runs; entries that arrive during a
 * load or save go out in the writer's next round. list(), removed() and clear() load the settings,
 * then take `working_`, then load the list, so they wait for a round in progress.
 */
#include "agents/access/activity_log.h"

#include "agents/rules/characters.h"
#include "base/log.h"
#include "rt/race.h"
#include "rt/threads.h"

namespace vostel::agents {
namespace {

constexpr Log log{"vostel_lib::agents"};

constexpr std::chrono::seconds longest_wait{2};  ///< for the last entries of the time before
constexpr size_t shown_whole = 500;  ///< characters; the cut length of entries without `truncated`

Task<Result<void>> save(std::shared_ptr<AgentStore> store, ActivityList list) {
  return rt::run_blocking([store, list = std::move(list)] { return store->save(list); });
}

}  // namespace

void ActivityLog::record(ActivityEntry entry) {
  fresh_.push_back(std::move(entry));
  if (!std::exchange(writing_, true)) scope_.spawn(write());
}

Task<Result<void>> ActivityLog::load() {
  if (list_) co_return Result<void>();
  // If the user has locked and unlocked the vault, the other log's last entries would be lost with the next
  // save.
  if (scope_.is_open()) co_await rt::within(longest_wait, scope_.former_ended());
  list_ = CO_TRY(co_await rt::run_blocking([store = settings_.store()] { return store->load_activity(); }));
  co_return Result<void>();
}

Task<> ActivityLog::write() {
  auto lock = co_await working_.lock();
  while (!fresh_.empty()) {
    auto saved = co_await load();
    // Taken after the load, so entries queued during it are included. Also taken when the load
    // failed: they are then dropped with the warning below, and the loop can end instead of
    // retrying forever.
    auto entries = std::exchange(fresh_, {});
    if (saved) {
      for (auto& entry : entries) list_->add(std::move(entry));
      events_.emit(agents_changed(), {});
      saved = co_await save(settings_.store(), *list_);
    }
    if (!saved) log.warn("[Agents] Could not save the activity log: {}", saved.error().text);
  }
  // Nothing suspends between the last check of `fresh_` and this line, so a later record() starts
  // a new writer.
  writing_ = false;
}

Task<Result<std::vector<ActivityEntry>>> ActivityLog::list() {
  CO_TRY(co_await settings_.load());
  auto lock = co_await working_.lock();
  CO_TRY(co_await load());
  std::vector<ActivityEntry> entries = list_->entries;
  for (auto& entry : entries)
    if (!entry.truncated) entry.truncated = shortened(entry.detail, shown_whole) != entry.detail;
  co_return entries;
}

Task<Result<std::optional<RemovedActivity>>> ActivityLog::removed() {
  CO_TRY(co_await settings_.load());
  auto lock = co_await working_.lock();
  CO_TRY(co_await load());
  co_return list_->removed;
}

Task<Result<void>> ActivityLog::clear() {
  CO_TRY(co_await settings_.load());
  auto lock = co_await working_.lock();
  CO_TRY(co_await load());
  // The empty list is saved first: if that fails, the list in memory stays as it was.
  CO_TRY(co_await save(settings_.store(), {}));
  list_ = ActivityList();
  events_.emit(agents_changed(), {});
  co_return Result<void>();
}

}  // namespace vostel::agents
