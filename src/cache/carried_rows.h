#pragma once

#include "cache/sql.h"

/// Moves rows that no server has from a database that is being replaced into its successor. The rows are in
/// named groups, and a group is carried completely or not at all.
namespace vostel::cache {

/// Rows of one table. Several of these can have the same group name.
struct CarryGroup {
  std::vector<std::string> columns;
  std::vector<std::vector<SqlValue>> rows;
  std::string table;
  std::string group;
  bool replace_existing = false;  ///< used for a new database, where only its own initial rows can conflict
  bool whole_row_key = false;     ///< rows are the same only if all their values are equal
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
  keep_existing,  ///< the target is in use, and its rows take precedence
};

struct CarryReport {
  int64_t restored = 0;
  std::vector<std::pair<std::string, CacheError>> not_carried;  ///< by group
};

CacheResult<CarriedRows> read_carried_rows(Database& from);

/// Whether this version can carry the group; "*" stands for all groups.
bool is_known_carry_group(std::string_view name);

/// Groups that can't be carried are reported, and the others are still written. After an error, nothing was
/// written.
CacheResult<CarryReport> restore_device_rows(Database& into, const CarriedRows& rows, CarryMode mode);

/// Counts the account's entries that exist on this device only.
CacheResult<int64_t> count_device_rows(Database& db, std::string_view user_id);

}  // namespace vostel::cache
