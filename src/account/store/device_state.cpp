/*
 * Keeps the id of the active account in a single database row and detects when that row was
 * altered or replaced by an older copy. A MAC protects the row's contents, and its revision is
 * compared with a floor kept in the keychain. Writing takes two steps: write_device_state() stores
 * the row and returns its revision, then raise_revision_floor() makes that the lowest revision
 * load_device_state() accepts. begin_device_state() does both for a new database.
 */
#include "account/store/device_state.h"

#include "base/clock.h"
#include "base/log.h"
#include "crypto/labels.h"
#include "crypto/row_seal.h"

namespace vostel::account {
namespace {

constexpr Log log{"vostel_lib::cache::secure_state"};

struct DeviceStateRow {
  std::optional<std::string> activeUserId;
  int64_t updatedAt, revision;
  std::string mac;
};
BOOST_DESCRIBE_STRUCT(DeviceStateRow, (), (activeUserId, updatedAt, revision, mac))

std::optional<int64_t> revision_floor(Keychain& keychain) {
  // An unreadable floor gives the same empty result as a record without one, so callers then go by
  // the database alone.
  auto floor = keychain.read_revision_floor();
  if (floor) return *floor;
  log.warn("[SecureState] device_state revision floor unreadable: {}", floor.error().text);
  return std::nullopt;
}

std::string shown(const std::optional<std::string>& user_id) { return user_id.value_or("<none>"); }

}  // namespace

cache::CacheResult<DeviceState> load_device_state(cache::Database& db, const crypto::DeviceKeys& keys,
                                                  Keychain& keychain) {
  auto row = TRY(db.first<DeviceStateRow>(
      "Failed to load device_state",
      "SELECT activeUserId, updatedAt, revision, mac FROM device_state WHERE singletonId = 1"));
  auto floor = revision_floor(keychain);
  if (!row && !floor) {
    log.debug("[SecureState] No device_state row found — fresh device");
    return DeviceState{};
  }
  // If the row is missing here, the floor is set, since the case of neither has returned above; so
  // the message can use it. With a floor of 7, a missing row or revision 6 counts as tampered.
  // Revision 7 passes, and so does 8, whose floor may not have been raised yet.
  if (!row || (floor && row->revision < *floor)) {
    log.warn(
        "[SecureState] device_state is older than revision {} this device wrote — tampered=true, fail-closed",
        *floor);
    return DeviceState{.tampered = true};
  }
  if (!crypto::verify_row_mac(keys.device_state_mac, crypto::label::device_state_row,
                              crypto::RowFields().add_members_of(*row), row->mac)) {
    log.warn("[SecureState] Device state MAC verification FAILED — tampered=true, fail-closed");
    return DeviceState{.tampered = true};
  }
  log.debug("[SecureState] Device state MAC valid, active_user_id={}, revision={}", shown(row->activeUserId),
            row->revision);
  return DeviceState{std::move(row->activeUserId), false};
}

cache::CacheResult<int64_t> write_device_state(cache::Database& db, const crypto::DeviceKeys& keys,
                                               Keychain& keychain,
                                               const std::optional<std::string>& active_user) {
  auto stored = TRY(db.first<int64_t>("Failed to read device revision",
                                      "SELECT revision FROM device_state WHERE singletonId = 1"));
  // Also higher than the floor: a revision must never be used twice.
  constexpr int64_t last = std::numeric_limits<int64_t>::max() - 1;
  // With 5 stored and a floor of 8 the new revision is 9; with neither it is 1. The cap applies
  // before the addition, so the sum can't overflow.
  int64_t revision = std::min(last, std::max(stored.value_or(0), revision_floor(keychain).value_or(0))) + 1;
  log.debug("[SecureState] Upserting device_state: active_user_id={}, revision={}", shown(active_user),
            revision);

  DeviceStateRow row{active_user, now_ms(), revision, {}};
  row.mac = crypto::row_mac(keys.device_state_mac, crypto::label::device_state_row,
                            crypto::RowFields().add_members_of(row));
  TRY(db.run("Failed to upsert device_state",
             "INSERT INTO device_state (singletonId, activeUserId, updatedAt, revision, mac) "
             "VALUES (1, ?1, ?2, ?3, ?4) ON CONFLICT(singletonId) DO UPDATE SET "
             "activeUserId = excluded.activeUserId, updatedAt = excluded.updatedAt, "
             "revision = excluded.revision, mac = excluded.mac",
             row.activeUserId, row.updatedAt, row.revision, row.mac));
  return revision;
}

void raise_revision_floor(Keychain& keychain, int64_t revision) {
  // A failure is only logged: the row is already stored, and its revision is not below the old
  // floor.
  if (auto raised = keychain.raise_revision_floor(revision); !raised)
    log.warn("[SecureState] device_state revision floor not raised: {}", raised.error().text);
}

cache::CacheResult<void> begin_device_state(cache::Database& db, const crypto::DeviceKeys& keys,
                                            Keychain& keychain) {
  auto floor = keychain.read_revision_floor();
  if (!floor || !*floor) return {};
  // This replaces an existing row too and so clears its active account. With a floor of 7, the row
  // gets revision 8 and the floor follows.
  raise_revision_floor(keychain, TRY(write_device_state(db, keys, keychain, std::nullopt)));
  return {};
}

}  // namespace vostel::account
