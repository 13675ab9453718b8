#pragma once

#include "wire/keys/public_key.h"

namespace vostel::wire {

/// The properties of a type of key.
struct KeyKind {
  KeyType type;
  std::string_view algorithm, family;
  unsigned bits = 256;                  ///< not for RSA and DSA, where it differs from key to key
  std::string_view curve = {};          ///< of ECDSA, as SSH names it
  const char* openssl_curve = nullptr;  ///< the same, as OpenSSL names it

  bool on_security_key() const { return type == KeyType::sk_ed25519 || type == KeyType::sk_ecdsa_p256; }
  bool is_ed25519() const { return type == KeyType::ed25519 || type == KeyType::sk_ed25519; }
};

const KeyKind& kind_of(KeyType type);
const KeyKind* find_key_kind(std::string_view algorithm);

}  // namespace vostel::wire
