#pragma once

#include <functional>
#include <memory>
#include <type_traits>

#include "cache/sql.h"
#include "crypto/device_keys.h"

namespace vostel::cache {

using DeviceKeys = std::shared_ptr<const crypto::DeviceKeys>;

/// What happened when the database was opened.
struct CacheOpenReport {
  bool replaced = false;               ///< new, as this device could not read the old one
  bool rebuilt = false;                ///< new schema; the device's own rows were carried over
  bool damaged = false;                ///< rebuilt from the readable pages of a damaged one
  std::vector<std::string> left_out;   ///< groups of such rows that are still only in a copy; "*" is all
  std::optional<fs::path> unreadable;  ///< where the one that this device could not read was set aside

  /// Whether rows were lost on this opening, at least for now. Rows that an earlier one left in a copy were
  /// reported then.
  bool lost_rows() const { return replaced || damaged || (rebuilt && !left_out.empty()); }
};

/// Opens an encrypted file and configures it. Fails with CorruptionDetected if this key doesn't open it.
CacheResult<Database> open_encrypted_connection(const fs::path& path, const crypto::DeviceKeys& keys,
                                                Database::Mode mode);

/// The same without the settings of a live database, for one that is only read.
CacheResult<Database> open_to_read_out(const fs::path& path, const crypto::DeviceKeys& keys);

namespace detail {
template <class Group>
inline constexpr bool wants_keys = std::is_invocable_v<Group&, Database&, const crypto::DeviceKeys&>;

template <class Group>
auto call(Group& group, Database& db, const crypto::DeviceKeys& keys) {
  if constexpr (wants_keys<Group>)
    return group(db, keys);
  else
    return group(db);
}
}  // namespace detail

/// The CacheResult that a group of statements returns. The group is called with the database and, if it takes
/// them, the device's keys.
template <class Group>
using GroupResult = decltype(detail::call(std::declval<Group&>(), std::declval<Database&>(),
                                          std::declval<const crypto::DeviceKeys&>()));

/// The only open connection to `cache.db`. It runs one group at a time; Cache ensures that.
class CacheConnection {
 public:
  /// Adds the row that says which account is active, when a new database needs it.
  using BeginState = std::function<CacheResult<void>(Database&, const crypto::DeviceKeys&)>;

  /// Recovers the files after an interrupted run if necessary, and opens the database.
  static CacheResult<CacheConnection> open(const fs::path& path, DeviceKeys keys,
                                           BeginState begin_state = {});

  /// Creates what the schema lacks, and the guards against writes from pages.
  CacheResult<void> prepare();

  /// Runs a group of statements. If it leaves a transaction open, the connection is closed, which rolls it
  /// back reliably, and the next group gets a new connection. If it finds the file damaged, the database is
  /// rebuilt from its readable pages, and the group runs again if possible.
  template <class Group>
  auto with_cache_db(Group&& group) -> GroupResult<std::remove_reference_t<Group>> {
    auto result = run(group);
    if (result || !db_ || !db_->damaged()) return result;
    TRY(rebuild_damaged());
    if constexpr (std::is_invocable_v<const std::remove_reference_t<Group>&, Database&> ||
                  std::is_invocable_v<const std::remove_reference_t<Group>&, Database&,
                                      const crypto::DeviceKeys&>)
      return run(group);
    else
      return result;
  }

  /// Closes the connection for good: later groups fail.
  void close() {
    db_.reset();
    keys_.reset();
  }
  bool is_open() const { return keys_ != nullptr; }

  const CacheOpenReport& report() const { return report_; }
  void set_replaced(std::optional<fs::path> unreadable) {
    report_.replaced = true;
    report_.unreadable = std::move(unreadable);
  }

 private:
  CacheConnection(fs::path path, DeviceKeys keys, BeginState begin_state, Database db, CacheOpenReport report)
      : path_(std::move(path)),
        keys_(std::move(keys)),
        begin_state_(std::move(begin_state)),
        db_(std::move(db)),
        report_(std::move(report)) {}

  template <class Group>
  auto run(Group& group) -> GroupResult<Group> {
    TRY(refuse_if_replaced());
    TRY(reopen_if_lost());
    struct Leave {
      CacheConnection& connection;
      ~Leave() {
        if (connection.db_) connection.db_->remember_files();
        connection.undo_what_is_open();
      }
    } leave{*this};
    return detail::call(group, *db_, *keys_);
  }
  CacheResult<void> refuse_if_replaced();
  CacheResult<void> reopen_if_lost();
  CacheResult<void> rebuild_damaged();
  void undo_what_is_open();

  fs::path path_;
  DeviceKeys keys_;
  BeginState begin_state_;
  std::optional<Database> db_;
  bool file_replaced_ = false;
  CacheOpenReport report_;
};

}  // namespace vostel::cache
