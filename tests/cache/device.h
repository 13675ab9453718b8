#pragma once

#include "cache/connection.h"
#include "cache/page_sql.h"
#include "support/must.h"
#include "support/temp_folder.h"

namespace vostel::cache {

/// A device with a folder and keys of its own. Another number is another device.
struct SomeDevice {
  explicit SomeDevice(uint8_t number = 1)
      : keys(std::make_shared<crypto::DeviceKeys>(
            crypto::derive_device_keys(crypto::Key32(std::array<uint8_t, 32>{number})))) {}

  /// The database as the program has it open.
  CacheConnection open() const {
    auto connection = test::must(CacheConnection::open(path, keys));
    test::must(connection.with_cache_db([&](Database&) { return connection.prepare(); }));
    return connection;
  }

  test::TempFolder folder;
  fs::path path = folder / "cache.db";
  DeviceKeys keys;
};

/// Runs a group of statements whose result must be good.
template <class Group>
auto in(CacheConnection& connection, Group group) {
  return test::must(connection.with_cache_db(group));
}

/// One statement of vostel's own.
inline int64_t run(CacheConnection& connection, std::string_view sql) {
  return in(connection, [&](Database& db) { return db.run("test", sql); });
}
/// The one value that a query gives.
template <class T = int64_t>
T ask(CacheConnection& connection, std::string_view sql) {
  return in(connection, [&](Database& db) { return db.first<T>("test", sql); }).value();
}

}  // namespace vostel::cache
