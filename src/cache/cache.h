#pragma once

#include "cache/connection.h"
#include "rt/mutex.h"
#include "rt/threads.h"

namespace vostel::cache {

/// The state of the database, as reported to the pages.
enum class CacheInitStatus {
  ready,
  recovered_from_reset,  ///< open, but new or incomplete: needs a full synchronization
  degraded,              ///< could not be opened; the program runs without it
};
BOOST_DESCRIBE_ENUM(CacheInitStatus, ready, recovered_from_reset, degraded)

/// What the database needs from the device that it is stored on.
struct Device {
  std::function<Task<CacheResult<DeviceKeys>>()> keys;
  /// Adds the rows that a new database must have from the start.
  std::function<CacheResult<void>(Database&, const crypto::DeviceKeys&)> prepare_new;
};

/// The database in which the back end and the pages store their rows. It is opened on first use.
///
/// Callers pass a group of statements. Groups run one after another on the blocking pool, so no other
/// statement runs between those of a group:
///
///     auto accounts = CO_TRY(co_await cache.use([](Database& db, const crypto::DeviceKeys& keys) {
///       return list_accounts(db, keys);
///     }));
///
/// A group returns a CacheResult, takes the keys only if it needs them, and owns its captures. If it leaves a
/// transaction open or throws, the transaction is rolled back.
///
/// Used on the back end's thread.
class Cache {
 public:
  /// `folder` contains `cache.db`.
  Cache(const fs::path& folder, Device device);

  /// Opens the database unless it is open. Retries for 3 seconds if that fails.
  Task<Result<CacheInitStatus>> init();

  /// For commands that need the database: opens it, or fails if that isn't possible.
  Task<Result<void>> require_available();

  bool is_open() const { return open_ != nullptr; }
  /// Where the previous database is, if this device could not read it when it was opened.
  std::optional<fs::path> unreadable_database() const {
    return open_ ? open_->report().unreadable : std::nullopt;
  }
  fs::path folder() const { return path_.parent_path(); }

  /// Opens the database if necessary, and runs a group on it.
  template <class Group>
  auto use(Group group) -> Task<Result<typename GroupResult<Group>::value_type>> {
    auto result = std::make_shared<std::optional<GroupResult<Group>>>();
    return use_for(result, with_result(std::move(group), result));
  }

  /// Runs a group if the database is open.
  template <class Group>
  auto run(Group group) -> Task<GroupResult<Group>> {
    auto result = std::make_shared<std::optional<GroupResult<Group>>>();
    return run_for(result, with_result(std::move(group), result));
  }

  /// Deletes the local data if the database is open: everything, or only the account's rows when other
  /// accounts have rows, too. Returns true when everything was deleted.
  Task<Result<bool>> wipe(std::optional<std::string> user_id);

  /// Deletes all rows of an account, in the database and in the copies that were set aside.
  Task<Result<void>> remove_account(std::string user_id);

 private:
  // One coroutine for each type of result, not for each group: coroutines take long to compile.
  using AnyGroup = std::move_only_function<void(CacheConnection&)>;
  template <class Group, class Kept>
  static AnyGroup with_result(Group group, Kept result) {
    return [group = std::move(group), result = std::move(result)](CacheConnection& open) mutable {
      result->emplace(open.with_cache_db(group));
    };
  }
  template <class T>
  Task<Result<T>> use_for(std::shared_ptr<std::optional<CacheResult<T>>> result, AnyGroup group) {
    CO_TRY(co_await require_available());
    if (!open_) co_return fail("Cache not initialized");
    co_await run_on_open(std::move(group));
    co_return with_error(std::move(**result), [](const CacheError& error) { return Error(error); });
  }
  template <class T>
  Task<CacheResult<T>> run_for(std::shared_ptr<std::optional<CacheResult<T>>> result, AnyGroup group) {
    if (!open_) co_return std::unexpected(not_open());
    co_await run_on_open(std::move(group));
    co_return std::move(**result);
  }
  Task<> run_on_open(AnyGroup group);

  /// Runs work on the blocking pool after all work that was queued before.
  template <class Work>
  Task<std::invoke_result_t<Work>> in_turn(Work work) {
    return rt::run_in_turn(turn_, std::move(work));
  }

  static CacheError not_open();
  CacheInitStatus status() const;
  Task<std::shared_ptr<CacheConnection>> open_patiently(DeviceKeys keys);
  CacheResult<void> remove_rows_of(Database& db, const std::string& user_id);

  fs::path path_;
  Device device_;
  rt::Mutex opening_;  ///< also held while the files are deleted
  uint64_t failed_attempts_ = 0;
  rt::Executor turn_;
  std::shared_ptr<CacheConnection> open_;
};

}  // namespace vostel::cache
