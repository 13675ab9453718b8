/*
 * Lists the connected FIDO devices through libfido2 and carries raw reports to and from one of
 * them through its device file. Opening checks the path against a fresh listing, opens the file
 * and then takes an exclusive lock on it. The link that results owns the descriptor, so destroying
 * it closes the file and gives up the lock.
 */
#include "platform/security_key_port.h"

#include <fcntl.h>
#include <fido.h>
#include <poll.h>
#include <sys/file.h>
#include <unistd.h>

#include <array>

namespace vostel::platform {
namespace {

constexpr size_t most_devices = 64;

class HidLink final : public SecurityKeyPort::Link {
 public:
  explicit HidLink(int file) : file_(file) {}
  ~HidLink() override { close(file_); }

  bool write(std::span<const uint8_t, SecurityKeyPort::report_size> report) override {
    // The first byte stays 0 as the report's number, so 65 bytes go out for a report of 64.
    std::array<uint8_t, 1 + SecurityKeyPort::report_size> numbered{};  // these devices have one report: 0
    std::ranges::copy(report, numbered.begin() + 1);
    return ::write(file_, numbered.data(), numbered.size()) == ssize_t(numbered.size());
  }

  Read read(std::span<uint8_t, SecurityKeyPort::report_size> report,
            std::chrono::milliseconds limit) override {
    pollfd ready{file_, POLLIN, 0};
    int count = poll(&ready, 1, int(limit.count()));
    // A signal that interrupts the wait counts as silence, so that the caller can simply ask
    // again.
    if (count == 0 || (count < 0 && errno == EINTR)) return Read::nothing_yet;
    if (count < 0 || ::read(file_, report.data(), report.size()) != ssize_t(report.size()))
      return Read::failed;
    return Read::report;
  }

 private:
  int file_;
};

class UsbPort final : public SecurityKeyPort {
 public:
  std::vector<Device> devices() override {
    auto* found = fido_dev_info_new(most_devices);
    size_t count = 0;
    if (fido_dev_info_manifest(found, most_devices, &count) != FIDO_OK) count = 0;
    std::vector<Device> devices;
    for (size_t i = 0; i < count; ++i) {
      auto* info = fido_dev_info_ptr(found, i);
      std::string path = fido_dev_info_path(info);
      if (!path.starts_with("/dev/")) continue;  // an NFC reader
      std::string name = fido_dev_info_manufacturer_string(info);
      name.append(name.empty() ? "" : " ").append(fido_dev_info_product_string(info));
      devices.push_back({std::move(path), std::move(name)});
    }
    fido_dev_info_free(&found, most_devices);
    return devices;
  }

  std::unique_ptr<Link> open(const std::string& path) override {
    // The path may come from a page: open it only if it is a connected security key.
    if (!has(path)) return nullptr;
    int file = ::open(path.c_str(), O_RDWR | O_CLOEXEC);
    if (file < 0) return nullptr;
    // Owns the descriptor from here on, so that giving up on the lock below also closes the file.
    auto link = std::make_unique<HidLink>(file);
    // Other programs that use the key take the same lock, usually only for a moment.
    for (int tries = 0; flock(file, LOCK_EX | LOCK_NB) != 0; ++tries) {
      // After 20 pauses of 50 ms, about one second in all.
      if (tries == 20) return nullptr;
      usleep(50'000);
    }
    return link;
  }
};

}  // namespace

std::unique_ptr<SecurityKeyPort> usb_security_keys() { return std::make_unique<UsbPort>(); }

}  // namespace vostel::platform
