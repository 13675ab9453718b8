#pragma once

#include "cache/sql.h"

/// Rows that no server can give back, on their way from a database that is replaced into the one that takes
/// its place. They travel in named groups, and a group arrives whole or not at all.
namespace vostel::cache {

/// Rows of one table. A group may have several of these.
struct CarryGroup {
  std::vector<std::string> columns;
  std::vector<std::vector<SqlValue>> rows;
  std::string table;
  std::string group;
  bool replace_existing = false;  ///< in a new database, where only its own first rows can be in the way
  bool whole_row_key = false;     ///< only a row with all the same values is the same row
};

struct IdCounter {
  std::string table;
  int64_t seq;
};
BOOST_DESCRIBE_STRUCT(IdCounter, (), (table, seq))

struct CarriedRows {
  std::vector<CarryGroup> groups;
  std::vector<IdCounter> id_counters;
  bool empty() const { return groups.empty() && id_counters.empty(); }
};

enum class CarryMode {
  rebuild,        ///< the target is new
  keep_existing,  ///< the target is in use, and its rows win
};

struct CarryReport {
  int64_t restored = 0;
  std::vector<std::pair<std::string, CacheError>> not_carried;  ///< by group
};

CacheResult<CarriedRows> read_carried_rows(Database& from);

/// Whether this version can carry the group; "*" stands for all.
bool is_known_carry_group(std::string_view name);

/// A group that can't be carried costs only itself. An error means that nothing was.
CacheResult<CarryReport> restore_device_rows(Database& into, const CarriedRows& rows, CarryMode mode);

/// The account's entries that exist on this device only.
CacheResult<int64_t> count_device_rows(Database& db, std::string_view user_id);

}  // namespace vostel::cache
