#include "cache/device_keys.h"

#include "base/log.h"
#include "rt/threads.h"

namespace vostel::cache {
namespace {

constexpr Log log{"vostel_lib::cache::encryption"};

CacheResult<DeviceKeys> derive(Keychain& keychain) {
  log.info("[Encryption] Deriving device keys (first access)");
  auto seed = keychain.load_device_seed();
  if (!seed) {
    auto failure = "Failed to load/generate device seed: " + seed.error().text;
    log.error("[Encryption] {}", failure);
    return refuse(Kind::EncryptionError, failure);
  }
  auto keys = std::make_shared<crypto::DeviceKeys>(crypto::derive_device_keys(*seed));
  log.info("[Encryption] Device keys cached successfully");
  return keys;
}

}  // namespace

Task<CacheResult<DeviceKeys>> CachedDeviceKeys::get() {
  if (keys_) co_return keys_;
  auto lock = co_await deriving_.lock();
  if (!keys_) keys_ = CO_TRY(co_await rt::run_blocking([this] { return derive(keychain_); }));
  co_return keys_;
}

}  // namespace vostel::cache
