#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/secret.h"
#include "wire/keys/public_key.h"

namespace vostel::wire {

/// What a key file contains for a key that is stored on a security key: enough to ask the device for a
/// signature.
struct SecurityKeyHandle {
  Bytes key_handle;         ///< the device's name for the key
  std::string application;  ///< "ssh:", or a text that begins with it
  uint8_t flags;            ///< as requested when the device created the key
  bool wants_touch() const { return flags & 0x01; }
  bool wants_verification() const { return flags & 0x04; }  ///< a PIN or a fingerprint
};

/// An SSH private key, ready to sign. Immutable; copies share the one secret, which is wiped when the last
/// copy is destroyed, and may be used from any thread.
class PrivateKey {
 public:
  static PrivateKey generate_ed25519(std::string comment = {});
  /// Takes seconds: don't call it on a thread that must not block.
  static PrivateKey generate_rsa(unsigned bits = 4096, std::string comment = {});

  const PublicKey& public_key() const { return public_key_; }

  /// Signs with one of `public_key().signature_algorithms()` and returns the signature blob (RFC 4253,
  /// section 6.6). Fails for any other algorithm, and for a key whose secret is on a security key.
  Result<Bytes, KeyError> sign(std::string_view algorithm, ByteView data) const;

  /// Set for a key whose secret is on a security key.
  const std::optional<SecurityKeyHandle>& security_key() const { return security_key_; }

  /// The key as a text of OpenSSH's own format, encrypted unless the passphrase is empty.
  SecureString to_openssh(std::string_view passphrase = {}) const;

 private:
  friend struct PrivateKeyParts;  // what the file formats build keys with
  PrivateKey(PublicKey public_key, std::shared_ptr<evp_pkey_st> secret,
             std::optional<SecurityKeyHandle> security_key = {})
      : public_key_(std::move(public_key)),
        secret_(std::move(secret)),
        security_key_(std::move(security_key)) {}

  PublicKey public_key_;
  std::shared_ptr<evp_pkey_st> secret_;  ///< empty if the secret is on a security key
  std::optional<SecurityKeyHandle> security_key_;
};

}  // namespace vostel::wire
