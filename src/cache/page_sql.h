#pragma once

#include "cache/sql.h"
#include "record/record.h"

/// SQL that pages write. They manage their synchronized rows themselves and can't access anything else: every
/// statement is checked before it runs, and SQLite asks for permission for each table.
namespace vostel::cache {

enum class SqlMethod {
  all,  ///< reads all rows
  get,  ///< reads the first row
  run,  ///< changes rows
};
BOOST_DESCRIBE_ENUM(SqlMethod, all, get, run)

struct SqlBatchStatement {
  static constexpr std::string_view typescript = "{ sql: string; params: unknown[]; method: SqlMethod }";
  std::string sql;
  std::vector<json::value> params;
  record::TextOf<SqlMethod> method;

  static Result<SqlBatchStatement> from_json(const json::value& value);
};

struct SqlResult {
  std::vector<json::object> rows;  ///< by column name, sorted
  std::vector<std::string> columns;
  uint64_t rowsAffected = 0;
  record::Nullable<int64_t> lastInsertRowid;
};
BOOST_DESCRIBE_STRUCT(SqlResult, (), (rows, columns, rowsAffected, lastInsertRowid))

/// Rejects other kinds of statements and other tables, as far as the text shows them.
CacheResult<void> validate_sql(std::string_view sql);

/// Decides about each access that SQLite reports for a page's statement.
Verdict sql_authorizer_callback(const SqlAccess& access);

CacheResult<SqlResult> execute_sql(Database& db, const SqlBatchStatement& statement);

/// Runs all statements. After an error, none of them has an effect.
CacheResult<std::vector<SqlResult>> execute_sql_batch(Database& db,
                                                      const std::vector<SqlBatchStatement>& statements);

}  // namespace vostel::cache
