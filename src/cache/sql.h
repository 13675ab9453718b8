#pragma once

#include <boost/describe.hpp>
#include <boost/mp11.hpp>
#include <chrono>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "base/file.h"
#include "cache/error.h"

struct sqlite3;
struct sqlite3_stmt;

/// SQLite with types. A row is a struct described for Boost, whose members are filled in the order of the
/// columns, or a single value:
///
///     struct Account { std::string userId; std::optional<int64_t> expiresAt; };
///     BOOST_DESCRIBE_STRUCT(Account, (), (userId, expiresAt))
///     auto account = TRY(db.first<Account>("Failed to read the account",
///                                          "SELECT userId, expiresAt FROM accounts WHERE userId = ?1", id));
///
/// Texts, integers, bool and SqlValue can be columns; `std::optional` takes NULL. A column that can't be read
/// as its type is an error, never a guess.
namespace vostel::cache {

/// What SQLite said.
struct SqlFault {
  int code;
  std::string reason;

  bool unreadable() const;  ///< no database, or none that this key opens
  CacheError as(std::string_view failure, Kind kind = Kind::OperationFailed) const {
    return {kind, std::string(failure) + ": " + reason};
  }
  operator Error() const { return {reason, reason}; }
};

/// Any value, as SQLite keeps it.
using SqlValue = std::variant<std::monostate, int64_t, double, std::string, Bytes>;
using SqlView = std::variant<std::monostate, int64_t, double, std::string_view, ByteView>;

/// Who wrote a statement. What a page wrote is held against the page rule whenever it is compiled, also when
/// SQLite compiles it again between two steps because the schema has changed.
enum class Author { vostel, page };

/// What a statement wants to do, in the words of sqlite3_set_authorizer.
struct SqlAccess {
  int action;
  const char *first, *second;  ///< often a table and a column; either may be null
  const char* database;        ///< "main", "temp", or null where it says nothing
};
enum class Verdict { allow, deny, read_as_null };
using PageRule = Verdict (*)(const SqlAccess&);

/// A compiled statement. It must not outlive its database, which keeps it for the next use.
class Statement {
 public:
  Statement(Statement&&) = default;
  ~Statement();

  /// Texts must stay where they are until the last step.
  template <class... Values>
  void bind(const Values&... values) {
    int index = 0;
    (put(++index, values), ...);
  }
  void put(int index, std::nullopt_t);
  void put(int index, std::string_view text);
  void put(int index, const std::string& text) { put(index, std::string_view(text)); }
  void put(int index, const char* text) { put(index, std::string_view(text)); }
  void put(int index, double number);
  void put(int index, std::integral auto number) { put_integer(index, static_cast<int64_t>(number)); }
  void put(int index, const SqlValue& value);
  template <class T>
  void put(int index, const std::optional<T>& value) {
    value ? put(index, *value) : put(index, std::nullopt);
  }

  Result<bool, SqlFault> step();    ///< true when there is a row to read
  Result<int64_t, SqlFault> run();  ///< to its end, and ready to run again; gives the number of rows changed

  template <class Row>
  Result<Row, SqlFault> row() {
    Row row{};
    if constexpr (boost::describe::has_describe_members<Row>::value) {
      int column = 0;
      using Members = boost::describe::describe_members<Row, boost::describe::mod_public>;
      boost::mp11::mp_for_each<Members>([&](auto member) { get(column++, row.*member.pointer); });
    } else {
      get(0, row);
    }
    if (misread_) return std::unexpected(*std::exchange(misread_, std::nullopt));
    return row;
  }

  int parameters() const;  ///< the highest number of one
  int columns() const;
  std::string column_name(int column) const;
  SqlView view(int column) const;  ///< until the next step
  SqlValue value(int column) const;
  bool only_reads() const;

 private:
  friend class Database;
  struct Finalize {
    void operator()(sqlite3_stmt* statement) const;
  };
  struct Hash : std::hash<std::string_view> {
    using is_transparent = void;
  };
  using Compiled =
      std::unordered_multimap<std::string, std::unique_ptr<sqlite3_stmt, Finalize>, Hash, std::equal_to<>>;

  /// What a connection and its statements share.
  struct Shared {
    PageRule page_rule = nullptr;
    bool damaged = false;            ///< a page didn't read
    Author author = Author::vostel;  ///< of the statement that is being compiled or stepped
    Compiled idle[2];                ///< by author
  };

  Statement(Shared& shared, Author author, Compiled::node_type compiled)
      : shared_(&shared), author_(author), compiled_(std::move(compiled)) {}
  sqlite3_stmt* handle() const { return compiled_.mapped().get(); }

  void put_integer(int index, int64_t number);
  void get(int column, std::string& text);
  void get(int column, bool& flag) { flag = get_integer(column) != 0; }
  void get(int column, SqlValue& any) { any = value(column); }
  template <std::integral T>
  void get(int column, T& number) {
    int64_t stored = get_integer(column);
    if (!std::in_range<T>(stored)) misread(column);
    number = static_cast<T>(stored);
  }
  template <class T>
  void get(int column, std::optional<T>& value) {
    if (!is_null(column)) get(column, value.emplace());
  }
  int64_t get_integer(int column);
  bool is_null(int column) const;
  void misread(int column);

  Shared* shared_;
  Author author_;
  Compiled::node_type compiled_;
  int unbound_ = 0;                  ///< why a value could not be bound
  std::optional<SqlFault> misread_;  ///< the first column that was not what its member takes
};

/// One open database file. One thread at a time uses it.
///
/// The calls that run a statement take first what its failure is called in the log.
class Database {
 public:
  enum class Mode { create, existing };
  static Result<Database, SqlFault> open(const fs::path& path, Mode mode);

  Database(Database&&) = default;
  Database& operator=(Database&&) = default;
  ~Database() = default;

  /// Runs a change to its end and gives the number of rows that it changed.
  template <class... Values>
  CacheResult<int64_t> run(std::string_view failure, std::string_view sql, const Values&... values) {
    auto statement = TRY(start(failure, sql));
    statement.bind(values...);
    auto changed = statement.run();
    if (!changed) return std::unexpected(changed.error().as(failure));
    return *changed;
  }

  template <class Row, class... Values>
  CacheResult<std::vector<Row>> rows(std::string_view failure, std::string_view sql,
                                     const Values&... values) {
    return read<Row>(failure, sql, std::numeric_limits<size_t>::max(), values...);
  }

  template <class Row, class... Values>
  CacheResult<std::optional<Row>> first(std::string_view failure, std::string_view sql,
                                        const Values&... values) {
    auto found = TRY(read<Row>(failure, sql, 1, values...));
    if (found.empty()) return std::nullopt;
    return std::move(found.front());
  }

  /// Several statements at once, without values; stops at the first that fails.
  Result<void, SqlFault> batch(const char* sql);

  /// Behind the statement there may be only white space and comments.
  Result<Statement, SqlFault> prepare(std::string_view sql, Author author = Author::vostel);

  /// Whether the same text was allowed before and is still at hand.
  bool has_compiled(std::string_view sql, Author author) const {
    return shared_->idle[static_cast<size_t>(author)].contains(sql);
  }

  /// Until it is set, pages may do nothing.
  void set_page_rule(PageRule rule) { shared_->page_rule = rule; }

  /// Whether a statement has found the file damaged.
  bool damaged() const { return shared_->damaged; }
  bool in_transaction() const;
  int64_t last_row_id() const;
  void set_busy_timeout(std::chrono::milliseconds time);

 private:
  struct Close {
    void operator()(sqlite3* handle) const;
  };
  Database() = default;
  CacheResult<Statement> start(std::string_view failure, std::string_view sql);

  template <class Row, class... Values>
  CacheResult<std::vector<Row>> read(std::string_view failure, std::string_view sql, size_t limit,
                                     const Values&... values) {
    auto statement = TRY(start(failure, sql));
    statement.bind(values...);
    std::vector<Row> rows;
    while (rows.size() < limit) {
      auto more = statement.step();
      if (!more) return std::unexpected(more.error().as(failure));
      if (!*more) break;
      auto row = statement.row<Row>();
      if (!row) return std::unexpected(row.error().as(failure));
      rows.push_back(std::move(*row));
    }
    return rows;
  }

  std::unique_ptr<sqlite3, Close> handle_;
  std::unique_ptr<Statement::Shared> shared_ =
      std::make_unique<Statement::Shared>();  // gone before the handle
};

/// All or nothing: what was written since `begin` is undone unless it is committed. Inside an open
/// transaction it joins that one, whose owner then decides; so routines that use one can call each other.
class Transaction {
 public:
  static CacheResult<Transaction> begin(Database& db,
                                        std::string_view failure = "Failed to begin transaction");
  Transaction(Transaction&& other) noexcept : db_(std::exchange(other.db_, nullptr)) {}
  ~Transaction() { (void)roll_back(); }

  CacheResult<void> commit(std::string_view failure = "Failed to commit");
  Result<void, SqlFault> roll_back();  ///< for a caller who must know whether that worked

 private:
  explicit Transaction(Database* db) : db_(db) {}
  Database* db_;  ///< none when it joined another, or when it is over
};

}  // namespace vostel::cache
