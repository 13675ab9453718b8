#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "base/bytes.h"
#include "base/secret.h"
#include "wire/ssh/cipher.h"
#include "wire/ssh/error.h"

namespace vostel::wire::ssh {

/// The client's side of one key agreement.
class KeyAgreement {
 public:
  virtual ~KeyAgreement() = default;
  /// Whether the steps below take too long for a network thread.
  virtual bool takes_long() const { return false; }
  /// The client's public value. It is sent and hashed as a string; a number has the form of an mpint.
  virtual Bytes share() = 0;
  /// The shared secret in the form in which it is hashed, length included.
  virtual Result<SecretBytes> agree(ByteView server_share) = 0;
};

struct KeyExchangeAlgorithm {
  std::string_view name;
  const char* digest;
  /// Null if the server chooses the group (RFC 4419).
  std::unique_ptr<KeyAgreement> (*make)();
};

/// All supported ones, best first.
std::span<const KeyExchangeAlgorithm> key_exchange_algorithms();

/// The sizes in bits of the groups that a server may choose.
struct GroupSizes {
  uint32_t least = 3072;
  uint32_t preferred = 8192;
  uint32_t most = 8192;
};

/// Diffie-Hellman in a group that the server chose: both numbers big-endian.
Result<std::unique_ptr<KeyAgreement>> make_group_agreement(ByteView prime, ByteView generator,
                                                           GroupSizes allowed);

Bytes hash(const char* digest, std::initializer_list<ByteView> pieces);

/// The keys for one direction (RFC 4253, section 7.2).
DirectionKeys derive_keys(const char* digest, ByteView secret, ByteView exchange_hash, ByteView session_id,
                          Direction direction, const CipherAlgorithm& cipher, const MacAlgorithm* mac);

}  // namespace vostel::wire::ssh
