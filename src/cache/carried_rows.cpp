/*
 * Reads the rows worth keeping out of an old database into memory, then writes them into its
 * successor. read_carried_rows collects groups of rows together with the column names of their
 * table, and restore_device_rows writes each group name under its own savepoint inside one
 * transaction. TableCarrier does the work for one table: it keeps the columns that the target also
 * has, inserts row by row, and looks closer at rows that the target ignored. Reading skips damaged
 * pages where it can, while writing gives up a group at its first error.
 */
#include "cache/carried_rows.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/log.h"
#include "cache/guards.h"
#include "cache/metadata.h"
#include "cache/schema.h"

namespace vostel::cache {
namespace {

constexpr Log log{"vostel_lib::cache::connection"};

// Groups whose name is not that of a table. The first two both draw on cache_metadata, and the
// third stands for the counters, which are kept apart from the groups of rows.
constexpr std::string_view device_rows = "device rows", metadata = "metadata", id_counters = "id counters";

// Each of these tables is copied whole and forms a group under its own name.
constexpr std::string_view whole_tables[] = {
    "local_vault",
    "sync_queue",
    "sync_quarantine",
    "dead_letter_queue",
    "device_state",
    "local_accounts",
    "offline_sessions",
    "remembered_sessions",
    "account_registry",
    "local_user_state",
    "cache_user_host_auth_overrides",
    "cache_user_folder_favorites",
};
/// Their ids are only numbers: the new database may already use them for other rows.
constexpr std::string_view queues[] = {"sync_queue", "sync_quarantine", "dead_letter_queue"};

// Drops the last character of each pattern and compares the rest as a prefix, so patterns must end
// in their wildcard: `abc*` would match `abc` and `abcd`.
bool is_native_only(std::string_view key) {
  return std::ranges::any_of(native_only_keys, [&](std::string_view pattern) {
    return key.starts_with(pattern.substr(0, pattern.size() - 1));
  });
}

bool holds(const auto& list, std::string_view name) {
  return std::ranges::find(list, name) != std::ranges::end(list);
}

// Passes `word` the position as well, counted from 1 as SQLite counts its parameters. Three names
// with a word that returns `?n` give `?1, ?2, ?3`.
std::string join(const auto& names, std::string_view separator, auto word) {
  std::string text;
  int number = 0;
  for (auto& name : names) {
    if (number++) text += separator;
    text += word(name, number);
  }
  return text;
}

/// Reads the rows of a table that match `which`. `which` begins with the choice of an index, as an index may
/// list rows that are lost. Adds no group when there are no rows. If a page is damaged, the rows before and
/// after it are read.
template <class... Values>
CacheResult<void> read_group(Database& from, CarriedRows& rows, CarryGroup group, std::string_view failure,
                             std::string_view which, const Values&... values) {
  // The highest row id that the ascending pass has read. If that pass hits a damaged page, a
  // second one comes from the other end and stops at this id or at the damage. With rows 1 to 9
  // and 4 to 6 unreadable, the first pass reads 1, 2, 3 and the second 9, 8, 7.
  int64_t last = std::numeric_limits<int64_t>::min();
  for (std::string_view order : {"ASC", "DESC"}) {
    // The row id is column 0 and serves only to order the rows and to detect overlap. The loops
    // over columns therefore start at 1.
    auto sql = fmt::format("SELECT _rowid_, * FROM {} {} ORDER BY _rowid_ {}", group.table, which, order);
    auto statement = from.prepare(sql);
    if (!statement) return std::unexpected(statement.error().as(failure));
    statement->bind(values...);
    // The second pass fills the same list again; without this, the names would be doubled and no
    // longer match the values.
    group.columns.clear();
    for (int column = 1; column < statement->columns(); ++column)
      group.columns.push_back(statement->column_name(column));
    bool damaged = false;
    for (;;) {
      auto more = statement->step();
      // Only an unreadable page ends the pass early. Other errors fail the read, since the rows
      // could then be incomplete for a reason that has nothing to do with damage.
      damaged = !more && more.error().unreadable();
      if (!more && !damaged) return std::unexpected(more.error().as(failure));
      if (damaged || !*more) break;
      auto number = std::get<int64_t>(statement->value(0));
      // Prevents a row from being read twice if the descending pass gets past the damage.
      if (order == "DESC" && number <= last) break;
      if (order == "ASC") last = number;
      auto& row = group.rows.emplace_back();
      for (int column = 1; column < statement->columns(); ++column) row.push_back(statement->value(column));
    }
    // An undamaged ascending pass has read everything, so the descending one is skipped.
    if (!damaged) break;
    log.error("[CacheConnection] A page of {} is damaged; what stood on it is lost", group.table);
  }
  if (!group.rows.empty()) rows.groups.push_back(std::move(group));
  return {};
}

/// Writes the rows of one table into another database.
class TableCarrier {
 public:
  // Returns how many rows were written or raised. Columns that the target lacks are left out, so
  // rows of an older schema still fit. If no column is left, for example because the table is
  // gone, the insert has an empty column list, cannot be prepared, and the group fails once it has
  // a row.
  static CacheResult<int64_t> carry(Database& into, const CarryGroup& group, CarryMode mode) {
    TableCarrier carrier{into, group, mode};
    auto present = TRY(read_table_columns(into, group.table));
    auto keys = TRY(read_key_columns(into, group.table));
    for (size_t i = 0; i < group.columns.size(); ++i) {
      if (!holds(present, group.columns[i])) continue;
      carrier.inserted_.push_back(i);
      // Decides what counts as the same row in is_there. For the queues it is each shared column,
      // as equal ids prove nothing there; otherwise the key columns of the target are enough.
      if (group.whole_row_key || holds(keys, group.columns[i])) carrier.key_.push_back(i);
    }
    carrier.write_statements();

    int64_t written = 0;
    for (auto& row : group.rows) written += TRY(carrier.carry_row(row));
    return written;
  }

 private:
  TableCarrier(Database& into, const CarryGroup& group, CarryMode mode)
      : into_(into), group_(group), mode_(mode) {}

  void write_statements() {
    // OR IGNORE turns a conflict or a missing required value into zero written rows, which
    // carry_row then examines. OR REPLACE lets the carried row win. With neither, a conflict is an
    // error and the group fails. keep_existing takes precedence over the group's own wish to
    // replace.
    std::string_view conflict = mode_ == CarryMode::keep_existing ? "OR IGNORE "
                                : group_.replace_existing         ? "OR REPLACE "
                                                                  : "";
    auto name = [&](size_t i, int) { return group_.columns[i]; };
    auto place = [](size_t, int n) { return fmt::format("?{}", n); };
    // IS also treats two NULLs as equal. With `=`, a row with a NULL in its key would never be
    // found.
    auto same = [&](size_t i, int n) { return fmt::format("{} IS ?{}", group_.columns[i], n); };
    insert_ = fmt::format("INSERT {}INTO {} ({}) VALUES ({})", conflict, group_.table,
                          join(inserted_, ", ", name), join(inserted_, ", ", place));
    find_ = fmt::format("SELECT EXISTS(SELECT 1 FROM {} WHERE {})", group_.table, join(key_, " AND ", same));
  }

  // Zero written rows means that the insert was ignored. That is fine if the same row is already
  // there, for example after an earlier restore. Otherwise the row would be lost silently, so the
  // error makes the caller undo the whole group.
  CacheResult<int64_t> carry_row(const std::vector<SqlValue>& row) {
    auto insert = TRY(start(insert_, inserted_, row));
    auto written = insert.run();
    if (!written) return std::unexpected(written.error().as("Failed to restore a device row"));
    if (*written > 0) return *written;
    if (TRY(is_there(row))) return keep_higher_value(row);
    return refuse(Kind::OperationFailed,
                  "A row of " + group_.table +
                      " cannot be carried: the cache holds another row in its place, or the row lacks a "
                      "column the cache requires");
  }

  CacheResult<bool> is_there(const std::vector<SqlValue>& row) {
    // Without key columns, the condition of `find_` is empty and would not be valid SQL. The row
    // then counts as absent and is refused.
    if (key_.empty()) return false;
    auto find = TRY(start(find_, key_, row));
    auto found = [&]() -> Result<bool, SqlFault> {
      // SELECT EXISTS yields exactly one row, holding 0 or 1, so whether there is a row needs no
      // check.
      TRY(find.step());
      return find.row<bool>();
    }();
    if (!found) return std::unexpected(found.error().as("Failed to compare a device row"));
    return *found;
  }

  /// The existing row wins, except that a value which may only increase takes the higher of both.
  CacheResult<int64_t> keep_higher_value(const std::vector<SqlValue>& row) {
    // Applies only to a pair of texts, key and value, whose key matches a native-only pattern. In
    // the other cases the stored row stays as it is, and 0 is added to the count.
    if (group_.table != "cache_metadata" || row.size() != 2) return 0;
    auto *key = std::get_if<std::string>(&row[0]), *value = std::get_if<std::string>(&row[1]);
    if (!key || !value || !is_native_only(*key)) return 0;
    auto stored = TRY(read_cache_metadata(into_, *key));
    if (!stored || !raises(*value, *stored)) return 0;
    TRY(put_cache_metadata(into_, *key, *value));
    return 1;
  }

  // Binds the values in the order of `columns`, the same order in which join numbered the
  // placeholders. With columns 0 and 2, `?1` gets row[0] and `?2` gets row[2].
  CacheResult<Statement> start(const std::string& sql, const std::vector<size_t>& columns,
                               const std::vector<SqlValue>& row) {
    auto statement = into_.prepare(sql);
    if (!statement) return std::unexpected(statement.error().as("Failed to prepare device row restore"));
    int index = 0;
    for (size_t i : columns) statement->put(++index, row[i]);
    return std::move(*statement);
  }

  Database& into_;
  const CarryGroup& group_;
  CarryMode mode_;
  std::vector<size_t> inserted_, key_;  ///< positions in the group's columns
  std::string insert_, find_;
};

// Writes the parts of a group in the order in which they were read. In a rebuild, the copies of
// local_vault depend on this to be replaced by the rows read after them.
CacheResult<int64_t> carry_group(Database& into, const CarriedRows& rows, std::string_view name,
                                 CarryMode mode) {
  int64_t written = 0;
  for (auto& group : rows.groups)
    if (group.group == name) written += TRY(TableCarrier::carry(into, group, mode));
  return written;
}

// Raises the counters from which SQLite takes new AUTOINCREMENT ids, so that ids already used in
// the old database are not given out again. A stored 7 and a carried 12 give 12; a stored 20 stays
// 20.
CacheResult<int64_t> carry_id_counters(Database& into, const CarriedRows& rows) {
  constexpr std::string_view failure = "Failed to restore an id counter";
  for (auto& [table, seq] : rows.id_counters) {
    if (TRY(read_table_columns(into, table)).empty()) continue;
    // sqlite_sequence has no unique key on which an upsert could rely. An update that changes no
    // row shows that the counter doesn't exist yet.
    if (TRY(into.run(failure, "UPDATE sqlite_sequence SET seq = max(seq, ?2) WHERE name = ?1", table, seq)) ==
        0)
      TRY(into.run(failure, "INSERT INTO sqlite_sequence (name, seq) VALUES (?1, ?2)", table, seq));
  }
  // Counters are not rows of the user, so they don't add to the number restored.
  return 0;
}

}  // namespace

CacheResult<CarriedRows> read_carried_rows(Database& from) {
  CarriedRows rows;
  for (auto table : tables_with_device_rows) {
    // A table that is missing or has no `source` column cannot mark rows as the device's own, and
    // is skipped.
    if (!holds(TRY(read_table_columns(from, table)), "source")) continue;
    CarryGroup group{.table = std::string(table), .group = std::string(device_rows)};
    TRY(read_group(from, rows, std::move(group), "Failed to read device rows",
                   "NOT INDEXED WHERE source = ?1", "device"));
  }
  for (auto table : whole_tables) {
    if (TRY(read_table_columns(from, table)).empty()) continue;
    CarryGroup group{
        .table = std::string(table), .group = std::string(table), .whole_row_key = holds(queues, table)};
    if (table == "local_vault") {
      // The copies are read first, so that the rows themselves replace them. An older database has no copies.
      group.replace_existing = true;
      // INDEXED BY is strict: if the index doesn't exist, the statement cannot be prepared, and
      // SQLite doesn't fall back to the table. The ignored result then leaves just the table's own
      // rows. The group is passed as a copy because the read below still needs it.
      auto which = fmt::format("INDEXED BY {} WHERE mac IS NOT NULL", local_vault_copy);
      (void)read_group(from, rows, group, "Failed to read the copies of local vaults", which);
    }
    TRY(read_group(from, rows, std::move(group), "Failed to read carried rows", "NOT INDEXED"));
  }
  // SQLite creates this table only with the first AUTOINCREMENT table, so it can be absent.
  if (!TRY(read_table_columns(from, "sqlite_sequence")).empty()) {
    rows.id_counters = TRY(from.rows<IdCounter>(
        "Failed to read id counters", "SELECT name, seq FROM sqlite_sequence WHERE name IN (?1, ?2, ?3, ?4)",
        "local_vault", "sync_queue", "sync_quarantine", "dead_letter_queue"));
  }
  if (!TRY(read_table_columns(from, "cache_metadata")).empty()) {
    // Splits cache_metadata in two. GLOB yields 0 or 1, which is compared with the bound flag: a
    // key such as `personal_sync_x` goes with the device rows and is restored or undone together
    // with them, and other keys go to `metadata`.
    for (auto name : {device_rows, metadata}) {
      CarryGroup group{.table = "cache_metadata", .group = std::string(name), .replace_existing = true};
      // Leaves out the marker of the last full synchronization, so that the new database gets one.
      TRY(read_group(from, rows, std::move(group), "Failed to read carried metadata",
                     "NOT INDEXED WHERE (key GLOB ?1) = ?2 AND key <> ?3 AND NOT key GLOB ?4",
                     "personal_sync_*", name == device_rows, "last_full_sync", "last_full_sync:*"));
    }
  }
  return rows;
}

bool is_known_carry_group(std::string_view name) {
  return name == "*" || name == device_rows || name == metadata || name == id_counters ||
         holds(whole_tables, name);
}

CacheResult<CarryReport> restore_device_rows(Database& into, const CarriedRows& rows, CarryMode mode) {
  auto transaction = TRY(Transaction::begin(into, "Failed to begin device row restore"));
  // Distinct names in the order of their first appearance, since several tables can share a group
  // and must share its savepoint.
  std::vector<std::string_view> names;
  for (auto& group : rows.groups)
    if (!holds(names, group.group)) names.push_back(group.group);
  // Comes after the rows, whose inserts may already have moved the counters; the higher value is
  // kept.
  if (!rows.id_counters.empty()) names.push_back(id_counters);

  CarryReport report;
  for (auto name : names) {
    TRY(into.run("Failed to begin a carry group", "SAVEPOINT carry_group"));
    auto written = name == id_counters ? carry_id_counters(into, rows) : carry_group(into, rows, name, mode);
    if (written) {
      report.restored += *written;
    } else {
      // ROLLBACK TO undoes the group's writes but leaves the savepoint open. The RELEASE below is
      // therefore needed after a failure, too.
      TRY(into.run("Failed to undo a carry group", "ROLLBACK TO carry_group"));
      report.not_carried.emplace_back(name, std::move(written.error()));
    }
    TRY(into.run("Failed to keep a carry group", "RELEASE carry_group"));
  }
  TRY(transaction.commit("Failed to commit device row restore"));
  return report;
}

// Unlike read_carried_rows, this doesn't check for the columns first: a table without them makes
// the count fail, so the database must have the current schema.
CacheResult<int64_t> count_device_rows(Database& db, std::string_view user_id) {
  int64_t count = 0;
  for (auto table : tables_with_device_rows) {
    auto sql = fmt::format("SELECT COUNT(*) FROM {} WHERE cacheOwnerUserId = ?1 AND source = ?2", table);
    count += TRY(db.first<int64_t>("Failed to count device rows", sql, user_id, "device")).value_or(0);
  }
  return count;
}

}  // namespace vostel::cache
