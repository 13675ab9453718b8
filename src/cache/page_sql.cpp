/*
 * Checks and runs SQL that arrives as text from pages, and turns the results into JSON.
 * validate_sql looks at the text, and sql_authorizer_callback answers for the accesses that SQLite
 * finds in it. execute_sql binds the parameters and hands the statement to change for "run", or to
 * query for "all" and "get". execute_sql_batch wraps a series of such calls in one transaction.
 * Both checks use the same list of allowed tables, so a table that pages need has to be added
 * there.
 */
#include "cache/page_sql.h"

#include <sqlite3.h>

#include <algorithm>
#include <cmath>
#include <deque>
#include <numeric>

#include "base/encoding.h"
#include "base/log.h"
#include "base/text.h"
#include "cache/guards.h"

namespace vostel::cache {
namespace {

constexpr Log log{"vostel_lib::cache::commands"};

// Names must be in lower case here, because table_name lowers unquoted names and the comparison is
// exact.
constexpr std::string_view allowed_tables[] = {
    "cache_encrypted_host",
    "cache_encrypted_keys",
    "cache_encrypted_folder",
    "cache_encrypted_identity",
    "cache_encrypted_fingerprint",
    "cache_metadata",
    "cache_personal_workspace",
    "sync_queue",
    "sync_state",
    "cache_team_keys",
    "sync_quarantine",
    "dead_letter_queue",
    "cache_shared_entry",
    "cache_user_folder_favorites",
    "cache_user_host_auth_overrides",
};
bool is_allowed(std::string_view table) {
  return std::ranges::find(allowed_tables, table) != std::end(allowed_tables);
}

// The blank belongs to the match, so that a longer word such as SELECTED doesn't count. A
// statement that begins with WITH is refused as well.
constexpr std::string_view statement_kinds[] = {"SELECT ", "INSERT ", "UPDATE ", "DELETE "};
constexpr std::string_view table_keywords[] = {"FROM ", "INTO ", "UPDATE ", "JOIN "};

char to_upper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; }

/// Returns the text in upper case, with blanks in place of 'literals', whose words have no meaning here.
std::string masked(std::string_view sql) {
  // The mask is as long as the text, so a position found in the mask is valid in the text too.
  std::string mask(sql.size(), ' ');
  bool in_literal = false;
  for (size_t i = 0; i < sql.size(); ++i) {
    // A doubled quote inside a literal, as in 'it''s', switches the flag off and on again, so the
    // rest of the literal stays masked.
    if (sql[i] == '\'') in_literal = !in_literal;
    if (!in_literal || sql[i] == '\'') mask[i] = to_upper(sql[i]);
  }
  return mask;
}

/// SQLite allows every byte outside ASCII in a name, so this must do the same.
bool is_in_name(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' ||
         static_cast<uint8_t>(c) >= 0x80;
}

/// Returns the table name at the beginning of `rest`, or an empty text if there is none.
CacheResult<std::string> table_name(std::string_view rest) {
  constexpr std::string_view opening = "`\"[", closing = "`\"]";
  // The opening and closing characters pair up by position, so [ is closed by ]. A quoted name
  // keeps its case and matches the list only if it is written in lower case.
  if (size_t quote = rest.empty() ? rest.npos : opening.find(rest.front()); quote != opening.npos) {
    size_t end = rest.find(closing[quote], 1);
    if (end != rest.npos) return std::string(rest.substr(1, end - 1));
    log.warn("[CacheCommands] validate_sql: Malformed SQL — unclosed {} identifier", opening[quote]);
    return refuse(Kind::InvalidState, "Malformed SQL: unclosed quoted identifier");
  }
  // Ends at the first character that can't be in a name: "sync_state WHERE" gives sync_state,
  // "(SELECT" gives an empty name, and "main.sync_state" gives main, which validate_sql refuses.
  std::string name(rest.begin(), std::ranges::find_if_not(rest, is_in_name));
  std::ranges::transform(name, name.begin(), ascii_lower);
  return name;
}

// In the order of SQLite's codes.
constexpr std::string_view action_names[] = {
    "Unknown",         "CreateIndex",     "CreateTable",
    "CreateTempIndex", "CreateTempTable", "CreateTempTrigger",
    "CreateTempView",  "CreateTrigger",   "CreateView",
    "Delete",          "DropIndex",       "DropTable",
    "DropTempIndex",   "DropTempTable",   "DropTempTrigger",
    "DropTempView",    "DropTrigger",     "DropView",
    "Insert",          "Pragma",          "Read",
    "Select",          "Transaction",     "Update",
    "Attach",          "Detach",          "AlterTable",
    "Reindex",         "Analyze",         "CreateVtable",
    "DropVtable",      "Function",        "Savepoint",
    "Recursive",
};

// SQLite passes null for details that don't apply to an action, and a string_view must not be made
// from null.
std::string_view shown(const char* text) { return text ? text : ""; }

/// Logs a failed step and returns the error for the caller.
std::unexpected<CacheError> failed(std::string_view logged, std::string_view told, const SqlFault& fault) {
  log.error("[CacheCommands] Failed to {}: {}", logged, fault.reason);
  return std::unexpected(fault.as(fmt::format("Failed to {}", told)));
}

/// Binds JSON values and owns the texts that were created for them.
class Parameters {
 public:
  void bind(Statement& statement, const std::vector<json::value>& params) {
    // SQLite numbers parameters from 1.
    int index = 0;
    for (auto& value : params) bind(statement, ++index, value);
  }

 private:
  void bind(Statement& statement, int index, const json::value& value) {
    switch (value.kind()) {
      case json::kind::null:
        return statement.put(index, std::nullopt);
      case json::kind::bool_:
        return statement.put(index, value.get_bool());
      case json::kind::int64:
        return statement.put(index, value.get_int64());
      case json::kind::uint64:
        // Below the limit it would have been parsed as signed.
        if (value.get_uint64() > INT64_MAX)
          return statement.put(index, static_cast<double>(value.get_uint64()));
        return statement.put(index, value.get_uint64());
      case json::kind::double_:
        return statement.put(index, value.get_double());
      case json::kind::string:
        return statement.put(index, std::string_view(value.get_string()));
      case json::kind::array:
      case json::kind::object:
        return statement.put(index, made_.emplace_back(json::serialize(value)));
    }
  }
  // A deque keeps its elements in place when it grows at the end, so texts bound earlier stay
  // valid. In a vector, they could move.
  std::deque<std::string> made_;
};

// Values that JSON can't hold become null: infinite numbers, NaN, and text that isn't UTF-8. Blobs
// become base64 text.
json::value to_json(const SqlView& value, const json::storage_ptr& storage) {
  struct {
    const json::storage_ptr& storage;
    json::value operator()(std::monostate) const { return nullptr; }
    json::value operator()(int64_t number) const { return number; }
    json::value operator()(double number) const {
      return std::isfinite(number) ? json::value(number) : nullptr;
    }
    json::value operator()(std::string_view text) const {
      return is_utf8(as_bytes(text)) ? json::value(text, storage) : nullptr;
    }
    json::value operator()(ByteView blob) const { return json::value(to_base64(blob), storage); }
  } convert{storage};
  return std::visit(convert, value);
}

/// Returns the columns sorted by name. If two have the same name, the later one is used.
std::vector<int> order_of(const std::vector<std::string>& columns) {
  std::vector<int> order(columns.size());
  std::iota(order.begin(), order.end(), 0);
  auto name = [&](int column) { return std::string_view(columns[static_cast<size_t>(column)]); };
  // Of equal names, the higher index sorts first, and unique keeps the first. Columns id, name, id
  // sort to 2, 0, 1 and leave 2, 1.
  std::ranges::sort(order, [&](int a, int b) { return name(a) != name(b) ? name(a) < name(b) : a > b; });
  order.erase(std::ranges::unique(order, {}, name).begin(), order.end());
  return order;
}

CacheResult<SqlResult> query(Statement& statement, bool only_first) {
  SqlResult result;
  for (int i = 0; i < statement.columns(); ++i) result.columns.push_back(statement.column_name(i));
  auto order = order_of(result.columns);
  // The rows have many small values, which are allocated and freed together.
  auto storage = json::make_shared_resource<json::monotonic_resource>();
  for (;;) {
    auto more = statement.step();
    if (!more) return failed("fetch row", "fetch row", more.error());
    if (!*more) break;
    // Continues to the end even if one row is enough: otherwise a change wouldn't be kept.
    if (only_first && !result.rows.empty()) continue;
    // Each row shares ownership of the storage, so the rows stay valid after this function
    // returns.
    auto& row = result.rows.emplace_back(storage);
    row.reserve(order.size());
    for (int i : order)
      row.emplace(result.columns[static_cast<size_t>(i)], to_json(statement.view(i), storage));
    // A plain SELECT can stop after its first row. An INSERT with RETURNING goes on through the
    // loop until it is done.
    if (only_first && statement.only_reads()) break;
  }
  log.debug("[CacheCommands] Query completed: {} rows returned", result.rows.size());
  return result;
}

CacheResult<SqlResult> change(Database& db, Statement& statement) {
  constexpr std::string_view told = "execute", logged = "execute mutation";
  // Must be checked before the first step, which already makes the change.
  if (statement.columns() > 0) return failed(logged, told, {SQLITE_MISUSE, "the statement returns rows"});
  auto changed = statement.run();
  if (!changed) return failed(logged, told, changed.error());
  // Belongs to the connection and not to the statement, so it is read before anything else can
  // insert.
  int64_t last_row_id = db.last_row_id();
  log.debug("[CacheCommands] Mutation completed: {} rows affected, last_rowid={}", *changed, last_row_id);
  return SqlResult{.rowsAffected = static_cast<uint64_t>(*changed), .lastInsertRowid = last_row_id};
}

}  // namespace

Result<SqlBatchStatement> SqlBatchStatement::from_json(const json::value& value) {
  auto parts = [](const json::value& sql, const json::value& params,
                  const json::value& method) -> Result<SqlBatchStatement> {
    return SqlBatchStatement{TRY(record::from_json<std::string>(sql)),
                             TRY(record::from_json<std::vector<json::value>>(params)),
                             TRY(record::from_json<record::TextOf<SqlMethod>>(method))};
  };
  // Two forms are accepted: the array [sql, params, method], where all three parts are required,
  // and an object, where missing params count as an empty list.
  if (auto* list = value.if_array()) {
    if (list->size() != 3) return fail("invalid length, expected sql, params and method");
    return parts((*list)[0], (*list)[1], (*list)[2]);
  }
  auto* object = value.if_object();
  if (!object) return fail("expected an object with sql, params and method");
  // Checked here so that at() below finds both keys.
  for (auto key : {"sql", "method"})
    if (!object->contains(key)) return fail(fmt::format("missing field `{}`", key));
  auto* params = object->if_contains("params");
  return parts(object->at("sql"), params ? *params : json::array(), object->at("method"));
}

CacheResult<void> validate_sql(std::string_view text) {
  std::string_view sql = trimmed(text);
  std::string mask = masked(sql);
  if (std::ranges::none_of(statement_kinds, [&](auto kind) { return mask.starts_with(kind); })) {
    log.warn("[CacheCommands] validate_sql: Blocked non-DML statement");
    return refuse(Kind::InvalidState, "Unauthorized SQL statement type");
  }

  // Each round takes the earliest keyword from `position` on and checks the name after it. In
  // "SELECT * FROM sync_state JOIN cache_metadata", FROM is found at 9 and the name is read at 14;
  // the next round starts there and finds JOIN at 25. When no keyword is left, the text passes.
  for (size_t position = 0;;) {
    size_t at = mask.npos, after = mask.npos;
    for (auto keyword : table_keywords) {
      // npos is the largest value, so a keyword that isn't found can't win.
      if (size_t found = mask.find(keyword, position); found < at) {
        at = found;
        after = found + keyword.size();
      }
    }
    if (at == mask.npos) return {};
    position = after;

    std::string_view rest = trimmed(sql.substr(after));
    // In "ON CONFLICT ... DO UPDATE SET", no table follows UPDATE. Since sql was trimmed, `rest`
    // reaches to its end, and the length of `rest` gives its position in the mask, where "set" is
    // in upper case.
    bool upserts = mask[at] == 'U' && mask.substr(mask.size() - rest.size(), 3) == "SET";
    if (upserts) continue;
    std::string name = TRY(table_name(rest));
    // The name is empty before a subquery, for example, as in "FROM (SELECT ...". The FROM inside
    // it is found in a later round.
    if (name.empty() || is_allowed(name)) continue;
    log.warn("[CacheCommands] validate_sql: Blocked reference to unknown table: {}", name);
    return refuse(Kind::InvalidState, "Unauthorized table reference: " + name);
  }
}

Verdict sql_authorizer_callback(const SqlAccess& access) {
  std::string_view table = shown(access.first);
  switch (access.action) {
    case SQLITE_SELECT:
    case SQLITE_FUNCTION:
    case SQLITE_RECURSIVE:
      return Verdict::allow;

    case SQLITE_READ:
      // Reading this temporary table gives null, where a denial would make the whole statement
      // fail.
      if (table == native_writer && shown(access.database) == "temp") return Verdict::read_as_null;
      [[fallthrough]];
    case SQLITE_INSERT:
    case SQLITE_UPDATE:
    case SQLITE_DELETE:
      // A missing database name counts as main. The table name alone isn't enough: a table of the
      // same name in temp or in an attached database is denied.
      if ((!access.database || shown(access.database) == "main") && is_allowed(table)) return Verdict::allow;
      log.warn("[CacheCommands] SQL authorizer: denied table {}.{}",
               access.database ? fmt::format("Some(\"{}\")", access.database) : "None", table);
      return Verdict::deny;

    default:
      // A code beyond the names is shown as Unknown. The cast turns a negative code into a huge
      // number, which ends up there too.
      size_t known = static_cast<size_t>(access.action) < std::size(action_names) ? access.action : 0;
      log.warn("[CacheCommands] SQL authorizer: denied action {} {} {}", action_names[known], table,
               shown(access.second));
      return Verdict::deny;
  }
}

CacheResult<SqlResult> execute_sql(Database& db, const SqlBatchStatement& request) {
  // A text that is already compiled for a page can skip this check, because here it is compiled
  // only after passing it.
  if (!db.has_compiled(request.sql, Author::page)) TRY(validate_sql(request.sql));
  const std::string& method = request.method;
  bool changes = method == "run";
  if (!changes && method != "all" && method != "get") {
    log.error("[CacheCommands] Unknown method: {}", method);
    return refuse(Kind::InvalidState, "Unknown method: " + method);
  }

  auto statement = db.prepare(request.sql, Author::page);
  if (!statement) return failed("prepare statement", "prepare", statement.error());
  // Checked before binding, since SQLite treats a parameter left unbound as null. Two values for
  // three placeholders are reported as "got 2, needed 3".
  if (static_cast<size_t>(statement->parameters()) != request.params.size()) {
    SqlFault fault{SQLITE_RANGE, fmt::format("wrong number of parameters: got {}, needed {}",
                                             request.params.size(), statement->parameters())};
    return changes ? failed("execute mutation", "execute", fault) : failed("execute query", "query", fault);
  }
  // Has to live until the statement has run, because it owns texts that were bound to it.
  Parameters parameters;
  parameters.bind(*statement, request.params);
  return changes ? change(db, *statement) : query(*statement, method == "get");
}

CacheResult<std::vector<SqlResult>> execute_sql_batch(Database& db,
                                                      const std::vector<SqlBatchStatement>& statements) {
  std::vector<SqlResult> results;
  if (statements.empty()) return results;
  // All texts are checked before the transaction opens, so a refused one needs no rollback.
  for (auto& statement : statements) TRY(validate_sql(statement.sql));
  // SQLite can't nest BEGIN, and a rollback here would also undo the changes of whoever opened the
  // transaction.
  if (db.in_transaction())
    return refuse(Kind::InvalidState, "A transaction is already open on the cache connection");

  auto transaction = TRY(Transaction::begin(db, "Failed to begin the batch"));
  auto undo = [&](CacheError error) {
    // The caller gets the error that stopped the batch; a failed rollback is just logged.
    if (auto undone = transaction.roll_back(); !undone)
      log.error("[CacheCommands] cache_execute_sql_batch: rollback failed: {}", undone.error().reason);
    return std::unexpected(std::move(error));
  };
  for (auto& statement : statements) {
    auto result = execute_sql(db, statement);
    if (!result) return undo(std::move(result.error()));
    results.push_back(std::move(*result));
  }
  // A failed commit can leave the transaction open, so it is rolled back as well.
  if (auto committed = transaction.commit("Failed to commit the batch"); !committed)
    return undo(std::move(committed.error()));
  return results;
}

}  // namespace vostel::cache
