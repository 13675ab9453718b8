#pragma once

#include "cache/sql.h"
#include "record/record.h"

/// SQL that pages write. They keep their synchronised rows here themselves, and get at nothing else: every
/// statement is read before it runs, and SQLite asks about each table that it touches.
namespace vostel::cache {

struct SqlBatchStatement {
  static constexpr std::string_view typescript =
      R"({ sql: string; params: unknown[]; method: "all" | "get" | "run" })";
  std::string sql;
  std::vector<json::value> params;
  std::string method;  ///< "all" rows, "get" the first one, or "run" a change

  static Result<SqlBatchStatement> from_json(const json::value& value);
};

struct SqlResult {
  std::vector<json::object> rows;  ///< by column name, sorted
  std::vector<std::string> columns;
  uint64_t rowsAffected = 0;
  record::Nullable<int64_t> lastInsertRowid;
};
BOOST_DESCRIBE_STRUCT(SqlResult, (), (rows, columns, rowsAffected, lastInsertRowid))

/// Refuses other kinds of statements and other tables, as far as the text shows them.
CacheResult<void> validate_sql(std::string_view sql);

/// What SQLite asks about each statement of a page.
Verdict sql_authorizer_callback(const SqlAccess& access);

CacheResult<SqlResult> execute_sql(Database& db, const SqlBatchStatement& statement);

/// All of them or none.
CacheResult<std::vector<SqlResult>> execute_sql_batch(Database& db,
                                                      const std::vector<SqlBatchStatement>& statements);

}  // namespace vostel::cache
