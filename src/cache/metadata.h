#pragma once

#include <array>
#include <charconv>
#include <concepts>

#include "cache/sql.h"

/// Small named texts that are kept after a restart, in the table `cache_metadata`. Numbers and versions here
/// may only increase: a server that presents an older state must not be able to undo what this device has
/// seen.
namespace vostel::cache {

CacheResult<std::optional<std::string>> read_cache_metadata(Database& db, std::string_view key);
CacheResult<void> put_cache_metadata(Database& db, std::string_view key, std::string_view value);
CacheResult<void> delete_cache_metadata(Database& db, std::string_view key);
/// The error for a malformed value.
std::unexpected<CacheError> does_not_read_back(std::string_view key);

/// Parses a stored number: decimal digits, optionally after a plus sign. Anything else, and a number that
/// doesn't fit the type, is rejected.
template <std::integral T>
std::optional<T> parse_number(std::string_view text) {
  if (text.starts_with('+')) {
    text.remove_prefix(1);
    if (text.starts_with('-')) return std::nullopt;
  }
  T number;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return number;
}

/// The highest version that was seen, with the digest of its contents.
struct VersionPin {
  uint32_t version;
  std::optional<std::array<uint8_t, 32>> hash;
  bool operator==(const VersionPin&) const = default;
};

/// Parse a stored value. A malformed one is an error, and nothing overwrites it.
template <class T>
  requires std::unsigned_integral<T> || std::same_as<T, VersionPin>
CacheResult<std::optional<T>> read_metadata(Database& db, std::string_view key);

/// Writes the value if it is higher than the stored one. A pin with a hash also replaces one of the same
/// version without a hash. Returns whether it was written.
template <class T>
  requires std::unsigned_integral<T> || std::same_as<T, VersionPin>
CacheResult<bool> raise_metadata(Database& db, std::string_view key, const std::type_identity_t<T>& value);

/// The same comparison for two stored texts of any kind: true if both are such values and `other` is higher.
bool raises(std::string_view other, std::string_view stored);

/// The highest version of the account's data key that this device has used. Older ones are no longer
/// accepted. An unreadable value counts as none.
CacheResult<std::optional<int64_t>> read_dek_floor(Database& db, std::string_view user_id);
CacheResult<void> raise_dek_floor(Database& db, std::string_view user_id, int32_t version);
Result<void> check_dek_floor(std::optional<int64_t> floor, int32_t offered);

}  // namespace vostel::cache
