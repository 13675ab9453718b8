/*
 * Opens the cache database and falls back step by step when that fails. Leftover files are
 * recovered first. A corrupt file is then rebuilt from its readable pages, and if that meets
 * corruption too, it is set aside and a new database takes its place. A database that opens
 * normally is rid of removed accounts, rebuilt if its schema is old, and otherwise given the rows
 * that older copies still hold. rebuild_damaged repeats the mending for a connection already in
 * use.
 */
#include "base/log.h"
#include "cache/account_rows.h"
#include "cache/connection.h"
#include "cache/files.h"
#include "cache/rebuild.h"
#include "cache/salvage.h"
#include "cache/schema.h"

namespace vostel::cache {
namespace {

constexpr Log log{"vostel_lib::cache::connection"};

/// A copy that became the live database again may contain accounts that were removed since.
CacheResult<void> purge_removed_accounts(Database& db, const fs::path& path) {
  // Without a note there is nothing to do, a readable note names the accounts to delete, and an
  // unreadable one is logged and dropped below. If a deletion fails, the function returns before
  // the file is removed, so the next open finds the note again.
  auto note = load_pending_note(path);
  if (note && !*note) return {};
  if (note) {
    for (auto& user_id : static_cast<std::vector<std::string>&>((*note)->removedAccounts))
      TRY(delete_account_rows(db, user_id));
  } else {
    log.error("[CacheConnection] Cannot read which accounts were removed since {} was set aside: {}",
              path.string(), note.error().text);
  }
  std::error_code ignored;
  fs::remove(beside(path, ".pending"), ignored);
  return {};
}

/// Builds a new database from the readable pages of a damaged one, which is set aside.
CacheResult<std::pair<Database, CacheOpenReport>> rebuild_from_damaged(const fs::path& path,
                                                                       const crypto::DeviceKeys& keys) {
  // The read_out mark lets rebuild_cache accept a source with damaged pages. It also goes into the
  // note of the copy that is set aside, so that the copy is kept.
  MendedCopy mended(path);
  auto rebuilt = TRY(rebuild_cache(TRY(mended.open(keys)), path, keys, {std::string(read_out)}));
  prune_read_out_copies(path);
  rebuilt.second.damaged = true;
  return rebuilt;
}

}  // namespace

CacheResult<CacheConnection> CacheConnection::open(const fs::path& path, DeviceKeys keys,
                                                   BeginState begin_state) {
  log.info("[CacheConnection] Opening device-scoped encrypted database at {}", path.string());
  bool was_emptied = is_emptied(path);
  TRY(recover_cache_files(path));

  // Must be asked before opening, since Mode::create can make the file.
  bool existed = there(path);
  // Moves keys and begin_state away, so it may run once, as the last step of a path. *keys can't
  // be used afterwards.
  auto made = [&](Database db, CacheOpenReport report) {
    return CacheConnection(path, std::move(keys), std::move(begin_state), std::move(db), std::move(report));
  };
  auto db = open_encrypted_connection(path, *keys, Database::Mode::create);
  if (!db) {
    if (!existed || db.error().kind != Kind::CorruptionDetected) return std::unexpected(db.error());
    log.warn("[CacheConnection] Failed to open database ({}), attempting recovery...",
             db.error().description());
    auto rebuilt = rebuild_from_damaged(path, *keys);
    if (rebuilt) return made(std::move(rebuilt->first), std::move(rebuilt->second));
    // For example, the disk is full: the database stays where it is, and the next start tries again.
    if (rebuilt.error().kind != Kind::CorruptionDetected) return std::unexpected(rebuilt.error());
    log.warn("[CacheConnection] Key mismatch detected - setting database aside and recreating.");
    auto kept = TRY(set_aside_cache_files(path));
    if (kept) log.warn("[CacheConnection] Unreadable database kept at {}", kept->string());
    auto fresh = TRY(open_encrypted_connection(path, *keys, Database::Mode::create));
    log.info("[CacheConnection] Database recovered successfully");
    // If the key was missing before and is available again, older copies can be read now.
    auto left_out = take_in_rows_left_behind(fresh, path, *keys);
    return made(std::move(fresh),
                {.replaced = true, .left_out = std::move(left_out), .unreadable = std::move(kept)});
  }

  // Comes before the schema check, so that a rebuild doesn't carry rows of removed accounts into
  // the new file.
  TRY(purge_removed_accounts(*db, path));
  if (TRY(cache_predates_schema(*db))) {
    log.warn("[CacheConnection] Cache predates the current schema - rebuilding it");
    auto rebuilt = rebuild_cache(std::move(*db), path, *keys);
    if (!rebuilt && rebuilt.error().kind == Kind::CorruptionDetected)
      rebuilt = rebuild_from_damaged(path, *keys);
    if (!rebuilt) return std::unexpected(rebuilt.error());
    return made(std::move(rebuilt->first), std::move(rebuilt->second));
  }
  auto left_out = take_in_rows_left_behind(*db, path, *keys);
  return made(std::move(*db), {.replaced = was_emptied, .left_out = std::move(left_out)});
}

CacheResult<void> CacheConnection::rebuild_damaged() {
  log.error("[CacheConnection] The database is damaged; rebuilding it from what is left");
  // The rebuild moves the file at path_ away, so it must be closed first. If the rebuild or
  // prepare() fails, db_ stays empty.
  db_.reset();
  auto [rebuilt, report] = TRY(rebuild_from_damaged(path_, *keys_));
  db_ = std::move(rebuilt);
  report_ = std::move(report);
  auto prepared = prepare();
  if (!prepared) db_.reset();
  return prepared;
}

}  // namespace vostel::cache
