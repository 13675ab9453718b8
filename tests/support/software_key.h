#pragma once

#include "platform/security_key_port.h"

namespace vostel::test {

/// A security key in software: CTAP 2.0 over FIDO's HID protocol. Like a real one, it accepts no other
/// requests while it waits for a touch, even if the program that sent the request has ended.
class SoftwareKey {
 public:
  struct Options {
    std::string name = "Software Key";
    std::string pin = {};  ///< empty if it has none
    int pin_tries = 8;
  };
  explicit SoftwareKey(Options options);
  SoftwareKey() : SoftwareKey(Options()) {}

  /// By default it is touched as soon as it blinks; after this call, only by touch().
  void touch_by_hand();
  /// Waits until it blinks or stops blinking. Returns false after ten seconds.
  bool wait_until_blinking(bool blinking = true);
  void touch();

  class Device;

 private:
  friend class SoftwareKeyPort;
  std::shared_ptr<Device> device_;
};

/// A port with connected software keys.
class SoftwareKeyPort final : public platform::SecurityKeyPort {
 public:
  explicit SoftwareKeyPort(const std::vector<SoftwareKey>& keys);
  std::vector<Device> devices() override;
  std::unique_ptr<Link> open(const std::string& path) override;

 private:
  std::vector<std::shared_ptr<SoftwareKey::Device>> keys_;
};

}  // namespace vostel::test
