#pragma once

#include <boost/describe.hpp>

#include "crypto/seal.h"

/// Every vault entry, whoever owns it, is sealed twice: its payload under a key of its own, and that key
/// under the owner's.
namespace vostel::crypto {

/// The key that wraps entry keys, borrowed from its holder, with what the wrap is bound to.
class EntryOwner {
 public:
  /// A personal entry: the account's data key, bound to the entry. An empty id is refused when it is used.
  static EntryOwner personal(const Key32& data_key, std::string_view entry_id);
  /// A team's entry: the team key, bound to nothing more.
  static EntryOwner team(const Key32& team_key);

  Result<Sealed, CryptoError> wrap(const Key32& entry_key) const;
  Result<Key32, CryptoError> unwrap(const Sealed& wrapped) const;

 private:
  Result<void, CryptoError> check() const;
  EntryOwner(const Key32& key, std::string bound_to) : key_(key), bound_to_(std::move(bound_to)) {}
  const Key32& key_;
  std::string bound_to_;
};

struct SealedEntry {
  Sealed key;
  Sealed payload;
};

/// A sealed entry as records carry it: in standard base64, and with the text that its payload is bound to,
/// used byte for byte. Records inherit it.
struct SealedFields {
  std::string encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad;
};
BOOST_DESCRIBE_STRUCT(SealedFields, (), (encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad))
SealedFields to_fields(const SealedEntry& entry, std::string bound_to);

struct OpenedEntry {
  Key32 key;
  SecretBytes payload;
};

/// Tells which of the two seals failed.
struct EntryError {
  enum class At { key, payload };
  At at;
  CryptoError cause;
  operator Error() const { return cause; }
};

/// Seals under a new entry key. `bound_to` is the entry's associated-data text (crypto/entry_binding.h). To
/// keep an entry's key, `seal` the payload under the one that `open_entry` gave.
Result<SealedEntry, CryptoError> seal_entry(ByteView payload, std::string_view bound_to,
                                            const EntryOwner& owner);

Result<OpenedEntry, EntryError> open_entry(const SealedEntry& entry, std::string_view bound_to,
                                           const EntryOwner& owner);

}  // namespace vostel::crypto
