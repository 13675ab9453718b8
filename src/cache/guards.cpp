/*
 * Builds temporary SQLite triggers that abort a statement before it breaks one of the two rules.
 * They belong to the connection and aren't stored in the database file, so both install functions
 * are needed again for each new connection. The owner guards are made per table from the columns
 * found in the schema. The native-only guards protect single rows of one table and look up the
 * writer in a temporary table.
 */
#include "cache/guards.h"

#include <fmt/format.h>

#include <algorithm>
#include <boost/algorithm/string/replace.hpp>

#include "cache/schema.h"

namespace vostel::cache {
namespace {

constexpr std::string_view owner_failure = "Failed to install the owner guards";

/// Escapes a name for use in double quotes.
std::string in_quotes(const std::string& name) { return boost::replace_all_copy(name, "\"", "\"\""); }

CacheResult<void> guard_table(Database& db, const std::string& table) {
  auto create = [&](const std::string& trigger) -> CacheResult<void> {
    if (auto made = db.batch(trigger.c_str()); !made) return std::unexpected(made.error().as(owner_failure));
    return {};
  };
  std::string name = in_quotes(table);
  // IS NOT treats NULL as a value, so giving an owner to a row that has none is refused too.
  TRY(create(fmt::format(R"(CREATE TEMP TRIGGER IF NOT EXISTS "keep_owner_{0}"
    BEFORE UPDATE OF cacheOwnerUserId ON main."{0}" FOR EACH ROW
    WHEN NEW.cacheOwnerUserId IS NOT OLD.cacheOwnerUserId
    BEGIN SELECT RAISE(ABORT, 'a cache row never changes its owner'); END)",
                         name)));

  // If the owner is part of the key, an insert can't replace another owner's row.
  auto keys = TRY(read_key_columns(db, table, owner_failure));
  if (keys.empty() || std::ranges::find(keys, "cacheOwnerUserId") != keys.end()) return {};
  std::string same_key;
  // Each term ends in AND because the owner comparison follows. The keys a and b give: held."a" IS
  // NEW."a" AND held."b" IS NEW."b" AND.
  for (auto& key : keys) same_key += fmt::format(R"(held."{0}" IS NEW."{0}" AND )", in_quotes(key));
  // INSERT OR REPLACE deletes the other owner's row and updates nothing, so the update trigger
  // above would not fire.
  return create(fmt::format(R"(CREATE TEMP TRIGGER IF NOT EXISTS "keep_owner_on_insert_{0}"
    BEFORE INSERT ON main."{0}" FOR EACH ROW
    WHEN EXISTS (SELECT 1 FROM main."{0}" AS held
                 WHERE {1}held.cacheOwnerUserId IS NOT NEW.cacheOwnerUserId)
    BEGIN SELECT RAISE(ABORT, 'a cache row never changes its owner'); END)",
                            name, same_key));
}

/// A condition that is true for rows whose key only the back end may write.
std::string native_only_condition(std::string_view row) {
  std::string condition;
  // In GLOB the underscore is an ordinary character and the asterisk matches any rest, so kt_*
  // covers kt_a but not kta.
  for (auto pattern : native_only_keys)
    condition += fmt::format("{}{}.key GLOB '{}'", condition.empty() ? "" : " OR ", row, pattern);
  return "(" + condition + ")";
}

}  // namespace

CacheResult<void> install_owner_guards(Database& db) {
  // Only tables that exist now are found, so they must have been created before the call.
  auto tables = TRY(db.rows<std::string>(owner_failure,
                                         "SELECT m.name FROM main.sqlite_master AS m WHERE m.type = 'table' "
                                         "AND EXISTS (SELECT 1 FROM pragma_table_info(m.name) "
                                         "WHERE name = ?1) ORDER BY m.name",
                                         "cacheOwnerUserId"));
  for (auto& table : tables) TRY(guard_table(db, table));
  return {};
}

CacheResult<void> install_native_only_guards(Database& db) {
  // The batch empties the writer table before it inserts the 1, so a repeated installation still
  // leaves a single row.
  std::string guard;
  auto add = [&](std::string_view event, const std::string& condition) {
    // IS NOT 1 is also true for NULL, which is what a page reads. With <> the comparison would
    // give NULL and the trigger would not fire.
    guard += fmt::format(R"(
      CREATE TEMP TRIGGER IF NOT EXISTS native_only_metadata_{0}
      BEFORE {0} ON main.cache_metadata FOR EACH ROW
      WHEN ({1}) AND (SELECT yes FROM temp.{2}) IS NOT 1
      BEGIN SELECT RAISE(ABORT, 'this cache row is written by vostel only'); END;)",
                         event, condition, native_writer);
  };
  // REPLACE deletes rows without firing delete triggers unless triggers are recursive.
  guard = fmt::format(R"(PRAGMA recursive_triggers = ON;
      CREATE TEMP TABLE IF NOT EXISTS {0} (yes INTEGER NOT NULL);
      DELETE FROM temp.{0};
      INSERT INTO temp.{0} (yes) VALUES (1);)",
                      native_writer);
  add("insert", native_only_condition("NEW"));
  // The last case moves a row to the row id of a protected one.
  add("update", native_only_condition("OLD") + " OR " + native_only_condition("NEW") +
                    " OR (NEW.rowid IS NOT OLD.rowid AND EXISTS (SELECT 1 FROM main.cache_metadata AS held"
                    " WHERE held.rowid = NEW.rowid AND " +
                    native_only_condition("held") + "))");
  add("delete", native_only_condition("OLD"));
  if (auto made = db.batch(guard.c_str()); !made)
    return std::unexpected(made.error().as("Failed to install the guards of vostel's own rows"));
  return {};
}

}  // namespace vostel::cache
