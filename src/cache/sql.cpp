/*
 * Wraps an SQLite connection in typed statements and transactions, and turns SQLite's error codes
 * into faults that callers can log. A statement is taken from a cache or compiled, gets its values
 * bound, is stepped and read, and goes back to the cache when it is destroyed. The connection and
 * its statements share one state: the cache, the damage flag and the current author, which the
 * authorizer reads to decide whether the page rule applies. The database also compares its files
 * with a remembered state, so that closing doesn't write into a file that another program has put
 * there.
 */
#include "cache/sql.h"

#include <sqlite3.h>

#include <algorithm>
#include <cerrno>

#include "cache/files.h"

namespace vostel::cache {
namespace {

// Counts per author. When the limit is reached, the whole cache of that author is emptied: the
// 129th statement to come back drops the 128 idle ones and is then the only one.
constexpr size_t most_idle_statements = 128;

/// The open database or its journal; null if there is none.
sqlite3_file* open_file(sqlite3* handle, int which) {
  sqlite3_file* file = nullptr;
  sqlite3_file_control(handle, "main", which, &file);
  return file && file->pMethods ? file : nullptr;
}

/// SQLite reports a used up quota, and a disk that has become read-only, like a defective disk.
bool failed_with(sqlite3* handle, int reason) {
  // Asks both files because the failed access may have been to either of them.
  return std::ranges::any_of(
      std::array{SQLITE_FCNTL_FILE_POINTER, SQLITE_FCNTL_JOURNAL_POINTER}, [&](int which) {
        auto* file = open_file(handle, which);
        int error = 0;
        return file && file->pMethods->xFileControl(file, SQLITE_FCNTL_LAST_ERRNO, &error) == SQLITE_OK &&
               error == reason;
      });
}

// Call this right after the failure, because the next SQLite call on the connection can replace
// the code and the text. Only the code is changed here; the text stays SQLite's own.
SqlFault fault_of(sqlite3* handle) {
  int code = sqlite3_extended_errcode(handle);
  if ((code & 0xff) == SQLITE_IOERR && failed_with(handle, EDQUOT)) code = SQLITE_FULL;
  if ((code & 0xff) == SQLITE_IOERR && failed_with(handle, EROFS)) code = SQLITE_READONLY;
  return {code, sqlite3_errmsg(handle)};
}

}  // namespace

// The low byte of an extended code is its primary code: SQLITE_CORRUPT_VTAB is 267, and 267 & 0xff
// is 11, SQLITE_CORRUPT.
bool SqlFault::unreadable() const {
  int primary = code & 0xff;
  return primary == SQLITE_NOTADB || primary == SQLITE_CORRUPT;
}

CacheError SqlFault::as(std::string_view failure, Kind kind) const {
  if ((code & 0xff) == SQLITE_FULL) kind = Kind::DiskFull;
  // Compares the whole code, so extended codes such as SQLITE_READONLY_DBMOVED keep the caller's
  // kind.
  if (code == SQLITE_READONLY) kind = Kind::DiskReadOnly;
  return {kind, std::string(failure) + ": " + reason};
}

void Statement::Finalize::operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }

Statement::~Statement() {
  // A moved-from statement has an empty node and nothing to give back.
  if (compiled_.empty()) return;
  sqlite3_reset(handle());
  // Bound texts and blobs are pointers into the caller's memory. Without this, the cached
  // statement would keep them after that memory is gone, and the next user would inherit the old
  // values.
  sqlite3_clear_bindings(handle());
  auto& idle = shared_->idle[static_cast<size_t>(author_)];
  if (idle.size() >= most_idle_statements) idle.clear();
  idle.insert(std::move(compiled_));
}

// Each put adds its result code to `unbound_`. SQLITE_OK is 0, so the field is nonzero once a
// value was refused, and step() then doesn't run the statement.
void Statement::put(int index, std::nullopt_t) { unbound_ |= sqlite3_bind_null(handle(), index); }
void Statement::put(int index, std::string_view text) {
  // An empty view may have a null pointer, which SQLite would store as NULL.
  unbound_ |= sqlite3_bind_text64(handle(), index, text.data() ? text.data() : "", text.size(), SQLITE_STATIC,
                                  SQLITE_UTF8);
}
void Statement::put(int index, double number) { unbound_ |= sqlite3_bind_double(handle(), index, number); }
void Statement::put_integer(int index, int64_t number) {
  unbound_ |= sqlite3_bind_int64(handle(), index, number);
}
void Statement::put(int index, const SqlValue& value) {
  struct {
    Statement& statement;
    int index;
    void operator()(std::monostate) const { statement.put(index, std::nullopt); }
    void operator()(int64_t number) const { statement.put(index, number); }
    void operator()(double number) const { statement.put(index, number); }
    void operator()(const std::string& text) const { statement.put(index, text); }
    void operator()(const Bytes& blob) const {
      // SQLite stores a blob with a null pointer as NULL, and an empty vector may have one. A
      // zeroblob of length 0 stays an empty blob.
      statement.unbound_ |= blob.empty() ? sqlite3_bind_zeroblob(statement.handle(), index, 0)
                                         : sqlite3_bind_blob64(statement.handle(), index, blob.data(),
                                                               blob.size(), SQLITE_STATIC);
    }
  } put_one{*this, index};
  std::visit(put_one, value);
}

Result<bool, SqlFault> Statement::step() {
  // SQLite treats an unbound parameter as NULL, so running now could silently write or find the
  // wrong rows.
  if (unbound_) return std::unexpected(fault_of(sqlite3_db_handle(handle())));
  // SQLite may compile the statement again within this step and call the authorizer, which needs
  // the right author. It is set back at once because batch() sets none and relies on finding
  // vostel.
  shared_->author = author_;
  int result = sqlite3_step(handle());
  shared_->author = Author::vostel;
  if (result == SQLITE_ROW) return true;
  if (result == SQLITE_DONE) return false;
  auto fault = fault_of(sqlite3_db_handle(handle()));
  shared_->damaged |= fault.unreadable();
  return std::unexpected(std::move(fault));
}

Result<int64_t, SqlFault> Statement::run() {
  // Rows are skipped. On an error this returns at once, and the destructor does the reset.
  while (TRY(step())) {
  }
  int64_t changed = sqlite3_changes64(sqlite3_db_handle(handle()));
  sqlite3_reset(handle());
  return changed;
}

int Statement::parameters() const { return sqlite3_bind_parameter_count(handle()); }
int Statement::columns() const { return sqlite3_column_count(handle()); }
std::string Statement::column_name(int column) const { return sqlite3_column_name(handle(), column); }
bool Statement::only_reads() const { return sqlite3_stmt_readonly(handle()); }
bool Statement::is_null(int column) const { return sqlite3_column_type(handle(), column) == SQLITE_NULL; }

SqlView Statement::view(int column) const {
  // Is called only after the text or blob was fetched, the order that SQLite recommends, since
  // fetching can convert the value and change its size.
  auto size = [&] { return static_cast<size_t>(sqlite3_column_bytes(handle(), column)); };
  switch (sqlite3_column_type(handle(), column)) {
    case SQLITE_INTEGER:
      return int64_t{sqlite3_column_int64(handle(), column)};
    case SQLITE_FLOAT:
      return sqlite3_column_double(handle(), column);
    case SQLITE_TEXT: {
      auto* text = reinterpret_cast<const char*>(sqlite3_column_text(handle(), column));
      return std::string_view(text, size());
    }
    case SQLITE_BLOB: {
      auto* blob = static_cast<const uint8_t*>(sqlite3_column_blob(handle(), column));
      return ByteView(blob, size());
    }
    default:
      return {};
  }
}

// Copies texts and blobs out of the view, so the result stays valid after the next step.
SqlValue Statement::value(int column) const {
  return std::visit(
      []<class T>(T value) -> SqlValue {
        if constexpr (std::same_as<T, std::string_view>)
          return std::string(value);
        else if constexpr (std::same_as<T, ByteView>)
          return to_bytes(value);
        else
          return value;
      },
      view(column));
}

void Statement::get(int column, std::string& text) {
  // The type is checked before the text is fetched, because sqlite3_column_text would convert a
  // number to text.
  if (sqlite3_column_type(handle(), column) != SQLITE_TEXT) return misread(column);
  auto* bytes = reinterpret_cast<const char*>(sqlite3_column_text(handle(), column));
  text.assign(bytes, static_cast<size_t>(sqlite3_column_bytes(handle(), column)));
}

int64_t Statement::get_integer(int column) {
  // Goes on after a mismatch and returns whatever SQLite converts. That number reaches nobody,
  // since row() returns the noted fault instead of the row.
  if (sqlite3_column_type(handle(), column) != SQLITE_INTEGER) misread(column);
  return sqlite3_column_int64(handle(), column);
}

void Statement::misread(int column) {
  if (!misread_) misread_ = {SQLITE_MISMATCH, "column " + column_name(column) + " holds another type"};
}

Database::~Database() {
  // Without remember_files() there is nothing to compare, was_replaced() is false, and SQLite
  // closes the file as usual.
  if (!handle_ || !was_replaced()) return;
  // Neither SQLite nor the next start may write the journal into the file that is there now.
  sqlite3_db_config(handle_.get(), SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 1, nullptr);
  if (has_changed(SQLITE_FCNTL_JOURNAL_POINTER, journal_)) return;  // it belongs to that file
  // If the path no longer leads to the open file, this connection's data is written out. Otherwise
  // the file was overwritten in place, and emptying the journal keeps old pages out of the new
  // content.
  if (has_moved())
    (void)write_again();
  else if (auto* journal = open_file(handle_.get(), SQLITE_FCNTL_JOURNAL_POINTER))
    journal->pMethods->xTruncate(journal, 0);
}

void Database::Close::operator()(sqlite3* handle) const { sqlite3_close_v2(handle); }

Result<Database, SqlFault> Database::open(const fs::path& path, Mode mode) {
  Database db;
  sqlite3* handle = nullptr;
  int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_FULLMUTEX | (mode == Mode::create ? SQLITE_OPEN_CREATE : 0);
  int result = sqlite3_open_v2(path.c_str(), &handle, flags, nullptr);
  // SQLite usually returns a handle even when opening fails. It holds the error and must be
  // closed, so it is owned before the result is checked.
  db.handle_.reset(handle);
  if (result != SQLITE_OK) return std::unexpected(fault_of(handle));
  // SQLite creates files that all users can read. The journals get the permissions of the database. Some file
  // systems have no permissions.
  std::error_code ignored;
  fs::permissions(path, fs::perms::owner_read | fs::perms::owner_write, ignored);

  auto authorize = [](void* shared, int action, const char* first, const char* second, const char* database,
                      const char*) {
    auto& state = *static_cast<Statement::Shared*>(shared);
    if (state.author == Author::vostel) return SQLITE_OK;
    switch (state.page_rule ? state.page_rule({action, first, second, database}) : Verdict::deny) {
      case Verdict::allow:
        return SQLITE_OK;
      case Verdict::read_as_null:
        // For a column read, the statement still compiles and gets NULL instead of the value,
        // while SQLITE_DENY makes compiling fail.
        return SQLITE_IGNORE;
      case Verdict::deny:
        break;
    }
    return SQLITE_DENY;
  };
  // The shared state is on the heap, so this pointer stays valid when the Database object is
  // moved.
  sqlite3_set_authorizer(handle, authorize, db.shared_.get());
  return db;
}

// Statements that ran before the failing one keep their effect unless a transaction is open.
Result<void, SqlFault> Database::batch(const char* sql) {
  if (sqlite3_exec(handle_.get(), sql, nullptr, nullptr, nullptr) != SQLITE_OK) {
    auto fault = fault_of(handle_.get());
    shared_->damaged |= fault.unreadable();
    return std::unexpected(std::move(fault));
  }
  return {};
}

Result<Statement, SqlFault> Database::prepare(std::string_view sql, Author author) {
  // The caches are separate so that a page can't get a statement that was compiled without the
  // page rule. Taking the node out keeps a statement from being used twice at once; a second
  // request for the same text compiles another, and the multimap holds both later.
  auto& idle = shared_->idle[static_cast<size_t>(author)];
  if (auto known = idle.find(sql); known != idle.end())
    return Statement(*shared_, author, idle.extract(known));

  auto compile = [&](std::string_view& rest) -> Result<sqlite3_stmt*, SqlFault> {
    sqlite3_stmt* statement = nullptr;
    const char* tail = nullptr;
    shared_->author = author;
    int result = sqlite3_prepare_v3(handle_.get(), rest.data(), static_cast<int>(rest.size()),
                                    SQLITE_PREPARE_PERSISTENT, &statement, &tail);
    shared_->author = Author::vostel;
    if (result != SQLITE_OK) {
      auto fault = fault_of(handle_.get());
      shared_->damaged |= fault.unreadable();
      return std::unexpected(std::move(fault));
    }
    rest.remove_prefix(static_cast<size_t>(tail - rest.data()));
    return statement;
  };
  // SQLite takes the length as an int and stops reading at a NUL byte, so the loop below would
  // never get past one.
  if (sql.size() > std::numeric_limits<int>::max() || sql.contains('\0'))
    return std::unexpected(SqlFault{SQLITE_MISUSE, "the statement is too long or contains a NUL byte"});

  std::string_view rest = sql;
  std::unique_ptr<sqlite3_stmt, Statement::Finalize> first(TRY(compile(rest)));
  if (!first) return std::unexpected(SqlFault{SQLITE_MISUSE, "the statement is empty"});
  // White space and comments compile to null. "SELECT 1; -- done" leaves " -- done", which is
  // accepted; "SELECT 1; SELECT 2" yields a second statement and is refused before either has run.
  while (!rest.empty()) {
    std::unique_ptr<sqlite3_stmt, Statement::Finalize> second(TRY(compile(rest)));
    if (second) return std::unexpected(SqlFault{SQLITE_MISUSE, "only one statement is allowed"});
  }

  // Only a container can make a node, so a temporary one does. The node later moves into the idle
  // cache as it is.
  Statement::Compiled holder;
  holder.emplace(sql, std::move(first));
  return Statement(*shared_, author, holder.extract(holder.begin()));
}

CacheResult<Statement> Database::start(std::string_view failure, std::string_view sql) {
  auto statement = prepare(sql);
  if (!statement) return std::unexpected(statement.error().as(failure));
  return std::move(*statement);
}

bool Database::in_transaction() const { return !sqlite3_get_autocommit(handle_.get()); }
int64_t Database::last_row_id() const { return sqlite3_last_insert_rowid(handle_.get()); }

bool Database::has_moved() const {
  int moved = 0;
  sqlite3_file_control(handle_.get(), "main", SQLITE_FCNTL_HAS_MOVED, &moved);
  return moved;
}

/// Uses SQLite's own descriptor: closing another one would release SQLite's locks.
std::optional<Database::FileState> Database::state_of(int file) const {
  auto* open = open_file(handle_.get(), file);
  FileState state{};
  sqlite3_int64 size = 0;
  if (!open || open->pMethods->xFileSize(open, &size) != SQLITE_OK) return {};
  state.size = size;
  int read = open->pMethods->xRead(open, state.beginning.data(), state.beginning.size(), 0);
  // A file shorter than the buffer is no error: SQLite fills the rest with zeros, so 20 bytes are
  // compared together with 44 zeros.
  if (read != SQLITE_OK && read != SQLITE_IOERR_SHORT_READ) return {};
  return state;
}

// A state that is missing on either side counts as unchanged, so a journal that appeared after
// remember_files() doesn't look like a replacement.
bool Database::has_changed(int file, const std::optional<FileState>& before) const {
  auto now = state_of(file);
  return now && before && now != before;
}

// Call this again after own writes, or they may be taken for those of another program.
void Database::remember_files() {
  database_ = state_of(SQLITE_FCNTL_FILE_POINTER);
  journal_ = state_of(SQLITE_FCNTL_JOURNAL_POINTER);
}

bool Database::was_replaced() const {
  return database_ && (has_moved() || has_changed(SQLITE_FCNTL_FILE_POINTER, database_) ||
                       has_changed(SQLITE_FCNTL_JOURNAL_POINTER, journal_));
}

bool Database::was_deleted() const {
  return database_ && !there(sqlite3_db_filename(handle_.get(), "main")) &&
         !has_changed(SQLITE_FCNTL_FILE_POINTER, database_) &&
         !has_changed(SQLITE_FCNTL_JOURNAL_POINTER, journal_);
}

CacheResult<void> Database::write_again() {
  constexpr std::string_view failure = "Failed to write the deleted database again";
  // Rows that were saved since another program copied the file are restored from there.
  fs::path target = sqlite3_db_filename(handle_.get(), "main");
  // Must be decided before the checkpoint, which changes the files that was_deleted() compares.
  if (!was_deleted()) target = set_aside_path(target);
  // Moves rows from the journal into the database file, the only one that is read below.
  auto complete = batch("PRAGMA wal_checkpoint(TRUNCATE);");
  remember_files();  // it may have written a part before it failed
  if (!complete) return std::unexpected(complete.error().as(failure));
  Bytes content(static_cast<size_t>(database_ ? database_->size : 0));
  auto* file = open_file(handle_.get(), SQLITE_FCNTL_FILE_POINTER);
  if (!file || file->pMethods->xRead(file, content.data(), static_cast<int>(content.size()), 0) != SQLITE_OK)
    return refuse(Kind::OperationFailed, std::string(failure));
  auto written = write_file(target, content);
  if (!written) return refuse(Kind::OperationFailed, fmt::format("{}: {}", failure, written.error().reason));
  return {};
}

void Database::set_busy_timeout(std::chrono::milliseconds time) {
  sqlite3_busy_timeout(handle_.get(), static_cast<int>(time.count()));
}

CacheResult<Transaction> Transaction::begin(Database& db, std::string_view failure) {
  // For a joined transaction, commit and rollback do nothing. The caller must pass a failure on to
  // the outer transaction, or what was written so far is committed with it.
  if (db.in_transaction()) return Transaction(nullptr);
  // IMMEDIATE takes the write lock now, so a conflict with another connection shows here and not
  // halfway through the work.
  TRY(db.run(failure, "BEGIN IMMEDIATE"));
  return Transaction(&db);
}

CacheResult<void> Transaction::commit(std::string_view failure) {
  if (!db_) return {};
  TRY(db_->run(failure, "COMMIT"));  // after a failure it stays open, and the destructor rolls it back
  db_ = nullptr;
  return {};
}

Result<void, SqlFault> Transaction::roll_back() {
  // Cleared first, so the destructor does nothing after an explicit rollback, even one that
  // failed.
  Database* db = std::exchange(db_, nullptr);
  // After some errors, such as a full disk, SQLite has already rolled it back.
  if (!db || !db->in_transaction()) return {};
  return db->batch("ROLLBACK");
}

}  // namespace vostel::cache
