#pragma once

#include "cache/connection.h"
#include "cache/page_sql.h"
#include "support/must.h"
#include "support/temp_folder.h"

namespace vostel::cache {

/// A device with its own folder and keys. Each number is another device.
struct SomeDevice {
  explicit SomeDevice(uint8_t number = 1)
      : keys(std::make_shared<crypto::DeviceKeys>(
            crypto::derive_device_keys(crypto::Key32(std::array<uint8_t, 32>{number})))) {}

  /// Opens the database as the program does.
  CacheConnection open() const {
    auto connection = test::must(CacheConnection::open(path, keys));
    test::must(connection.with_cache_db([&](Database&) { return connection.prepare(); }));
    return connection;
  }

  test::TempFolder folder;
  fs::path path = folder / "cache.db";
  DeviceKeys keys;
};

/// Runs a group of statements that must succeed.
template <class Group>
auto in(CacheConnection& connection, Group group) {
  return test::must(connection.with_cache_db(group));
}

/// Runs one of vostel's own statements.
inline int64_t run(CacheConnection& connection, std::string_view sql) {
  return in(connection, [&](Database& db) { return db.run("test", sql); });
}
/// Returns the single value of a query.
template <class T = int64_t>
T ask(CacheConnection& connection, std::string_view sql) {
  return in(connection, [&](Database& db) { return db.first<T>("test", sql); }).value();
}

}  // namespace vostel::cache
