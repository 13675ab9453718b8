/*
 * Creates whatever the cache database lacks, keeps its version number and reads the columns of its
 * tables. initialize_schema() runs the split bootstrap statements, adds the index that duplicates
 * local vaults and stamps the version, all in one transaction. CREATE TABLE IF NOT EXISTS doesn't
 * alter an older table, so cache_predates_schema() has to be asked before the stamp: afterwards
 * the version no longer shows that the tables are old.
 */
#include "cache/schema.h"

#include <fmt/ranges.h>

#include <boost/algorithm/string/replace.hpp>
#include <boost/algorithm/string/trim.hpp>

#include "base/log.h"

namespace vostel::cache {
namespace {

constexpr Log log{"vostel_lib::cache::schema"};

constexpr std::string_view breakpoint = "--> statement-breakpoint";

/// The statements of the schema, changed so that they create only what is missing.
const std::vector<std::string>& statements() {
  static const std::vector<std::string> all = [] {
    std::vector<std::string> found;
    std::string_view rest = bootstrap_sql();
    while (!rest.empty()) {
      // After the last separator find() returns npos, which is cut to the length of the rest. The
      // last statement thus needs no separator, and remove_prefix() never goes past the end.
      size_t end = std::min(rest.find(breakpoint), rest.size());
      std::string statement(rest.substr(0, end));
      rest.remove_prefix(std::min(end + breakpoint.size(), rest.size()));
      boost::trim(statement);
      // "CREATE UNIQUE INDEX" doesn't contain "CREATE INDEX", so it needs its own item. Only these
      // exact spellings are changed: a statement of another kind runs as written each time the
      // schema is initialized.
      for (std::string kind : {"CREATE TABLE", "CREATE INDEX", "CREATE UNIQUE INDEX"})
        boost::replace_first(statement, kind, kind + " IF NOT EXISTS");
      if (!statement.empty()) found.push_back(std::move(statement));
    }
    return found;
  }();
  return all;
}

// Reads the columns from the table itself, so local_vault must exist before this runs. An index
// that is already there keeps the columns it was created with.
CacheResult<void> keep_second_copies(Database& db) {
  constexpr std::string_view failure = "Failed to keep second copies of local vaults";
  auto columns = TRY(read_table_columns(db, "local_vault"));
  TRY(db.run(failure, fmt::format("CREATE INDEX IF NOT EXISTS {} ON local_vault ({})", local_vault_copy,
                                  fmt::join(columns, ", "))));
  return {};
}

CacheResult<int64_t> read_schema_version(Database& db) {
  auto version = TRY(db.first<int64_t>("Failed to read the schema version", "PRAGMA user_version"));
  return version.value_or(0);
}

}  // namespace

CacheResult<void> initialize_schema(Database& db) {
  log.info("[Cache] Initializing schema from bootstrap SQL...");
  log.debug("[Cache] Found {} statements to execute", statements().size());
  auto transaction = TRY(Transaction::begin(db));  // one flush for all statements
  for (auto& statement : statements()) {
    if (auto made = db.batch(statement.c_str()); !made) {
      log.error("[Cache] Failed to execute: {}... Error: {}", statement.substr(0, 60), made.error().reason);
      return refuse(Kind::MigrationFailed, made.error().reason);
    }
  }

  TRY(keep_second_copies(db));

  int64_t version = TRY(read_schema_version(db));
  // A new database has version 0 and is stamped here. A higher version is kept, so that the newer
  // program still recognizes its own database.
  if (version > schema_version) {
    log.warn(
        "[Cache] Cache was written by a newer schema version {} (this build: {}) — using it as it is and "
        "keeping its version",
        version, schema_version);
  } else if (version < schema_version) {
    if (auto stamped = db.batch(("PRAGMA user_version = " + std::to_string(schema_version)).c_str());
        !stamped) {
      log.error("[Cache] Failed to stamp schema version: {}", stamped.error().reason);
      return refuse(Kind::MigrationFailed, stamped.error().reason);
    }
    version = schema_version;
  }
  TRY(transaction.commit());
  log.info("[Cache] Schema initialized successfully (version {})", version);
  return {};
}

CacheResult<bool> cache_predates_schema(Database& db) {
  int64_t version = TRY(read_schema_version(db));
  if (version >= schema_version) return false;
  // A new, empty database also has a low version, 0, but no tables yet. It has nothing to rebuild,
  // so the answer is no.
  if (TRY(read_table_columns(db, "cache_encrypted_keys")).empty()) return false;
  log.warn(
      "[Cache] Cache was written by schema version {} (current {}) — discarding it; a full sync will "
      "repopulate",
      version, schema_version);
  return true;
}

CacheResult<void> write_entry_wraps_bound_marker(Database& db) {
  TRY(db.run("Failed to mark the cache as prepared",
             "INSERT OR IGNORE INTO cache_metadata (key, value) VALUES (?1, '1')",
             "entry_wraps_bound:908-n5"));
  return {};
}

CacheResult<std::vector<std::string>> read_table_columns(Database& db, std::string_view table) {
  return db.rows<std::string>("Failed to read table info",
                              "SELECT name FROM pragma_table_info(?1) ORDER BY cid", table);
}

CacheResult<std::vector<std::string>> read_key_columns(Database& db, std::string_view table,
                                                       std::string_view failure) {
  // pk is 0 for a column outside the primary key, otherwise its position in the key, from 1. This
  // may differ from the order of the columns in the table.
  return db.rows<std::string>(failure, "SELECT name FROM pragma_table_info(?1) WHERE pk > 0 ORDER BY pk",
                              table);
}

}  // namespace vostel::cache
