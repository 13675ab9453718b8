/*
 * Seals and opens entries in two layers. seal_entry draws a random entry key, lets EntryOwner wrap
 * it and seals the payload with it; open_entry must unwrap that key before it can open the
 * payload. Opening needs the same owner key, entry id and payload text that were used for sealing.
 */
#include "crypto/entry_seal.h"

#include <fmt/format.h>

#include "crypto/labels.h"

namespace vostel::crypto {

EntryOwner EntryOwner::personal(const Key32& data_key, std::string_view entry_id) {
  // This can't return an error, so an empty id leaves the bound text empty, and check() refuses it
  // before each wrap or unwrap.
  return {data_key, entry_id.empty() ? "" : fmt::format(label::entry_key_wrap, entry_id)};
}

EntryOwner EntryOwner::team(const Key32& team_key) { return {team_key, std::string(label::key_wrap)}; }

Result<void, CryptoError> EntryOwner::check() const {
  if (bound_to_.empty()) return refuse(Kind::invalid_key, "A personal entry key needs its entry id");
  return {};
}

Result<Sealed, CryptoError> EntryOwner::wrap(const Key32& entry_key) const {
  TRY(check());
  return seal(entry_key, key_, bound_to_);
}

Result<Key32, CryptoError> EntryOwner::unwrap(const Sealed& wrapped) const {
  TRY(check());
  return open_key(wrapped, key_, bound_to_);
}

Result<SealedEntry, CryptoError> seal_entry(ByteView payload, std::string_view bound_to,
                                            const EntryOwner& owner) {
  auto key = Key32::random();
  return SealedEntry{TRY(owner.wrap(key)), seal(payload, key, bound_to)};
}

Result<OpenedEntry, EntryError> open_entry(const SealedEntry& entry, std::string_view bound_to,
                                           const EntryOwner& owner) {
  auto key = owner.unwrap(entry.key);
  // The two failures are kept apart so that a caller can tell a key that didn't unwrap from a
  // payload that didn't open.
  if (!key) return std::unexpected(EntryError{EntryError::At::key, std::move(key.error())});
  auto payload = open(entry.payload, *key, bound_to);
  if (!payload) return std::unexpected(EntryError{EntryError::At::payload, std::move(payload.error())});
  return OpenedEntry{std::move(*key), std::move(*payload)};
}

SealedFields to_fields(const SealedEntry& entry, std::string bound_to) {
  auto [key, key_nonce] = to_text(entry.key);
  auto [payload, payload_nonce] = to_text(entry.payload);
  return {std::move(key), std::move(key_nonce), std::move(payload), std::move(payload_nonce),
          std::move(bound_to)};
}

}  // namespace vostel::crypto
