/*
 * Opens the local cache database, repairs or replaces it when it is corrupt, and deletes an
 * account's rows or the whole cache. The opened connection is shared through open_, which init()
 * sets as its last step and wipe() clears once the connection is closed. Both hold the opening_
 * lock while they change it, so an opening and a wipe can't overlap. Database and file work is
 * queued through in_turn(), away from the coroutine that waits for it. A cache that can't be
 * opened is reported as degraded, not as an error.
 */
#include "cache/cache.h"

#include <fmt/ranges.h>

#include "base/log.h"
#include "cache/account_rows.h"
#include "cache/files.h"
#include "cache/schema.h"

namespace vostel::cache {
namespace {

constexpr Log log{"vostel_lib::cache::commands"};

// One entry per attempt: the first starts at once, and the others wait 1 and 2 seconds.
constexpr std::chrono::milliseconds pauses_before_attempts[] = {
    std::chrono::milliseconds(0), std::chrono::milliseconds(1000), std::chrono::milliseconds(2000)};

}  // namespace

// turn_ is a strand on the blocking pool: work queued there runs one piece after another, without
// blocking the calling thread.
Cache::Cache(const fs::path& folder, Device device)
    : path_(database_path(folder)),
      device_(std::move(device)),
      turn_(rt::asio::make_strand(rt::blocking_pool().get_executor())) {}

CacheError Cache::not_open() {
  log.error("[CacheCommands] Cache not initialized");
  return {Kind::InvalidState, "Cache not initialized. Call cache_init first."};
}

// Needs an open cache. The lambda takes the connection and the group as parameters, not captures,
// because a coroutine keeps its parameters in its own frame while the lambda object is gone after
// this statement. The connection thus stays alive even if open_ is reset meanwhile.
Task<> Cache::run_on_open(AnyGroup group) {
  return rt::on(turn_, [](std::shared_ptr<CacheConnection> open, AnyGroup group) -> Task<> {
    group(*open);
    co_return;
  }(open_, std::move(group)));
}

CacheInitStatus Cache::status() const {
  return open_->report().lost_rows() ? CacheInitStatus::recovered_from_reset : CacheInitStatus::ready;
}

Task<Result<CacheInitStatus>> Cache::init() {
  log.info("[CacheCommands] Initializing device-scoped cache");
  std::optional<rt::Mutex::Lock> lock;
  // Must be read before waiting for the lock. If two calls arrive at count 0 and the first fails,
  // the second wakes up, sees 1 and returns degraded, instead of going through all the pauses
  // again.
  uint64_t failed_before = failed_attempts_;
  if (!open_) lock = co_await opening_.lock();
  // The attempt that this call has waited for failed. It counts as its own.
  if (!open_ && failed_attempts_ != failed_before) co_return CacheInitStatus::degraded;
  // Checked again after the wait, because the call that held the lock may have opened the cache.
  if (open_) {
    log.info("[CacheCommands] Cache already initialized");
    co_return status();
  }
  if (auto made = make_private_folder(path_.parent_path()); !made)
    co_return fail("Failed to create app data dir: " + made.error().reason);

  // An error returned from here, or from the folder or schema steps, doesn't raise
  // failed_attempts_. A call that waits for the lock then makes its own attempt.
  auto keys = CO_TRY(co_await device_.keys());
  auto connection = co_await open_patiently(keys);
  if (!connection) {
    ++failed_attempts_;
    co_return CacheInitStatus::degraded;
  }

  const CacheOpenReport& report = connection->report();
  if (report.lost_rows()) {
    log.warn(
        "[CacheCommands] cache_init: the cache does not hold everything it held before: CacheOpenReport {{ "
        "replaced: {}, rebuilt: {}, left_out: {} }}",
        report.replaced, report.rebuilt, report.left_out);
  }
  // Prepares the schema before open_ is set, so that no other call can use a connection whose
  // tables aren't ready. If this fails, the connection is dropped and a later init() starts over.
  auto prepared = co_await in_turn(
      [&] { return connection->with_cache_db([&](Database&) { return connection->prepare(); }); });
  if (!prepared)
    co_return fail("Failed to initialize schema: " + prepared.error().user_text(),
                   prepared.error().description());
  open_ = std::move(connection);
  log.info("[CacheCommands] Cache initialized successfully");
  co_return status();
}

// Returns null if the cache can't be opened. Tries three times, then starts with a new database
// only if the last error was corruption.
Task<std::shared_ptr<CacheConnection>> Cache::open_patiently(DeviceKeys keys) {
  auto open = [this, keys]() -> CacheResult<std::shared_ptr<CacheConnection>> {
    return std::make_shared<CacheConnection>(TRY(CacheConnection::open(path_, keys, device_.prepare_new)));
  };
  // This placeholder isn't logged, as the first attempt has no pause and a failure replaces it
  // before the second.
  CacheError last{Kind::ConnectionFailed, "(no prior attempt)"};
  int attempt = 0;
  for (auto pause : pauses_before_attempts) {
    if (pause.count() > 0) {
      log.warn("[CacheCommands] cache_init: attempt {} failed ({}), retrying in {}ms...", attempt,
               last.description(), pause.count());
      co_await rt::sleep_for(pause);
    }
    ++attempt;
    auto opened = co_await in_turn(open);
    if (opened) co_return std::move(*opened);
    last = std::move(opened.error());
    log.warn("[CacheCommands] cache_init: attempt {} failed: {}", attempt, last.description());
  }

  // Only the last attempt's error counts. With any other kind the files may still be good, so they
  // stay where they are for a later init().
  if (last.kind != Kind::CorruptionDetected) {
    log.error(
        "[CacheCommands] cache_init: the cache could not be opened ({}); leaving it in place — entering "
        "degraded mode",
        last.description());
    co_return nullptr;
  }
  log.warn("[CacheCommands] cache_init: all retries failed ({}), attempting set aside + recreate",
           last.description());
  // A failure here is only logged. Opening is tried once more anyway, and the report then names no
  // kept copy.
  auto kept = co_await in_turn([this] { return set_aside_cache_files(path_); });
  if (!kept)
    log.error("[CacheCommands] cache_init: failed to set cache files aside: {}", kept.error().description());
  else if (*kept)
    log.warn("[CacheCommands] cache_init: old cache kept at {}", (*kept)->string());

  auto fresh = co_await in_turn(open);
  if (!fresh) {
    log.error("[CacheCommands] cache_init: set aside + recreate also failed: {} — entering degraded mode",
              fresh.error().description());
    log.error("[CacheCommands] cache_init: entering DEGRADED MODE (no offline cache)");
    co_return nullptr;
  }
  (*fresh)->set_replaced(kept ? *kept : std::nullopt);
  log.warn("[CacheCommands] cache_init: recovered from reset, full sync required");
  co_return std::move(*fresh);
}

// Opens the cache on first use. A cache that was recovered from a reset counts as available;
// errors from init() are passed on unchanged.
Task<Result<void>> Cache::require_available() {
  if (open_) co_return Result<void>();
  if (CO_TRY(co_await init()) == CacheInitStatus::degraded) co_return fail("Cache unavailable");
  co_return Result<void>();
}

// If the removal can't be noted, this returns before any row is deleted.
CacheResult<void> Cache::remove_rows_of(Database& db, const std::string& user_id) {
  // Must come first: otherwise rows from a copy could be restored later.
  TRY(note_account_removal(path_, user_id));
  return delete_account_rows(db, user_id);
}

Task<Result<void>> Cache::remove_account(std::string user_id) {
  return use([this, user_id = std::move(user_id)](Database& db) { return remove_rows_of(db, user_id); });
}

// Returns true only if the cache files were deleted. False means that the cache stays, with the
// named account's rows removed or, if none was named, with nothing removed.
Task<Result<bool>> Cache::wipe(std::optional<std::string> user_id) {
  auto lock = co_await opening_.lock();
  if (!open_) co_return fail("Cache not initialized; nothing was deleted");

  // Decides and deletes in one step, so that no rows can be added in between.
  auto wiped = co_await in_turn([this, user_id, open = open_]() -> CacheResult<bool> {
    // Rows in copies that were set aside count as well, since deleting everything could take
    // another account's data with it.
    auto scope = TRY(open->with_cache_db(
        [&](Database& db) { return decide_wipe_scope(db, user_id, set_aside_copies_hold_rows(path_)); }));
    switch (scope) {
      case WipeScope::NothingNamed:
        log.warn(
            "[CacheCommands] cache_wipe_local_data: accounts still have rows in the cache and none was "
            "named; "
            "nothing removed");
        return false;
      case WipeScope::NamedAccountOnly: {
        log.warn(
            "[CacheCommands] cache_wipe_local_data: another account still has rows in the cache or set "
            "aside; "
            "removing only the deleted account's");
        // user_id has a value here, because decide_wipe_scope() returns NamedAccountOnly only if
        // one was given.
        TRY(open->with_cache_db([&](Database& db) { return remove_rows_of(db, *user_id); }));
        return false;
      }
      case WipeScope::WholeCache:
        break;
    }
    // Closes the database before its files are deleted, so that this connection no longer uses
    // them. It stays closed even if the deletion fails.
    open->close();
    auto deleted = delete_cache_files(path_);
    if (deleted) return true;
    log.error("[CacheCommands] cache_wipe_local_data: failed to delete cache files: {}",
              deleted.error().description());
    return std::unexpected(deleted.error());
  });
  // Must come before the error is returned. After a failed deletion the connection is closed too,
  // and if open_ kept it, init() would report the cache as already initialized instead of opening
  // it again.
  if (!open_->is_open()) open_ = nullptr;
  if (!wiped) co_return std::unexpected(Error(wiped.error()));
  if (!*wiped) co_return false;
  log.info("[CacheCommands] cache_wipe_local_data: local cache removed");
  co_return true;
}

}  // namespace vostel::cache
