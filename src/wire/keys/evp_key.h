#pragma once

#include "base/secret.h"
#include "wire/keys/key_kind.h"
#include "wire/keys/openssl.h"

namespace vostel::wire {

/// OpenSSL's keys from the numbers that SSH writes. All return an empty key if the numbers aren't valid.

EvpKey ed25519_public_key(ByteView point);
EvpKey ed25519_private_key(ByteView seed);
EvpKey ecdsa_key(const KeyKind& kind, ByteView point, ByteView secret = {});

struct RsaSecret {
  ByteView d, p, q;
};
EvpKey rsa_key(ByteView n, ByteView e, const RsaSecret* secret = nullptr);

/// One of a key's numbers by OpenSSL's name for it; the copy is wiped when dropped.
SecretBytes number_in(EVP_PKEY* key, const char* name);

}  // namespace vostel::wire
