#pragma once

#include <boost/describe.hpp>

#include "crypto/seal.h"

/// Encrypts vault entries of users and teams. Each entry's payload is encrypted with a key of its own, and
/// that key with the owner's key.
namespace vostel::crypto {

/// The key that encrypts entry keys, and the text that they are bound to. It refers to the caller's key,
/// which must outlive it.
class EntryOwner {
 public:
  /// A personal entry: the account's data key, bound to the entry. Encrypting and decrypting fail if the id
  /// is empty.
  static EntryOwner personal(const Key32& data_key, std::string_view entry_id);
  /// A team's entry: the team key, not bound to the entry.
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

/// An encrypted entry in the form that records store: standard base64, and the text that its payload is bound
/// to, which must not change by a byte. Records inherit from it.
struct SealedFields {
  std::string encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad;
};
BOOST_DESCRIBE_STRUCT(SealedFields, (), (encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad))
SealedFields to_fields(const SealedEntry& entry, std::string bound_to);

struct OpenedEntry {
  Key32 key;
  SecretBytes payload;
};

/// An error, with the part of the entry that couldn't be decrypted.
struct EntryError {
  enum class At { key, payload };
  At at;
  CryptoError cause;
  operator Error() const { return cause; }
};

/// Encrypts with a new entry key. `bound_to` is the entry's associated-data text (crypto/entry_binding.h). To
/// keep an entry's key, `seal` the payload with the key that `open_entry` returned.
Result<SealedEntry, CryptoError> seal_entry(ByteView payload, std::string_view bound_to,
                                            const EntryOwner& owner);

Result<OpenedEntry, EntryError> open_entry(const SealedEntry& entry, std::string_view bound_to,
                                           const EntryOwner& owner);

}  // namespace vostel::crypto
