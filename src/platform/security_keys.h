#pragma once

#include <memory>
#include <stop_token>

#include "base/secret.h"
#include "platform/fido2_error.h"
#include "platform/security_key_port.h"

namespace vostel::platform {

/// Creates keys on security keys, and signs with them. All calls wait for the device, and some until the user
/// touches it: make them through HidWorker. A stop ends such a wait and the prompt on the device.
class SecurityKeys {
 public:
  template <class T = void>
  using Result = std::expected<T, Fido2Error>;
  using Device = SecurityKeyPort::Device;
  using Pin = std::shared_ptr<const SecureString>;  ///< null if there is none

  explicit SecurityKeys(std::shared_ptr<SecurityKeyPort> port) : port_(std::move(port)) {}

  std::vector<Device> devices() { return port_->devices(); }

  /// Whether the device has a PIN. If so, creating a key requires it.
  Result<bool> has_pin(const std::string& device);

  /// Checks a PIN. Fails without trying it directly after a wrong one, or if one more wrong PIN could lock
  /// the device.
  Result<> verify_pin(const std::string& device, const SecureString& pin);

  enum class Algorithm { ed25519, ecdsa_p256 };
  struct KeyWish {
    Algorithm algorithm;
    std::string application;
    bool resident;         ///< stored on the device, so that it can be used without a key file
    bool verify_required;  ///< every signature requires a PIN or a fingerprint
  };
  struct NewKey {
    Bytes handle;              ///< identifies the key to the device
    Bytes public_key;          ///< a point: 32 bytes for Ed25519, 64 for ECDSA
    Bytes aaguid;              ///< the device's model; empty for old devices
    bool verification_forced;  ///< the device itself requires a PIN or a fingerprint for signing
  };
  Result<NewKey> make_key(const std::string& device, const KeyWish& wish, const Pin& pin,
                          std::stop_token stop);

  struct Key {
    std::string application;
    Bytes handle;
    bool verify_required;
  };
  /// A device that has the key, or may have it but doesn't reveal that without a PIN.
  struct Holder {
    Device device;
    bool needs_pin;
  };
  /// Finds the devices that may have a key, the most likely one first. The list is never empty.
  Result<std::vector<Holder>> find(const Key& key);

  struct Signature {
    Bytes signature;  ///< 64 bytes for Ed25519; in DER for ECDSA
    uint8_t flags;
    uint32_t counter;
    bool user_verified() const { return flags & 0x04; }
  };
  /// Signs the SHA-256 digest of `data`, together with application, flags and counter.
  Result<Signature> sign(const std::string& device, const Key& key, ByteView data, const Pin& pin,
                         std::stop_token stop);

 private:
  std::shared_ptr<SecurityKeyPort> port_;
  std::chrono::steady_clock::time_point wrong_pin_at_{};
};

}  // namespace vostel::platform
