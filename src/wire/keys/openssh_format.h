#pragma once

#include <optional>
#include <string_view>

#include "wire/keys/private_key.h"

namespace vostel::wire {

/// OpenSSH's private key container: the public key in the clear, the private key possibly encrypted. Its
/// views point into the bytes it was read from.
struct OpenSshContainer {
  static constexpr std::string_view label = "OPENSSH PRIVATE KEY";

  std::string_view cipher, kdf;
  ByteView salt;
  uint32_t rounds = 0;  ///< of bcrypt; 0 when not encrypted
  ByteView public_key, sealed, tag;

  bool encrypted() const { return cipher != "none"; }

  static Result<OpenSshContainer, KeyError> read(ByteView bytes);
  Result<PrivateKey, KeyError> open(std::optional<std::string_view> passphrase) const;
  /// Has its comment only if the key isn't encrypted.
  Result<PublicKey, KeyError> public_half() const;
};

}  // namespace vostel::wire
