#pragma once

#include <array>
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

/// SQLite with types. A row is a single value or a struct described for Boost, whose members get the columns
/// in their order:
///
///     struct Account { std::string userId; std::optional<int64_t> expiresAt; };
///     BOOST_DESCRIBE_STRUCT(Account, (), (userId, expiresAt))
///     auto account = TRY(db.first<Account>("Failed to read the account",
///                                          "SELECT userId, expiresAt FROM accounts WHERE userId = ?1", id));
///
/// Columns can be texts, integers, bool and SqlValue, and `std::optional` for NULL. A column that doesn't fit
/// its type is an error and is never converted.
namespace vostel::cache {

/// An error that SQLite reported.
struct SqlFault {
  int code;
  std::string reason;

  bool unreadable() const;  ///< not a database, or not readable with this key
  /// A full or read-only disk always has its own kind.
  CacheError as(std::string_view failure, Kind kind = Kind::OperationFailed) const;
  operator Error() const { return {reason, reason}; }
};

/// Any value, as SQLite stores it.
using SqlValue = std::variant<std::monostate, int64_t, double, std::string, Bytes>;
using SqlView = std::variant<std::monostate, int64_t, double, std::string_view, ByteView>;

/// Who wrote a statement. Statements of pages are checked against the page rule whenever they are compiled,
/// also when SQLite compiles them again between two steps because the schema has changed.
enum class Author { vostel, page };

/// An access that a statement requires, with the arguments of sqlite3_set_authorizer.
struct SqlAccess {
  int action;
  const char *first, *second;  ///< often a table and a column; either may be null
  const char* database;        ///< "main", "temp", or null if SQLite names none
};
enum class Verdict { allow, deny, read_as_null };
using PageRule = Verdict (*)(const SqlAccess&);

/// A compiled statement. It must not outlive its database, which keeps it for reuse.
class Statement {
 public:
  Statement(Statement&&) = default;
  ~Statement();

  /// The texts must stay valid until the last step.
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
  Result<int64_t, SqlFault> run();  ///< runs it to its end and resets it; returns the number of changed rows

  template <class Row>
  Result<Row, SqlFault> row() {
    Row row{};
    if constexpr (boost::describe::has_describe_members<Row>::value) {
      int column = 0;
      using Members = boost::describe::describe_members<Row, boost::describe::mod_public |
                                                                 boost::describe::mod_inherited>;
      boost::mp11::mp_for_each<Members>([&](auto member) { get(column++, row.*member.pointer); });
    } else {
      get(0, row);
    }
    if (misread_) return std::unexpected(*std::exchange(misread_, std::nullopt));
    return row;
  }

  int parameters() const;  ///< the highest parameter number
  int columns() const;
  std::string column_name(int column) const;
  SqlView view(int column) const;  ///< valid until the next step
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

  /// Shared by a connection and its statements.
  struct Shared {
    PageRule page_rule = nullptr;
    bool damaged = false;            ///< a page could not be read
    Author author = Author::vostel;  ///< of the statement that is being compiled or run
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
  std::optional<SqlFault> misread_;  ///< the first column that didn't fit its member
};

/// An open database file. Only one thread at a time may use it.
///
/// Functions that run a statement take the log's text for a failure as their first argument.
class Database {
 public:
  enum class Mode { create, existing };
  static Result<Database, SqlFault> open(const fs::path& path, Mode mode);

  Database(Database&&) = default;
  Database& operator=(Database&&) = default;
  ~Database();

  /// Runs a change to its end and returns the number of changed rows.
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

  /// Runs several statements without values. Stops at the first that fails.
  Result<void, SqlFault> batch(const char* sql);

  /// Only white space and comments may follow the statement.
  Result<Statement, SqlFault> prepare(std::string_view sql, Author author = Author::vostel);

  /// Whether this text was compiled before and is still cached.
  bool has_compiled(std::string_view sql, Author author) const {
    return shared_->idle[static_cast<size_t>(author)].contains(sql);
  }

  /// Until this is called, statements of pages are rejected.
  void set_page_rule(PageRule rule) { shared_->page_rule = rule; }

  /// Whether a statement has found the file damaged.
  bool damaged() const { return shared_->damaged; }
  bool in_transaction() const;
  int64_t last_row_id() const;
  void set_busy_timeout(std::chrono::milliseconds time);

  /// Notes what the files look like now. From then on, a database that another program has moved, replaced or
  /// overwritten is recognized, and closing this one doesn't change the other.
  void remember_files();
  bool was_replaced() const;
  /// Whether another program has deleted the file without changing it: only this object has the data now.
  bool was_deleted() const;
  /// Writes a deleted file again, for a new connection, or a replaced one beside the other program's. Closing
  /// this one does so, too, but can't report errors.
  CacheResult<void> write_again();

 private:
  struct FileState {
    int64_t size;
    std::array<char, 64> beginning;  ///< encryption makes it another one whenever it is written
    bool operator==(const FileState&) const = default;
  };
  bool has_moved() const;
  std::optional<FileState> state_of(int file) const;
  bool has_changed(int file, const std::optional<FileState>& before) const;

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
  std::optional<FileState> database_, journal_;  ///< as they were left
  std::unique_ptr<Statement::Shared> shared_ =
      std::make_unique<Statement::Shared>();  // destroyed before the handle
};

/// Rolls back everything that was written since `begin`, unless it is committed. Within an open transaction
/// it joins that one, and the outer transaction decides; so functions that use transactions can call each
/// other.
class Transaction {
 public:
  static CacheResult<Transaction> begin(Database& db,
                                        std::string_view failure = "Failed to begin transaction");
  Transaction(Transaction&& other) noexcept : db_(std::exchange(other.db_, nullptr)) {}
  ~Transaction() { (void)roll_back(); }

  CacheResult<void> commit(std::string_view failure = "Failed to commit");
  Result<void, SqlFault> roll_back();  ///< for callers that must know whether it worked

 private:
  explicit Transaction(Database* db) : db_(db) {}
  Database* db_;  ///< null if it joined another transaction or has ended
};

}  // namespace vostel::cache
