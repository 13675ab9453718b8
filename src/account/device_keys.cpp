/*
 * Derives the device's keys from a seed in the credential store and keeps them in memory. get()
 * runs derive() on another thread and stores its result, so later calls don't touch the store. A
 * missing seed is created only if no database exists yet; otherwise the caller gets an error and
 * start_over() has to be called explicitly.
 */
#include "account/device_keys.h"

#include "account/store/device_state.h"
#include "base/log.h"
#include "cache/files.h"
#include "rt/file_threads.h"

namespace vostel::account {
namespace {

constexpr Log log{"vostel_lib::cache::encryption"};

std::unexpected<cache::CacheError> refuse_seed(const platform::SecretStoreError& error) {
  using enum cache::Kind;
  log.error("[Encryption] Failed to load/generate device seed: {}", error.reason);
  bool away = error.kind == platform::SecretStoreError::Kind::unavailable;
  return cache::refuse(away ? KeyringUnavailable : KeyUnusable, error.reason);
}

cache::CacheResult<DeviceKeys> derive(Keychain& keychain, const fs::path& data_folder) {
  log.info("[Encryption] Deriving device keys (first access)");
  auto seed = keychain.load_device_seed();
  if (!seed && seed.error().kind == platform::SecretStoreError::Kind::damaged) {
    log.error("[Encryption] The record in the credential store is damaged: {}", seed.error().reason);
    return refuse(cache::Kind::KeyringLacksKey, "the device seed cannot be read");
  }
  // The load has two layers: an error, or success with perhaps no seed. This is the second case, a
  // store that answers but has nothing.
  if (seed && !*seed) {
    // Whatever the reason, with a new seed the existing database could no longer be read.
    if (cache::has_database(data_folder)) {
      log.error("[Encryption] The credential store has no device seed, but there is a database");
      return refuse(cache::Kind::KeyringLacksKey, "no device seed for the database that exists");
    }
    if (auto made = keychain.make_device_seed(); !made) return refuse_seed(made.error());
    // Loads the seed again, so the keys come from what the store really returns.
    seed = keychain.load_device_seed();
  }
  // Catches both a failed first load and a failed second one.
  if (!seed) return refuse_seed(seed.error());
  log.trace("[Encryption] Deriving device root keys (HKDF-SHA256, 10 subkeys)");
  auto keys = std::make_shared<crypto::DeviceKeys>(crypto::derive_device_keys(seed->value()));
  log.info("[Encryption] Device keys cached successfully");
  return keys;
}

}  // namespace

Task<cache::CacheResult<DeviceKeys>> CachedDeviceKeys::get() {
  if (keys_) co_return keys_;
  auto lock = co_await deriving_.lock();
  // Checked again because another caller may have derived the keys during the wait for the lock:
  // of two first calls, the second finds them here. After a failure `keys_` stays null.
  if (!keys_)
    keys_ = CO_TRY(co_await rt::run_abandonable([this] { return derive(keychain_, data_folder_); }));
  co_return keys_;
}

// Changes just the credential store. The damaged record is set aside first, and if that fails, no
// new seed is made.
Task<cache::CacheResult<void>> CachedDeviceKeys::start_over() {
  auto made = co_await rt::run_abandonable([this]() -> Keychain::StoreResult<void> {
    TRY(keychain_.set_damaged_record_aside());
    return keychain_.make_device_seed();
  });
  if (!made) co_return refuse_seed(made.error());
  co_return cache::CacheResult<void>();
}

cache::Device device_of(CachedDeviceKeys& keys, Keychain& keychain) {
  return {
      .keys = [&keys] { return keys.get(); },
      .prepare_new = [&keychain](auto& db,
                                 auto& device_keys) { return begin_device_state(db, device_keys, keychain); },
  };
}

}  // namespace vostel::account
