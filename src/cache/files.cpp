/*
 * Keeps the live database, a rebuild and the older copies apart by file name, and changes their
 * roles by renaming. Recovery judges by which files exist how far a run got, so the order of moves
 * and deletions matters. A note beside a copy says which rows are still to be restored and which
 * accounts are excluded. Recovery belongs before the database is opened, since it can replace the
 * live file and delete its journals.
 */
#include "cache/files.h"

#include <algorithm>

#include "base/clock.h"
#include "base/log.h"

namespace vostel::cache {
namespace {

constexpr Log log{"vostel_lib::cache::connection"};

constexpr std::string_view note_suffix = ".pending";
constexpr std::string_view journals[] = {"-wal", "-shm"};
constexpr std::string_view unfinished[] = {mended_suffix, blank_suffix};

constexpr std::string_view rebuilt_not_moved = "Failed to move the rebuilt cache in";
constexpr std::string_view note_not_stored = "Failed to note which rows the old cache still holds";

bool remove_file(const fs::path& file) {
  std::error_code error;
  return fs::remove(file, error);
}

void remove_journals(const fs::path& database) {
  for (auto suffix : journals) remove_file(beside(database, suffix));
}

// SQLite finds journals by the database's name, and the WAL may hold committed rows that the main
// file lacks, so they have to follow a renamed database. A failed rename is ignored.
void move_journals(const fs::path& from, const fs::path& to) {
  std::error_code ignored;
  for (auto suffix : journals)
    if (there(beside(from, suffix))) fs::rename(beside(from, suffix), beside(to, suffix), ignored);
}

/// Returns the files of copies that were set aside. `wanted` decides by the part of the name after the common
/// prefix.
std::vector<fs::path> files_set_aside(const fs::path& db, auto wanted) {
  std::vector<fs::path> found;
  std::string prefix = db.filename().string() + ".set-aside-";
  for (auto& path : paths_in(db.parent_path())) {
    std::string name = path.filename().string();
    if (name.starts_with(prefix) && wanted(std::string_view(name).substr(prefix.size())))
      found.push_back(path);
  }
  return found;
}

CacheResult<void> move_copy_back(const fs::path& copy, const fs::path& db) {
  log.warn("[CacheConnection] No cache, but one set aside at {}; moving it back", copy.string());
  constexpr std::string_view failure = "Failed to move the cache set aside back";
  // The note is moved first: it names accounts that were removed since, whose rows must be deleted again.
  auto note = beside(copy, note_suffix);
  if (there(note)) TRY(move_file(note, beside(db, note_suffix), failure));
  // A journal left by the lost database must not be applied to the copy that takes over its name.
  remove_journals(db);
  TRY(move_file(copy, db, failure));
  move_journals(copy, db);
  return {};
}

// With a live database, a rebuild counts as unfinished and is deleted. Without one, it counts as
// complete and is moved in, ahead of any copy set aside. Only when both are missing does the
// newest copy return.
CacheResult<void> settle(const fs::path& db) {
  auto rebuild = rebuild_path(db);
  // If the empty file stayed, it would count as a live database below, and a finished rebuild
  // would be deleted instead of used.
  if (is_emptied(db)) {
    log.warn("[CacheConnection] The cache is an empty file; removing it");
    remove_file(db);
  }
  if (there(db)) {
    if (!there(rebuild)) return {};
    log.warn("[CacheConnection] A cache rebuild was interrupted before it finished; starting it over");
    remove_database_files(rebuild);
    return {};
  }
  if (there(rebuild)) {
    log.warn(
        "[CacheConnection] A cache rebuild was interrupted while the files changed places; finishing it");
    remove_journals(db);
    remove_journals(rebuild);
    return move_file(rebuild, db, rebuilt_not_moved);
  }
  auto copies = list_set_aside_copies(db);
  if (copies.empty()) return {};
  return move_copy_back(copies.back(), db);
}

}  // namespace

fs::path beside(const fs::path& file, std::string_view suffix) {
  fs::path path = file;
  return path += suffix;
}

fs::path rebuild_path(const fs::path& db) { return beside(db, ".rebuild"); }

fs::path database_path(const fs::path& folder) { return folder / "cache.db"; }

bool there(const fs::path& file) {
  std::error_code error;
  // If the status can't be read, for instance for lack of permission, the type isn't not_found, so
  // the file counts as there.
  return fs::status(file, error).type() != fs::file_type::not_found;
}

bool is_emptied(const fs::path& db) {
  std::error_code error;
  bool is_empty = fs::file_size(db, error) == 0 && !error;
  // A WAL with content can still hold the database's pages, so it must be empty or missing as
  // well.
  return is_empty && (fs::file_size(beside(db, "-wal"), error) == 0 || error);
}

CacheResult<void> move_file(const fs::path& from, const fs::path& to, std::string_view failure) {
  std::error_code error;
  fs::rename(from, to, error);
  if (error) return refuse(Kind::OperationFailed, std::string(failure) + ": " + error.message());
  flush_folder(to.parent_path());  // the next step relies on this one being on the disk
  return {};
}

bool has_database(const fs::path& folder) {
  auto db = database_path(folder);
  return there(db) || there(rebuild_path(db)) || !list_set_aside_copies(db).empty();
}

std::vector<fs::path> list_set_aside_copies(const fs::path& db) {
  // Digits and dashes admit the endings 1700 and 1700-1 but not 1700.pending, 1700-wal or
  // 1700.mended, so journals, notes and temporary databases aren't listed.
  return files_set_aside(
      db, [](std::string_view time) { return time.find_first_not_of("0123456789-") == time.npos; });
}

void remove_database_files(const fs::path& database) {
  remove_file(database);
  remove_journals(database);
  remove_file(beside(database, note_suffix));
}

fs::path set_aside_path(const fs::path& db) {
  fs::path first = beside(db, ".set-aside-" + std::to_string(std::max<int64_t>(now_ms(), 0)));
  fs::path free = first;
  for (int n = 1; there(free); ++n) free = beside(first, "-" + std::to_string(n));
  return free;
}

CacheResult<void> move_cache_aside(const fs::path& db, const fs::path& target) {
  auto moved = move_file(db, target, "Failed to set database aside");
  if (!moved) {
    log.error("[CacheConnection] {}", moved.error().detail);
    return moved;
  }
  move_journals(db, target);
  return {};
}

CacheResult<std::optional<fs::path>> set_aside_cache_files(const fs::path& db) {
  // A note beside the live database is about that one's rows. With a note, the copy would be taken for a
  // readable one.
  remove_file(beside(db, note_suffix));
  if (!there(db)) {
    remove_journals(db);
    return std::nullopt;
  }
  auto target = set_aside_path(db);
  TRY(move_cache_aside(db, target));
  return target;
}

Result<std::optional<PendingNote>> load_pending_note(const fs::path& copy) {
  constexpr size_t longest_note = 1 << 20;
  auto text = read_file(beside(copy, note_suffix), longest_note);
  // Only an absent note gives an empty result. Other read errors and malformed text are passed on,
  // so that callers can tell them from a copy without a note.
  if (!text && text.error().kind == FileError::Kind::absent) return std::nullopt;
  return TRY(record::from_json<PendingNote>(TRY(record::parse_strict(as_text(TRY(std::move(text)))))));
}

CacheResult<void> store_pending_note(const fs::path& copy, const PendingNote& note) {
  auto written = write_file(beside(copy, note_suffix), as_bytes(record::to_text(note)));
  if (!written) {
    return refuse(Kind::OperationFailed, std::string(note_not_stored) + ": " + written.error().reason);
  }
  return {};
}

void prune_read_out_copies(const fs::path& db) {
  constexpr size_t kept = 3;
  auto copies = list_set_aside_copies(db);
  // This shortens the list and deletes no files. Copies without a note, with an unreadable one or
  // with rows still to restore drop out and so stay on the disk.
  std::erase_if(copies, [](const fs::path& copy) {
    auto note = load_pending_note(copy);
    return !note || !*note || (*note)->groups != std::vector{std::string(read_out)};
  });
  // With five copies in the list, the first two are deleted; with three or fewer, none.
  // Subtracting from the size instead would wrap around for a short list.
  for (size_t i = 0; i + kept < copies.size(); ++i) remove_database_files(copies[i]);
}

bool set_aside_copies_hold_rows(const fs::path& db) {
  return std::ranges::any_of(list_set_aside_copies(db), [](const fs::path& copy) {
    auto note = load_pending_note(copy);
    // In doubt the answer is yes: a missing or unreadable note counts as rows still held. An empty
    // group list counts as none.
    return !note || !*note ||
           std::ranges::any_of((*note)->groups, [](auto& group) { return group != read_out; });
  });
}

CacheResult<void> note_account_removal(const fs::path& db, const std::string& user_id) {
  for (auto& copy : list_set_aside_copies(db)) {
    auto note = load_pending_note(copy);
    if (!note) continue;
    // A copy without a note counts as holding all groups, and the new note must say so: an empty
    // list would mean that nothing is left to restore.
    if (!*note) *note = PendingNote{.groups = {"*"}};
    if ((*note)->groups.empty()) continue;
    std::vector<std::string>& removed = (*note)->removedAccounts;
    if (std::ranges::find(removed, user_id) != removed.end()) continue;
    removed.push_back(user_id);
    TRY(store_pending_note(copy, **note));
  }
  return {};
}

CacheResult<void> delete_cache_files(const fs::path& db) {
  // These go before the live database. If only that one were gone when the run ended, the next
  // recovery would bring the rebuild or a copy back.
  for (auto& copy : list_set_aside_copies(db)) remove_database_files(copy);
  remove_database_files(rebuild_path(db));
  // The deletions above report no failures, so the files are looked up again. Two copies and a
  // rebuild that remain make 3, and the live database is then left alone.
  if (size_t left = list_set_aside_copies(db).size() + there(rebuild_path(db))) {
    log.error("[CacheConnection] Failed to delete {} database file(s) set aside", left);
    return refuse(Kind::OperationFailed, "Failed to delete a database set aside");
  }

  if (there(db)) {
    std::error_code error;
    fs::remove(db, error);
    if (error) {
      log.error("[CacheConnection] Failed to delete database: {}", error.message());
      return refuse(Kind::OperationFailed, "Failed to delete database: " + error.message());
    }
    log.debug("[CacheConnection] Deleted main database file");
  }
  if (remove_file(beside(db, "-wal"))) log.debug("[CacheConnection] Deleted WAL file");
  if (remove_file(beside(db, "-shm"))) log.debug("[CacheConnection] Deleted SHM file");
  remove_file(beside(db, note_suffix));
  return {};
}

CacheResult<void> recover_cache_files(const fs::path& db) {
  TRY(settle(db));
  // Files of a run that ended while it repaired a damaged database.
  for (auto suffix : unfinished) remove_database_files(beside(db, suffix));
  for (auto& file : files_set_aside(db, [](auto name) {
         return std::ranges::any_of(unfinished, [&](auto suffix) { return name.contains(suffix); });
       }))
    remove_file(file);
  // Notes whose copy no longer exists, and partly written ones.
  for (auto& note : files_set_aside(db, [](auto name) { return name.contains(note_suffix); })) {
    // For cache.db.set-aside-1700.pending, the copy is cache.db.set-aside-1700. A name that goes
    // on after the suffix is a partly written note, deleted even if its copy exists.
    std::string copy = note.string();
    copy.resize(copy.rfind(note_suffix));
    if (!there(copy) || !note.string().ends_with(note_suffix)) remove_file(note);
  }
  return {};
}

}  // namespace vostel::cache
