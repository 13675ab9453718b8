/*
 * Opens the encrypted database file and keeps its connection usable from one group of statements
 * to the next. Opening applies the key, then proves it by reading, and only then changes settings.
 * Around each group, CacheConnection first checks that the file is still its own, reconnects if
 * necessary, and afterwards drops a connection with an open transaction. An empty `db_` with
 * `keys_` still set means that the next group reconnects; without keys, the connection is closed
 * for good.
 */
#include "cache/connection.h"

#include "base/encoding.h"
#include "base/log.h"
#include "cache/guards.h"
#include "cache/page_sql.h"
#include "cache/schema.h"

namespace vostel::cache {
namespace {

constexpr Log log{"vostel_lib::cache::connection"};

constexpr std::chrono::seconds busy_timeout{5};

struct Setting {
  const char* sql;
  std::string_view failure;
};
// Applied in this order, and the first failure abandons the opening. Foreign keys are off by
// default and can't be switched inside a transaction, so this has to happen before prepare begins
// one. A negative cache size counts KiB: 32768 KiB are 32 MiB.
constexpr Setting settings[] = {
    {"PRAGMA temp_store = MEMORY;", "Failed to set temp_store"},
    {"PRAGMA secure_delete = ON;", "Failed to set secure_delete"},
    {"PRAGMA journal_mode = WAL;", "Failed to set WAL mode"},
    {"PRAGMA synchronous = FULL;", "Failed to set synchronous"},
    {"PRAGMA checkpoint_fullfsync = ON;", "Failed to set checkpoint_fullfsync"},
    {"PRAGMA foreign_keys = ON;", "Failed to enable foreign keys"},
    // A page that isn't cached must be decrypted again. 32 MiB hold the whole database of most users.
    {"PRAGMA cache_size = -32768;", "Failed to set cache_size"},
};

std::unexpected<CacheError> logged(CacheError error) {
  log.error("[CacheConnection] {}", error.detail);
  return std::unexpected(std::move(error));
}

CacheResult<void> apply_cache_key(Database& db, const crypto::Key32& key) {
  log.debug("[CacheConnection] Applying SQLCipher key...");
  constexpr std::string_view failure = "Failed to apply SQLCipher key";
  // A SQLite without encryption would ignore the key and write everything in clear.
  auto version = db.first<std::string>(failure, "PRAGMA cipher_version");
  if (!version || !*version || (*version)->empty())
    return logged(
        {Kind::EncryptionError, std::string(failure) + ": this SQLite build does not support encryption"});

  SecureString digits(to_hex(key));
  std::string statement;
  statement.reserve(100);  // a growing buffer would leave the key in freed memory
  // The x'...' form hands SQLCipher the raw key in hex instead of a passphrase. With 64 digits the
  // statement has 16 + 64 + 3 = 83 characters, within the 100 reserved.
  statement.append("PRAGMA key = \"x'").append(digits.view()).append("'\";");
  SecureString secret(std::move(statement));
  if (auto applied = db.batch(secret.view().data()); !applied)
    return logged(applied.error().as(failure, Kind::EncryptionError));
  log.debug("[CacheConnection] SQLCipher key applied");
  return {};
}

/// A wrong key is detected only when the first page is read.
CacheResult<void> verify_cache_key(Database& db) {
  log.debug("[CacheConnection] Verifying encryption key...");
  auto read = [&]() -> Result<bool, SqlFault> {
    return TRY(db.prepare("SELECT count(*) FROM sqlite_master;")).step();
  }();
  if (read) {
    log.debug("[CacheConnection] Encryption key verified");
    return {};
  }
  const SqlFault& fault = read.error();
  log.error("[CacheConnection] Key verification failed ({}): {}",
            fault.unreadable() ? "unreadable with this key" : "not a key problem", fault.reason);
  // Separates a file that this key can't read from other faults, such as a failed access, where
  // key and file may both be good. Callers can tell the two by the kind of error.
  return std::unexpected(fault.unreadable() ? fault.as("Unreadable with this key", Kind::CorruptionDetected)
                                            : fault.as("Key verification failed", Kind::ConnectionFailed));
}

enum class Access { shared, exclusive };

// The order matters: SQLCipher needs the key before the first read, and the timeout has to be set
// before verify_cache_key, whose read may meet another connection's lock.
CacheResult<Database> open_with_key(const fs::path& path, const crypto::DeviceKeys& keys, Database::Mode mode,
                                    Access access) {
  auto db = Database::open(path, mode);
  if (!db) {
    log.error("[CacheConnection] Failed to open database: {}", db.error().reason);
    return refuse(Kind::ConnectionFailed, db.error().reason);
  }
  TRY(apply_cache_key(*db, keys.cache));
  db->set_busy_timeout(busy_timeout);
  // Before the first access: otherwise SQLite creates a file for other processes, which fails on a full disk.
  if (access == Access::exclusive)
    if (auto set = db->batch("PRAGMA locking_mode = EXCLUSIVE;"); !set)
      return logged(set.error().as("Failed to set locking_mode"));
  TRY(verify_cache_key(*db));
  return std::move(*db);
}

}  // namespace

CacheResult<Database> open_encrypted_connection(const fs::path& path, const crypto::DeviceKeys& keys,
                                                Database::Mode mode) {
  auto db = TRY(open_with_key(path, keys, mode, Access::exclusive));
  log.debug("[CacheConnection] Configuring connection...");
  for (auto& [sql, failure] : settings)
    if (auto set = db.batch(sql); !set) return logged(set.error().as(failure));
  log.debug("[CacheConnection] Connection configured");
  log.info("[CacheConnection] Encrypted database opened successfully");
  return db;
}

CacheResult<Database> open_to_read_out(const fs::path& path, const crypto::DeviceKeys& keys) {
  return open_with_key(path, keys, Database::Mode::existing, Access::shared);
}

// Runs for each new connection, also after a reconnect, since the page rule belongs to the
// connection and not to the file. The schema, the first state and the marker are committed
// together.
CacheResult<void> CacheConnection::prepare() {
  db_->set_page_rule(sql_authorizer_callback);
  auto transaction = TRY(Transaction::begin(*db_));
  // Must be asked before initialize_schema, which would create the table and make a new database
  // look old.
  bool is_new = TRY(read_table_columns(*db_, "device_state")).empty();
  TRY(initialize_schema(*db_));
  auto has_state = [&]() -> CacheResult<bool> {
    return TRY(db_->first<int64_t>("Failed to read device state", "SELECT count(*) FROM device_state")) != 0;
  };
  // A database that was rebuilt or replaced can have the table but no row in it. It then needs its
  // first state just like a new one.
  bool lost_state = (report_.damaged || report_.replaced) && !TRY(has_state());
  if (begin_state_ && (is_new || lost_state)) TRY(begin_state_(*db_, *keys_));
  // A first start that was interrupted leaves an empty file. Nothing was lost with it.
  if (is_new && !report_.unreadable && !TRY(has_state())) report_.replaced = false;
  TRY(write_entry_wraps_bound_marker(*db_));
  TRY(transaction.commit());
  // Runs after the commit, so a failure here leaves the schema in place. The error still reaches
  // the caller, and reopen_if_lost then drops the connection.
  TRY(install_owner_guards(*db_));
  return install_native_only_guards(*db_);
}

CacheResult<void> CacheConnection::refuse_if_replaced() {
  if (db_ && db_->was_deleted()) {
    log.warn("[CacheConnection] Another program has deleted {}; writing it again", path_.string());
    // If this fails, `db_` stays open, as it still holds the content, and the next group tries
    // again. After a success it is closed, so that reopen_if_lost opens the file just written.
    TRY(db_->write_again());
    db_.reset();
  }
  if (db_ && db_->was_replaced()) {
    log.error("[CacheConnection] Another program has replaced {}", path_.string());
    // Stays set: with `db_` empty, the next group would otherwise reconnect to the file that
    // another program put there.
    file_replaced_ = true;
    db_.reset();
  }
  if (file_replaced_) return refuse(Kind::FileReplaced, path_.string());
  return {};
}

CacheResult<void> CacheConnection::reopen_if_lost() {
  if (db_) return {};
  // The keys are gone after close(), so a group that comes later fails here instead of opening the
  // file again.
  if (!is_open()) return refuse(Kind::InvalidState, "Cache not initialized");
  db_ = TRY(open_encrypted_connection(path_, *keys_, Database::Mode::existing));
  auto prepared = prepare();
  if (!prepared) db_.reset();  // never use it without its guards
  return prepared;
}

// Called when a group ends, also by an exception. Only the connection is dropped; the keys stay,
// so that the next group can reconnect.
void CacheConnection::undo_what_is_open() {
  if (!db_ || !db_->in_transaction()) return;
  log.warn("[CacheConnection] A transaction was left open; undoing it");
  db_.reset();
}

}  // namespace vostel::cache
