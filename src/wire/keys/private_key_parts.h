#pragma once

#include "wire/keys/evp_key.h"
#include "wire/keys/private_key.h"

namespace vostel::wire {

// Errors that all formats share.
inline auto needs_passphrase() {
  return fail(KeyError::Kind::passphrase_needed, "This key is encrypted. Please provide the passphrase.");
}
inline auto wrong_passphrase() { return fail(KeyError::Kind::wrong_passphrase, "The passphrase is wrong."); }
inline auto damaged() { return fail(KeyError::Kind::malformed, "The private key is damaged."); }

/// What the file formats build private keys with.
struct PrivateKeyParts {
  /// What a format contains in addition to the public key.
  struct Secret {
    ByteView d;               ///< for Ed25519 the seed
    ByteView p = {}, q = {};  ///< of RSA only
  };

  /// Fails unless the secret belongs to the public key.
  static Result<PrivateKey, KeyError> join(PublicKey public_key, const Secret& secret);
  static PrivateKey join(PublicKey public_key, SecurityKeyHandle handle);

  /// A key that OpenSSL made or read.
  static Result<PrivateKey, KeyError> from(EVP_PKEY* key, std::string comment);
};

}  // namespace vostel::wire
