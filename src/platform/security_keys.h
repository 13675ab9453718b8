#pragma once

#include <memory>
#include <stop_token>

#include "base/secret.h"
#include "platform/fido2_error.h"
#include "platform/security_key_port.h"

namespace vostel::platform {

/// Asks security keys to make keys and to sign with them. All calls wait for the device, and some for a
/// person to touch it: make them by HidWorker. A stop ends such a wait, and with it the prompt on the device.
class SecurityKeys {
 public:
  template <class T = void>
  using Result = std::expected<T, Fido2Error>;
  using Device = SecurityKeyPort::Device;
  using Pin = std::shared_ptr<const SecureString>;  ///< null when there is none

  explicit SecurityKeys(std::shared_ptr<SecurityKeyPort> port) : port_(std::move(port)) {}

  std::vector<Device> devices() { return port_->devices(); }

  /// Whether the device has a PIN, without which it makes no key.
  Result<bool> has_pin(const std::string& device);

  /// Tries a PIN, but not one right after a wrong one, and never the last one that the device would bear.
  Result<> verify_pin(const std::string& device, const SecureString& pin);

  enum class Algorithm { ed25519, ecdsa_p256 };
  struct KeyWish {
    Algorithm algorithm;
    std::string application;
    bool resident;         ///< the device remembers it, so that it can be found there without a key file
    bool verify_required;  ///< a PIN or a finger at every signature
  };
  struct NewKey {
    Bytes handle;              ///< what the device wants to see to use the key
    Bytes public_key;          ///< a point: 32 bytes for Ed25519, 64 for ECDSA
    Bytes aaguid;              ///< the model of the device; empty for old ones
    bool verification_forced;  ///< the device itself refuses to sign without a PIN or a finger
  };
  Result<NewKey> make_key(const std::string& device, const KeyWish& wish, const Pin& pin,
                          std::stop_token stop);

  struct Key {
    std::string application;
    Bytes handle;
    bool verify_required;
  };
  /// A device that has the key, or may have it and won't tell without a PIN.
  struct Holder {
    Device device;
    bool needs_pin;
  };
  /// The likeliest one comes first; never gives an empty list.
  Result<std::vector<Holder>> find(const Key& key);

  struct Signature {
    Bytes signature;  ///< 64 bytes of Ed25519, or ECDSA's in DER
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
