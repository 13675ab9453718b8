#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/file.h"
#include "cache/error.h"
#include "record/record.h"

/// The files around the live database `cache.db`. A replaced database isn't deleted immediately: it is set
/// aside under a new name, because it may contain rows that no server has. `db` is always the path of
/// `cache.db`.
namespace vostel::cache {

/// A note beside a copy that still has rows to restore.
struct PendingNote {
  std::vector<std::string> groups;                              ///< not yet in the live database; "*" is all
  record::OrDefault<std::vector<std::string>> removedAccounts;  ///< their rows must never be restored
};
BOOST_DESCRIBE_STRUCT(PendingNote, (), (groups, removedAccounts))

/// In the note of a damaged copy: all its readable rows were restored. The copy is kept, since other tools
/// may recover more from it, but it is no longer read.
inline constexpr std::string_view read_out = "damaged pages, read out";

/// Suffixes of temporary databases, which exist only while a damaged one is being read.
inline constexpr std::string_view mended_suffix = ".mended", blank_suffix = ".blank";

/// Whether `folder` has a database or a copy of one. Both can only be read with the keys that they were
/// written with.
bool has_database(const fs::path& folder);

/// Oldest first.
std::vector<fs::path> list_set_aside_copies(const fs::path& db);

fs::path database_path(const fs::path& folder);                  ///< where the live database is
fs::path rebuild_path(const fs::path& db);                       ///< the new database while it is being built
fs::path beside(const fs::path& file, std::string_view suffix);  ///< with "-wal", "-shm" or ".pending"
/// Returns false only if the file is certainly missing, not if it can't be checked.
bool there(const fs::path& file);

/// Whether the live database has lost all its content, as after a crash of the computer.
bool is_emptied(const fs::path& db);

/// Deletes a database with its journals and its note. Files that can't be deleted stay.
void remove_database_files(const fs::path& database);

/// Returns the first unused name.
fs::path set_aside_path(const fs::path& db);
CacheResult<void> move_cache_aside(const fs::path& db, const fs::path& target);

/// For a database that can't be read. Returns its new path, or nothing when there was none.
CacheResult<std::optional<fs::path>> set_aside_cache_files(const fs::path& db);

/// Returns nothing when there is no note, and an error when the note can't be read.
Result<std::optional<PendingNote>> load_pending_note(const fs::path& copy);
CacheResult<void> store_pending_note(const fs::path& copy, const PendingNote& note);

/// Deletes damaged copies whose readable rows were restored, except for the newest three.
void prune_read_out_copies(const fs::path& db);

/// Whether a copy may have rows that the live database lacks.
bool set_aside_copies_hold_rows(const fs::path& db);

/// Keeps the account's rows in the copies from being restored.
CacheResult<void> note_account_removal(const fs::path& db, const std::string& user_id);

/// Deletes all files. The live database is deleted last, only if the others are gone.
CacheResult<void> delete_cache_files(const fs::path& db);

/// Restores a consistent state after a run that was interrupted. Afterwards there is a live database or none,
/// and no partly built one. If a copy becomes the live database again, its note is moved with it.
CacheResult<void> recover_cache_files(const fs::path& db);

CacheResult<void> move_file(const fs::path& from, const fs::path& to, std::string_view failure);

}  // namespace vostel::cache
