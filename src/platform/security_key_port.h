#pragma once

#include <algorithm>
#include <chrono>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/bytes.h"

namespace vostel::platform {

/// Access to connected security keys. Data is exchanged in reports of FIDO's HID protocol, 64 bytes each.
class SecurityKeyPort {
 public:
  static constexpr size_t report_size = 64;

  struct Device {
    std::string path;  ///< identifies it while it is connected
    std::string name;  ///< for the user
  };

  /// An open device, closed when destroyed.
  class Link {
   public:
    virtual ~Link() = default;
    virtual bool write(std::span<const uint8_t, report_size> report) = 0;

    enum class Read { report, nothing_yet, failed };
    /// Waits for a report, for at most `limit`.
    virtual Read read(std::span<uint8_t, report_size> report, std::chrono::milliseconds limit) = 0;
  };

  virtual ~SecurityKeyPort() = default;
  virtual std::vector<Device> devices() = 0;
  bool has(std::string_view path) {
    return std::ranges::any_of(devices(), [&](auto& device) { return device.path == path; });
  }
  virtual std::unique_ptr<Link> open(const std::string& path) = 0;  ///< null if it can't be opened
};

/// The security keys on this computer's USB ports.
std::unique_ptr<SecurityKeyPort> usb_security_keys();

}  // namespace vostel::platform
