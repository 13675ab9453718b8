/*
 * Moves the rows that the server can't give back from old database files into a new or live one.
 * rebuild_cache reads them, builds a complete file beside the old one, sets the old one aside with
 * a note of the groups that weren't carried, and puts the new file in its place. The old file
 * isn't deleted until the new one has been opened there. take_in_rows_left_behind continues from
 * such notes: it tries the listed groups again, updates the note, and deletes a copy that has
 * nothing left to give.
 */
#include "cache/rebuild.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <ranges>

#include "base/log.h"
#include "cache/salvage.h"
#include "cache/schema.h"

namespace vostel::cache {
namespace {

constexpr Log log{"vostel_lib::cache::connection"};

// Stands for all groups of a copy, for when its rows or its note couldn't be read.
constexpr std::string_view everything = "*";
/// An earlier version wrote this into the note of a damaged copy that it couldn't read completely.
constexpr std::string_view damaged_pages = "damaged pages";

bool holds(const std::vector<std::string>& names, std::string_view name) {
  return std::ranges::find(names, name) != names.end();
}
void add_once(std::vector<std::string>& names, std::string_view name) {
  if (!holds(names, name)) names.emplace_back(name);
}

CacheResult<void> flush_file(const fs::path& file) {
  int descriptor = ::open(file.c_str(), O_RDONLY | O_CLOEXEC);
  bool flushed = descriptor >= 0 && ::fsync(descriptor) == 0;
  // Taken before close, which may change errno.
  std::string reason = std::strerror(errno);
  if (descriptor >= 0) ::close(descriptor);
  if (!flushed) return refuse(Kind::OperationFailed, "Failed to flush the new cache: " + reason);
  return {};
}

/// Carries the rows and returns the groups that could not be carried.
CacheResult<std::vector<std::string>> fill(Database& fresh, const CacheResult<CarriedRows>& rows) {
  // Unreadable rows don't stop the rebuild: the new cache begins without them, and the mark makes
  // a later start try the whole copy again.
  if (!rows) {
    log.error(
        "[CacheConnection] Could not read the rows the server cannot give back out of the old cache: {}",
        rows.error().description());
    return std::vector{std::string(everything)};
  }
  std::vector<std::string> left_out;
  if (rows->empty()) return left_out;
  auto report = TRY(restore_device_rows(fresh, *rows, CarryMode::rebuild));
  log.info("[CacheConnection] Carried {} row(s) the server cannot give back into the new cache",
           report.restored);
  for (auto& [group, error] : report.not_carried) {
    log.error("[CacheConnection] Could not carry the {} into the new cache: {}", group, error.description());
    left_out.push_back(group);
  }
  return left_out;
}

/// Builds the complete new file. Afterwards it has no journal and is on the disk.
CacheResult<std::vector<std::string>> build(const fs::path& rebuild, const CacheResult<CarriedRows>& rows,
                                            const crypto::DeviceKeys& keys) {
  std::vector<std::string> left_out;
  {
    // The block closes the database before its file is flushed.
    auto fresh = TRY(open_encrypted_connection(rebuild, keys, Database::Mode::create));
    TRY(initialize_schema(fresh));
    left_out = TRY(fill(fresh, rows));
    TRY(write_entry_wraps_bound_marker(fresh));
    // Brings the journal's content into the main file and leaves WAL mode, so that this one file
    // is complete and can be moved alone.
    if (auto finished = fresh.batch("PRAGMA wal_checkpoint(TRUNCATE); PRAGMA journal_mode = DELETE;");
        !finished)
      return std::unexpected(finished.error().as("Failed to finish the new cache"));
  }
  TRY(flush_file(rebuild));
  return left_out;
}

/// Moves the old database back after replacing it has failed halfway.
std::unexpected<CacheError> put_old_cache_back(const fs::path& copy, const fs::path& db,
                                               std::string message) {
  std::error_code error, ignored;
  fs::rename(copy, db, error);
  // SQLite finds these files by the database's name, so they have to go back with it.
  for (auto suffix : {"-wal", "-shm"})
    if (there(beside(copy, suffix))) fs::rename(beside(copy, suffix), beside(db, suffix), ignored);
  // The new file is deleted only once the old one is back. The note below goes only when the copy
  // is gone: if the rename failed, the copy stays and still needs it.
  if (!error) remove_database_files(rebuild_path(db));
  if (!there(copy)) fs::remove(beside(copy, ".pending"), ignored);
  return refuse(Kind::OperationFailed, std::move(message));
}

/// Removes the rows of accounts that were removed after the copy was set aside.
void drop_accounts(CarriedRows& rows, const std::vector<std::string>& removed) {
  for (auto& group : rows.groups) {
    bool is_metadata = group.table == "cache_metadata";
    // If a table has both columns, cacheOwnerUserId comes before userId. A group without a
    // matching column is left as it is.
    auto column = std::ranges::find(group.columns, is_metadata ? "key" : "cacheOwnerUserId");
    if (column == group.columns.end()) column = std::ranges::find(group.columns, "userId");
    if (column == group.columns.end()) continue;
    size_t at = static_cast<size_t>(column - group.columns.begin());
    std::erase_if(group.rows, [&](auto& row) {
      auto* text = std::get_if<std::string>(&row[at]);
      if (!text) return false;
      std::string_view owner = *text;
      if (is_metadata) {  // "family:account" or "family:account:more"
        // "family:u1:more" becomes "u1:more" and then "u1". A key without a colon names no account
        // and is kept.
        size_t colon = owner.find(':');
        if (colon == owner.npos) return false;
        owner.remove_prefix(colon + 1);
        owner = owner.substr(0, owner.find(':'));
      }
      return holds(removed, owner);
    });
  }
  std::erase_if(rows.groups, [](auto& group) { return group.rows.empty(); });
}

struct ReadCopy {
  CarriedRows rows;
  bool damaged = false;
};

CacheResult<ReadCopy> read_copy(const fs::path& copy, const crypto::DeviceKeys& keys) {
  {
    auto from = open_to_read_out(copy, keys);
    // Corruption leads on to mending below; other errors go back to the caller.
    if (!from && from.error().kind != Kind::CorruptionDetected) return std::unexpected(from.error());
    if (from) {
      auto rows = read_carried_rows(*from);
      // Asked after reading, since damage can show while the pages are read. Rows from a damaged
      // file are dropped and read again through MendedCopy, after the end of the block has closed
      // this connection.
      if (!from->damaged()) return ReadCopy{TRY(std::move(rows))};
    }
  }
  MendedCopy mended(copy);
  auto from = TRY(mended.open(keys));
  return ReadCopy{TRY(read_carried_rows(from)), true};
}

/// Carries the wanted groups of a copy into the live database, and returns those that remain in the copy.
std::vector<std::string> empty_copy(Database& live, const fs::path& copy,
                                    const std::vector<std::string>& wanted,
                                    const std::vector<std::string>& removed_accounts,
                                    const crypto::DeviceKeys& keys) {
  bool damaged = false;
  auto carried = [&]() -> CacheResult<CarryReport> {
    auto read = TRY(read_copy(copy, keys));
    damaged = read.damaged;
    auto& rows = read.rows;
    if (!holds(wanted, everything))
      std::erase_if(rows.groups, [&](auto& group) { return !holds(wanted, group.group); });
    drop_accounts(rows, removed_accounts);
    return restore_device_rows(live, rows, CarryMode::keep_existing);
  }();
  if (!carried) {
    log.error("[CacheConnection] Could not carry the rows left in {}: {}", copy.string(),
              carried.error().description());
    // All wanted groups count as still held, so the copy stays and is tried again.
    return wanted;
  }
  std::vector<std::string> held;
  for (auto& [group, error] : carried->not_carried) {
    log.error("[CacheConnection] Still cannot carry the {} out of {}: {}", group, copy.string(),
              error.description());
    held.push_back(group);
  }
  // The mark keeps a damaged copy on the disk even when all its groups were carried. A note of "*"
  // then becomes a note with the mark alone, and the next start leaves that copy in place without
  // opening it.
  if (damaged) held.emplace_back(read_out);
  return held;
}

/// Restores the rows that are still in a copy, and deletes a copy without any. Returns the groups that remain
/// in it.
std::vector<std::string> take_in_rows_of(Database& live, const fs::path& copy,
                                         const crypto::DeviceKeys& keys) {
  auto note = load_pending_note(copy);
  if (!note) {
    log.error("[CacheConnection] Cannot read which rows {} still holds: {}", copy.string(),
              note.error().text);
    return {std::string(everything)};
  }
  // A copy without a note was set aside unread. Perhaps this device's key was missing then and is available
  // now.
  if (!*note) *note = PendingNote{.groups = {std::string(everything)}};
  // These are references into the note, so the edits below change its lists in place.
  auto& [groups, removed_accounts] = **note;
  std::ranges::replace(groups, damaged_pages, everything);
  bool was_read_out = std::erase(groups, read_out) > 0;
  // This happens, for example, when rebuild_cache stored a note without groups but ended before it
  // deleted the copy.
  if (groups.empty()) {
    if (was_read_out) return {};
    log.info("[CacheConnection] Everything of {} is in the cache; removing it", copy.string());
    remove_database_files(copy);
    return {};
  }
  if (auto prepared = initialize_schema(live); !prepared) {
    log.error("[CacheConnection] Could not prepare the cache for the rows left in {}: {}", copy.string(),
              prepared.error().description());
    return {std::string(everything)};
  }

  std::vector<std::string> known, unknown, held;
  // Groups that this build doesn't know are held back, so that a build that knows them can carry
  // them later.
  for (auto& name : groups) (is_known_carry_group(name) ? known : unknown).push_back(name);
  for (auto& name : unknown)
    log.warn("[CacheConnection] {} holds rows of a group this build does not know ({}); they stay there",
             copy.string(), name);
  if (!known.empty()) held = empty_copy(live, copy, known, removed_accounts, keys);
  held.insert(held.end(), unknown.begin(), unknown.end());

  if (held.empty() && !was_read_out) {
    log.info("[CacheConnection] Carried the rows left in {}; removing it", copy.string());
    remove_database_files(copy);
  } else if (held != groups) {
    auto noted = held;
    if (was_read_out) add_once(noted, read_out);
    if (auto stored = store_pending_note(copy, {noted, removed_accounts}); !stored)
      log.error("[CacheConnection] Could not update the note of {}: {}", copy.string(),
                stored.error().description());
  }
  return held;
}

}  // namespace

CacheResult<std::pair<Database, CacheOpenReport>> rebuild_cache(Database old, const fs::path& db,
                                                                const crypto::DeviceKeys& keys,
                                                                std::vector<std::string> left_before) {
  // An error isn't returned here: fill turns it into the mark for everything.
  auto rows = read_carried_rows(old);
  // Known only after reading. Without the read_out mark, the caller gets CorruptionDetected while
  // the file is still in its place, and can start again from a mended copy.
  if (old.damaged() && !holds(left_before, read_out))
    return refuse(Kind::CorruptionDetected, "Pages of the old cache are damaged");
  // After its journal is written back, the old database is a single file, which can be moved in one step.
  (void)old.batch("PRAGMA wal_checkpoint(TRUNCATE);");
  {
    // Moving the database into a local variable closes it at the end of the block, before its file
    // is moved.
    Database closed = std::move(old);
  }

  fs::path rebuild = rebuild_path(db);
  // An earlier attempt may have left an unfinished file here, which must not be built upon.
  remove_database_files(rebuild);
  auto left_out = build(rebuild, rows, keys);
  if (!left_out) {
    remove_database_files(rebuild);
    log.error("[CacheConnection] Could not build the new cache ({}); the old one stays in place",
              left_out.error().description());
    return std::unexpected(left_out.error());
  }

  for (auto& group : left_before) add_once(*left_out, group);
  // The note is written first: without one, all rows of the copy would be carried again.
  fs::path copy = set_aside_path(db);
  TRY(store_pending_note(copy, {.groups = *left_out}));
  TRY(move_cache_aside(db, copy));
  // SQLite would take a journal left under this name for the new file's.
  if (there(beside(db, "-wal")) || there(beside(db, "-shm")))
    return put_old_cache_back(copy, db, "Failed to move the old cache's WAL out of the way");
  if (auto moved = move_file(rebuild, db, "Failed to move the rebuilt cache in"); !moved)
    return put_old_cache_back(copy, db, moved.error().detail);

  auto fresh = TRY(open_encrypted_connection(db, keys, Database::Mode::create));
  // Comes after the new file was opened, so the old rows are still on the disk if that fails.
  if (left_out->empty()) remove_database_files(copy);
  for (auto& group : *left_out) {
    if (group == read_out) {
      log.warn("[CacheConnection] The damaged cache stays at {}", copy.string());
      continue;
    }
    log.error(
        "[CacheConnection] Could not carry the {} into the new cache; the old cache stays at {} and the next "
        "start tries again",
        group, copy.string());
  }
  return std::pair(std::move(fresh), CacheOpenReport{.rebuilt = true, .left_out = std::move(*left_out)});
}

std::vector<std::string> take_in_rows_left_behind(Database& live, const fs::path& db,
                                                  const crypto::DeviceKeys& keys) {
  // A group that several copies still hold is reported once.
  std::vector<std::string> left_out;
  // Existing rows take precedence, so the newest copy comes first.
  for (auto& copy : list_set_aside_copies(db) | std::views::reverse)
    for (auto& group : take_in_rows_of(live, copy, keys)) add_once(left_out, group);
  return left_out;
}

}  // namespace vostel::cache
