#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/file.h"
#include "cache/error.h"
#include "record/record.h"

/// The files around the live database `cache.db`. One that is replaced is never deleted on the spot: it is
/// set aside under a new name, because rows that no server has may lie in it. `db` is always the path of
/// `cache.db`.
namespace vostel::cache {

/// What lies beside a copy that still holds rows.
struct PendingNote {
  std::vector<std::string> groups;                              ///< not yet in the live database; "*" is all
  record::OrDefault<std::vector<std::string>> removedAccounts;  ///< their rows never come back
};
BOOST_DESCRIBE_STRUCT(PendingNote, (), (groups, removedAccounts))

/// In the note of a damaged copy: all that could be read has been. It stays, since somebody may get more out
/// of it one day, but nothing here waits for that.
inline constexpr std::string_view read_out = "damaged pages, read out";

/// Databases that are only there while a damaged one is read out, beside that one.
inline constexpr std::string_view mended_suffix = ".mended", blank_suffix = ".blank";

/// Whether there is a database in `folder`, or any copy of one. It can only be read with the keys with which
/// it was written.
bool has_database(const fs::path& folder);

/// Oldest first.
std::vector<fs::path> list_set_aside_copies(const fs::path& db);

fs::path database_path(const fs::path& folder);                  ///< where the live database is
fs::path rebuild_path(const fs::path& db);                       ///< the new database while it is being built
fs::path beside(const fs::path& file, std::string_view suffix);  ///< "-wal", "-shm", ".pending"
/// Only what is surely absent is not there: a file that can't be looked at is.
bool there(const fs::path& file);

/// Deletes a database with its companions and its note; what can't be deleted stays.
void remove_database_files(const fs::path& database);

/// The first free name.
fs::path set_aside_path(const fs::path& db);
CacheResult<void> move_cache_aside(const fs::path& db, const fs::path& target);

/// For a database that can't be read. Gives its new path, or nothing when there was none.
CacheResult<std::optional<fs::path>> set_aside_cache_files(const fs::path& db);

/// Nothing when there is no note; an error when there is one that can't be read.
Result<std::optional<PendingNote>> load_pending_note(const fs::path& copy);
CacheResult<void> store_pending_note(const fs::path& copy, const PendingNote& note);

/// Of damaged copies that have been read out, the newest three stay.
void prune_read_out_copies(const fs::path& db);

/// Whether a copy may hold rows that the live database lacks.
bool set_aside_copies_hold_rows(const fs::path& db);

/// Keeps the account's rows in the copies from coming back.
CacheResult<void> note_account_removal(const fs::path& db, const std::string& user_id);

/// Deletes everything: the live database only when nothing else is left.
CacheResult<void> delete_cache_files(const fs::path& db);

/// Brings the files back in order after a run that ended in the middle. Afterwards there is a live database
/// or none, and no half-built one. A copy that became the live database again brings its note along.
CacheResult<void> recover_cache_files(const fs::path& db);

CacheResult<void> move_file(const fs::path& from, const fs::path& to, std::string_view failure);

}  // namespace vostel::cache
