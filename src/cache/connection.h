#pragma once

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
  std::vector<std::string> left_out;  ///< groups of such rows that still lie in a copy; "*" is all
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
  /// Takes the files from whatever state they are in to an open database.
  static CacheResult<CacheConnection> open(const fs::path& path, DeviceKeys keys);

  /// Creates what the schema lacks, and the guards that hold pages off.
  CacheResult<void> prepare();

  /// Runs a group of statements. When it leaves a transaction open, the connection is dropped, which undoes
  /// it for certain, and the next group gets a new one.
  template <class Group>
  auto with_cache_db(Group&& group) -> GroupResult<std::remove_reference_t<Group>> {
    TRY(reopen_if_lost());
    struct Leave {
      CacheConnection& connection;
      ~Leave() { connection.undo_what_is_open(); }
    } leave{*this};
    return detail::call(group, *db_, *keys_);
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
  CacheConnection(fs::path path, DeviceKeys keys, Database db, CacheOpenReport report)
      : path_(std::move(path)), keys_(std::move(keys)), db_(std::move(db)), report_(std::move(report)) {}

  CacheResult<void> reopen_if_lost();
  void undo_what_is_open();

  fs::path path_;
  DeviceKeys keys_;
  std::optional<Database> db_;
  CacheOpenReport report_;
};

}  // namespace vostel::cache
