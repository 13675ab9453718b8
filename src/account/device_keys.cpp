#include "account/device_keys.h"

#include "account/device_state.h"
#include "base/log.h"
#include "rt/threads.h"

namespace vostel::account {
namespace {

constexpr Log log{"vostel_lib::cache::encryption"};

cache::CacheResult<DeviceKeys> derive(Keychain& keychain) {
  log.info("[Encryption] Deriving device keys (first access)");
  auto seed = keychain.load_device_seed();
  if (!seed) {
    auto failure = "Failed to load/generate device seed: " + seed.error().text;
    log.error("[Encryption] {}", failure);
    return refuse(cache::Kind::EncryptionError, failure);
  }
  auto keys = std::make_shared<crypto::DeviceKeys>(crypto::derive_device_keys(*seed));
  log.info("[Encryption] Device keys cached successfully");
  return keys;
}

}  // namespace

Task<cache::CacheResult<DeviceKeys>> CachedDeviceKeys::get() {
  if (keys_) co_return keys_;
  auto lock = co_await deriving_.lock();
  if (!keys_) keys_ = CO_TRY(co_await rt::run_blocking([this] { return derive(keychain_); }));
  co_return keys_;
}

cache::Device device_of(CachedDeviceKeys& keys, Keychain& keychain) {
  return {
      .keys = [&keys] { return keys.get(); },
      .prepare_new = [&keychain](auto& db,
                                 auto& device_keys) { return begin_device_state(db, device_keys, keychain); },
  };
}

}  // namespace vostel::account
