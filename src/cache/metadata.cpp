/*
 * Stores numbers and version pins as text in one key-value table and provides raises that only let
 * them grow. A raise reads and parses the stored text, compares it with the new value and writes
 * only a higher one. A malformed text stops the raise of a counter or pin, while the data-key
 * floor treats it as absent. Plain puts and deletes make no comparison, so they don't protect a
 * value that must not fall.
 */
#include "cache/metadata.h"

#include <fmt/format.h>

#include "base/encoding.h"
#include "base/log.h"

namespace vostel::cache {
namespace {

constexpr Log log{"vostel_lib::kt::state"};
constexpr Log floor_log{"vostel_lib::crypto::dek_floor"};

constexpr std::string_view transparency_failure = "key transparency state", floor_failure = "DEK floor";

constexpr std::string_view upsert =
    "INSERT INTO cache_metadata (key, value) VALUES (?1, ?2)\n"
    "         ON CONFLICT(key) DO UPDATE SET value = excluded.value";

// The pointer carries no data: its type selects the overload, so callers pass a null pointer.
template <std::unsigned_integral T>
std::optional<T> parse(std::string_view text, T*) {
  return parse_number<T>(text);
}

std::optional<VersionPin> parse(std::string_view text, VersionPin*) {
  // Reads 7 as version 7 without a digest, and 7: followed by 64 hex digits as version 7 with one.
  // A digest of another length makes the whole text malformed; it doesn't count as missing.
  size_t colon = text.find(':');
  auto version = parse_number<uint32_t>(text.substr(0, colon));
  if (!version) return std::nullopt;
  if (colon == text.npos) return VersionPin{*version, std::nullopt};
  auto digest = from_hex(text.substr(colon + 1));
  if (!digest || digest->size() != 32) return std::nullopt;
  VersionPin pin{*version, std::array<uint8_t, 32>{}};
  std::ranges::copy(*digest, pin.hash->begin());
  return pin;
}

// to_string widens a uint8_t to int, so 7 is stored as a digit, not as the character with that
// code.
std::string write(std::unsigned_integral auto number) { return std::to_string(number); }
std::string write(const VersionPin& pin) {
  return std::to_string(pin.version) + (pin.hash ? ":" + to_hex(*pin.hash) : "");
}

bool is_higher(std::unsigned_integral auto fresh, std::unsigned_integral auto stored) {
  return fresh > stored;
}
bool is_higher(const VersionPin& fresh, const VersionPin& stored) {
  // Version 7 with a digest beats 7 without one. Two different digests of version 7 aren't ranked,
  // so the stored one stays.
  return fresh.version > stored.version || (fresh.version == stored.version && !stored.hash);
}

}  // namespace

CacheResult<std::optional<std::string>> read_cache_metadata(Database& db, std::string_view key) {
  return db.first<std::string>(transparency_failure, "SELECT value FROM cache_metadata WHERE key = ?1", key);
}

CacheResult<void> put_cache_metadata(Database& db, std::string_view key, std::string_view value) {
  TRY(db.run(transparency_failure, upsert, key, value));
  return {};
}

CacheResult<void> delete_cache_metadata(Database& db, std::string_view key) {
  TRY(db.run(transparency_failure, "DELETE FROM cache_metadata WHERE key = ?1", key));
  return {};
}

std::unexpected<CacheError> does_not_read_back(std::string_view key) {
  log.warn("[KT] state: {} does not read back", key);
  return refuse(Kind::OperationFailed,
                fmt::format("{} {} does not read back; clear the app's cache to start over",
                            transparency_failure, key));
}

template <class T>
  requires std::unsigned_integral<T> || std::same_as<T, VersionPin>
CacheResult<std::optional<T>> read_metadata(Database& db, std::string_view key) {
  auto text = TRY(read_cache_metadata(db, key));
  if (!text) return std::nullopt;
  auto value = parse(*text, static_cast<T*>(nullptr));
  if (!value) return does_not_read_back(key);
  return value;
}

template <class T>
  requires std::unsigned_integral<T> || std::same_as<T, VersionPin>
CacheResult<bool> raise_metadata(Database& db, std::string_view key, const std::type_identity_t<T>& value) {
  // A malformed stored text returns here, before anything is written.
  auto stored = TRY(read_metadata<T>(db, key));
  if (stored && !is_higher(value, *stored)) return false;
  TRY(put_cache_metadata(db, key, write(value)));
  return true;
}

// The templates are defined here and not in the header, so each type that other sources use must
// be listed below, or the program doesn't link.
#define FOR_VALUES_OF(T)                                                                \
  template CacheResult<std::optional<T>> read_metadata<T>(Database&, std::string_view); \
  template CacheResult<bool> raise_metadata<T>(Database&, std::string_view, const T&)
FOR_VALUES_OF(uint8_t);
FOR_VALUES_OF(uint32_t);
FOR_VALUES_OF(uint64_t);
FOR_VALUES_OF(VersionPin);
#undef FOR_VALUES_OF

bool raises(std::string_view other, std::string_view stored) {
  // An empty result means that one of the texts doesn't parse as this type, so another type can be
  // tried.
  auto compare = [&]<class T>(T* as) -> std::optional<bool> {
    auto fresh = parse(other, as), old = parse(stored, as);
    if (!fresh || !old) return std::nullopt;
    return is_higher(*fresh, *old);
  };
  // Data-key versions may be negative, counters need 64 bits, pins have a digest.
  if (auto fresh = parse_number<int64_t>(other), old = parse_number<int64_t>(stored); fresh && old)
    return *fresh > *old;
  // Values are compared, not characters: 10 is higher than 9. If no type fits both texts, the
  // answer is false.
  return compare(static_cast<uint64_t*>(nullptr))
      .value_or(compare(static_cast<VersionPin*>(nullptr)).value_or(false));
}

CacheResult<std::optional<int64_t>> read_dek_floor(Database& db, std::string_view user_id) {
  auto text = TRY(db.first<std::string>(floor_failure, "SELECT value FROM cache_metadata WHERE key = ?1",
                                        fmt::format("dek_floor:{}", user_id)));
  if (!text) return std::nullopt;
  auto floor = parse_number<int64_t>(*text);
  // The unreadable floor is returned as absent, so the next raise overwrites it, unlike in
  // raise_metadata.
  if (!floor) floor_log.warn("[DekFloor] record unreadable; no floor");
  return floor;
}

CacheResult<void> raise_dek_floor(Database& db, std::string_view user_id, int32_t version) {
  auto floor = TRY(read_dek_floor(db, user_id));
  if (floor && *floor >= version) return {};
  TRY(db.run(floor_failure, upsert, fmt::format("dek_floor:{}", user_id), std::to_string(version)));
  return {};
}

Result<void> check_dek_floor(std::optional<int64_t> floor, int32_t offered) {
  // With a floor of 5, versions 5 and 6 pass and 4 is refused. Without a floor, each version
  // passes.
  if (!floor || *floor <= offered) return {};
  floor_log.warn("[DekFloor] offered vault key v{} is older than v{}, refusing", offered, *floor);
  return fail(
      fmt::format("The server offered vault key v{}, but this device already uses v{}. An older vault "
                  "key is not opened again.",
                  offered, *floor));
}

}  // namespace vostel::cache
