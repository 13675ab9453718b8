#pragma once

#include "platform/security_key_port.h"

namespace vostel::test {

/// A security key that is only software: CTAP 2.0 over FIDO's HID protocol. Like a real one it serves nobody
/// else while it waits for a touch, also when who asked for it is gone.
class SoftwareKey {
 public:
  struct Options {
    std::string name = "Software Key";
    std::string pin = {};  ///< none when empty
    int pin_tries = 8;
  };
  explicit SoftwareKey(Options options);
  SoftwareKey() : SoftwareKey(Options()) {}

  /// It is touched as soon as it blinks, but from now on only by touch().
  void touch_by_hand();
  /// Waits until it blinks, or doesn't; false when that takes more than ten seconds.
  bool wait_until_blinking(bool blinking = true);
  void touch();

  class Device;

 private:
  friend class SoftwareKeyPort;
  std::shared_ptr<Device> device_;
};

/// Has software keys plugged in.
class SoftwareKeyPort final : public platform::SecurityKeyPort {
 public:
  explicit SoftwareKeyPort(const std::vector<SoftwareKey>& keys);
  std::vector<Device> devices() override;
  std::unique_ptr<Link> open(const std::string& path) override;

 private:
  std::vector<std::shared_ptr<SoftwareKey::Device>> keys_;
};

}  // namespace vostel::test
