/*
 * Offers the cache to the pages as named commands: opening it, asking for its state, and running
 * SQL. The handlers share one Cache. The init commands open the database, but the SQL commands use
 * Cache::run, which fails while it is closed, so a page has to initialize the cache first. Errors
 * of SQL commands are logged here and also returned to the page.
 */
#include "cache/commands.h"

#include "base/log.h"
#include "base/text.h"
#include "cache/cache.h"
#include "cache/page_sql.h"

namespace vostel::cache {
namespace {

constexpr Log log{"vostel_lib::cache::commands"};

using QuotedStatus = record::Unchecked<R"('"ready"' | '"recovered_from_reset"' | '"degraded"')">;

/// Returns the status as JSON text: pages expect the word with its quotes.
Task<Result<QuotedStatus>> cache_init_device(Cache& cache) {
  co_return json::string(record::to_text(CO_TRY(co_await cache.init())));
}

// The user id is only logged. The database belongs to the device, so the result is the same as
// that of cache_init_device.
Task<Result<QuotedStatus>> cache_init(Cache& cache, std::string userId) {
  log.info("[CacheCommands] Initializing device-scoped cache (user context: {})", userId);
  return cache_init_device(cache);
}

bool cache_is_initialized(Cache& cache) { return cache.is_open(); }

/// Returns where the previous database is, if this device couldn't read it and has begun a new one.
std::optional<std::string> unreadable_database(Cache& cache) {
  // Also empty while the database is closed, because the report belongs to the open connection.
  auto path = cache.unreadable_database();
  return path ? std::optional(valid_text(path->native())) : std::nullopt;
}

/// Returns at most 100 bytes, without cutting a character in half.
std::string_view beginning_of(std::string_view sql) {
  // If byte 100 continues a character, the end moves back to that character's first byte, which is
  // left out as well. A three-byte character at 99 to 101 gives 99 bytes. Shorter texts are
  // returned whole.
  size_t end = std::min<size_t>(sql.size(), 100);
  while (end > 0 && end < sql.size() && (sql[end] & 0xc0) == 0x80) --end;
  return sql.substr(0, end);
}

Task<CacheResult<SqlResult>> cache_execute_sql(Cache& cache, std::string sql, std::vector<json::value> params,
                                               record::TextOf<SqlMethod> method) {
  // A refused statement never reaches the queue of the database.
  if (auto valid = validate_sql(sql); !valid) {
    log.warn("[CacheCommands] cache_execute_sql: SQL validation failed: {}", valid.error().user_text());
    co_return std::unexpected(valid.error());
  }
  // Must come before the moves below, which empty `sql` and `method`. The parameters are not
  // logged, as they may hold user data.
  log.debug("[CacheCommands] cache_execute_sql: method={}, sql={}", method, beginning_of(sql));
  SqlBatchStatement statement{std::move(sql), std::move(params), std::move(method)};
  auto result = co_await cache.run(
      [statement = std::move(statement)](Database& db) { return execute_sql(db, statement); });
  if (!result) log.error("[CacheCommands] SQL execution error: {}", result.error().description());
  co_return result;
}

// The batch is a single group, so statements of other commands cannot run in between.
Task<CacheResult<std::vector<SqlResult>>> cache_execute_sql_batch(Cache& cache,
                                                                  std::vector<SqlBatchStatement> statements) {
  log.debug("[CacheCommands] cache_execute_sql_batch: {} statement(s)", statements.size());
  auto results = co_await cache.run(
      [statements = std::move(statements)](Database& db) { return execute_sql_batch(db, statements); });
  if (!results) log.error("[CacheCommands] SQL batch error: {}", results.error().description());
  co_return results;
}

}  // namespace

// The names in braces are the arguments that follow the Cache, in the order of the handler's
// parameters.
void add_commands(bridge::Commands& commands) {
  commands.add("cache_init", bridge::all_windows, cache_init, {"userId"});
  commands.add("cache_init_device", bridge::all_windows, cache_init_device);
  commands.add("cache_is_initialized", bridge::all_windows, cache_is_initialized);
  commands.add("cache.unreadable_database", bridge::main_window, unreadable_database);
  commands.add("cache_execute_sql", bridge::all_windows, cache_execute_sql, {"sql", "params", "method"});
  commands.add("cache_execute_sql_batch", bridge::all_windows, cache_execute_sql_batch, {"statements"});

  commands.add_error_log(log, "[CacheCommands] {command}: {error}", {"cache_init", "cache_init_device"});
}

}  // namespace vostel::cache
