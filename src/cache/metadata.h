#pragma once

#include <array>
#include <charconv>
#include <concepts>

#include "cache/sql.h"

/// Small named texts that outlive a restart, in the table `cache_metadata`. Numbers and versions here may
/// only grow: what a device has once seen must not be undone by a server that shows something older.
namespace vostel::cache {

CacheResult<std::optional<std::string>> read_cache_metadata(Database& db, std::string_view key);
CacheResult<void> put_cache_metadata(Database& db, std::string_view key, std::string_view value);
CacheResult<void> delete_cache_metadata(Database& db, std::string_view key);

/// A number as it stands here: decimal digits, perhaps behind a plus; nothing else, and nothing that doesn't
/// fit.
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

/// A version that was seen, with the digest of what it was seen with.
struct VersionPin {
  uint32_t version;
  std::optional<std::array<uint8_t, 32>> hash;
  bool operator==(const VersionPin&) const = default;
};

/// Each reads a stored value; one that isn't of this form is an error, and nothing overwrites it.
template <class T>
  requires std::unsigned_integral<T> || std::same_as<T, VersionPin>
CacheResult<std::optional<T>> read_metadata(Database& db, std::string_view key);

/// Writes the value unless the stored one is as high. A pin without a hash gives way to one of the same
/// version that has one. Tells whether it was written.
template <class T>
  requires std::unsigned_integral<T> || std::same_as<T, VersionPin>
CacheResult<bool> raise_metadata(Database& db, std::string_view key, const std::type_identity_t<T>& value);

/// The same for two stored texts, whatever they hold: true when both are such values and `other` is higher.
bool raises(std::string_view other, std::string_view stored);

/// Keeps the promises of the key-transparency log; the part before the digest selects an account's.
std::string kt_promise_key(std::string_view account, std::string_view person,
                           const std::array<uint8_t, 32>& digest);

/// The highest version of the account's data key that this device has used: an older one is not opened again.
/// A value that can't be read counts as none.
CacheResult<std::optional<int64_t>> read_dek_floor(Database& db, std::string_view user_id);
CacheResult<void> raise_dek_floor(Database& db, std::string_view user_id, int32_t version);
Result<void> check_dek_floor(std::optional<int64_t> floor, int32_t offered);

/// The user allowed this team's directory to be filled in.
CacheResult<void> store_directory_fill_approval(Database& db, std::string_view user_id,
                                                std::string_view team_id);
/// Forgets what was seen of the team's key chain.
CacheResult<void> delete_team_chain_pin(Database& db, std::string_view user_id, std::string_view team_id);

}  // namespace vostel::cache
