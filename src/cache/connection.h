#pragma once

#include <functional>
#include <memory>
#include <type_traits>

#include "cache/sql.h"
#include "crypto/device_keys.h"

namespace vostel::cache {

using DeviceKeys = std::shared_ptr<const crypto::DeviceKeys>;

/// What opening the database did.
struct CacheOpenReport {
  bool replaced = false;              ///< it is new, in place of one that this device can't read
  bool rebuilt = false;               ///< it has a newer schema and took the device's own rows over
  bool damaged = false;               ///< it was rebuilt from what was left of a damaged one
  std::vector<std::string> left_out;  ///< groups of such rows that still lie in a copy; "*" is all

  /// Whether this opening lost rows, at least for now. What an earlier one left in a copy has been told then.
  bool lost_rows() const { return replaced || damaged || (rebuilt && !left_out.empty()); }
};

/// Opens one encrypted file and makes it ready. A file that this key doesn't open gives CorruptionDetected.
CacheResult<Database> open_encrypted_connection(const fs::path& path, const crypto::DeviceKeys& keys,
                                                Database::Mode mode);

/// The same without the settings of a live database: for one that is only read out.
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

/// A CacheResult: what a group of statements gives. It is called with the database and, if it takes them, the
/// keys of the device.
template <class Group>
using GroupResult = decltype(detail::call(std::declval<Group&>(), std::declval<Database&>(),
                                          std::declval<const crypto::DeviceKeys&>()));

/// The one open connection to `cache.db`. One group at a time runs on it; Cache sees to that.
class CacheConnection {
 public:
  /// Adds what a database must hold that has lost the row on which account is active, or never had it.
  using BeginState = std::function<CacheResult<void>(Database&, const crypto::DeviceKeys&)>;

  /// Takes the files from whatever state they are in to an open database.
  static CacheResult<CacheConnection> open(const fs::path& path, DeviceKeys keys,
                                           BeginState begin_state = {});

  /// Creates what the schema lacks, and the guards that hold pages off.
  CacheResult<void> prepare();

  /// Runs a group of statements. When it leaves a transaction open, the connection is dropped, which undoes
  /// it for certain, and the next group gets a new one. When it finds the file damaged, the database is
  /// rebuilt from what is left, and the group runs again if it can.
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

  /// For good: groups that still come fail.
  void close() {
    db_.reset();
    keys_.reset();
  }
  bool is_open() const { return keys_ != nullptr; }

  const CacheOpenReport& report() const { return report_; }
  void set_replaced() { report_.replaced = true; }

 private:
  CacheConnection(fs::path path, DeviceKeys keys, BeginState begin_state, Database db, CacheOpenReport report)
      : path_(std::move(path)),
        keys_(std::move(keys)),
        begin_state_(std::move(begin_state)),
        db_(std::move(db)),
        report_(std::move(report)) {}

  template <class Group>
  auto run(Group& group) -> GroupResult<Group> {
    TRY(reopen_if_lost());
    struct Leave {
      CacheConnection& connection;
      ~Leave() { connection.undo_what_is_open(); }
    } leave{*this};
    return detail::call(group, *db_, *keys_);
  }
  CacheResult<void> reopen_if_lost();
  CacheResult<void> rebuild_damaged();
  void undo_what_is_open();

  fs::path path_;
  DeviceKeys keys_;
  BeginState begin_state_;
  std::optional<Database> db_;
  CacheOpenReport report_;
};

}  // namespace vostel::cache
