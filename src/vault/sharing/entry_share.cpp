/*
 * Carries an entry's key from its owner to a recipient and into the recipient's own storage. Owner
 * and recipient each combine their private key with the other's public key and so derive the same
 * wrapping key; the recipient can then seal the entry key again under their data key. Both kinds
 * of wrap are tied to a text from bound_to(), so opening needs exactly the values that were used
 * for sealing. The hashes at the end identify payloads, wraps and addresses without repeating
 * them.
 */
#include "vault/sharing/entry_share.h"

#include <fmt/format.h>
#include "base/encoding.h"

#include "base/text.h"
#include "crypto/entry_binding.h"
#include "crypto/fields.h"
#include "crypto/hash.h"
#include "crypto/labels.h"

namespace vostel::vault {
namespace {

using crypto::CryptoError, crypto::Key32, crypto::Kind, crypto::refuse;

// Checks only the form, base64 of exactly 32 bytes. Whether the key is usable shows when agree()
// is called with it.
Result<crypto::PublicKey, CryptoError> read_share_key(std::string_view text) {
  if (auto key = from_base64(text).and_then(exactly<32>)) return *key;
  return refuse(Kind::invalid_key, "A share needs a 32-byte X25519 key");
}

// The names, order and separators in this text are part of the seal: after a change here, shares
// that were sealed before no longer open.
Result<std::string, CryptoError> bound_to(const ShareDescriptor& share, const crypto::PublicKey& recipient) {
  for (auto* id : {&share.owner_id, &share.recipient_id, &share.entry_id})
    if (!crypto::is_plain_id(*id))
      return refuse(Kind::invalid_key, "A share names its entry and accounts by plain ids");
  if (!is_portable(share.entry_type)) return refuse(Kind::invalid_key, "Not an entry kind that is shared");
  // Generations count from 1, so 0 means that none was set.
  if (share.generation == 0)
    return refuse(Kind::invalid_key, "A share needs its generation and recipient key");
  // The hash ties the share to one key of the recipient and not just to the account, so it no
  // longer matches once the account has another key.
  return fmt::format("{}|owner_id:{}|recipient_id:{}|entry_id:{}|type:{}|generation:{}|recipient_key:{}",
                     crypto::label::entry_share_wrap, share.owner_id, share.recipient_id, share.entry_id,
                     share.entry_type, share.generation, crypto::sha256_hex(recipient));
}

// `state` makes the stored key open only together with the sealed payload that it came with.
Result<std::string, CryptoError> bound_to(const ReceivedKey& received) {
  if (!crypto::is_plain_id(received.owner_id) || !crypto::is_plain_id(received.entry_id))
    return refuse(Kind::invalid_key, "A received key names plain ids");
  return fmt::format("{}|owner_id:{}|entry_id:{}|generation:{}|state:{}", crypto::label::received_key_wrap,
                     received.owner_id, received.entry_id, received.generation, received.state);
}

// Gives both sides the same key: the owner's private with the recipient's public key leads to the
// same secret as the reverse. Fails if the agreement does, as with an all-zero peer key.
Result<Key32, CryptoError> key_between(const crypto::ExchangeKey& own, const crypto::PublicKey& peer) {
  return crypto::derive_key(TRY(own.agree(peer)), crypto::label::entry_share);
}

}  // namespace

bool can_share_with(const crypto::ExchangeKey& owner, std::string_view recipient) {
  auto key = read_share_key(recipient);
  return key && owner.agree(*key);
}

Result<SealedShare, CryptoError> seal_entry_share(const Key32& entry_key, const crypto::ExchangeKey& owner,
                                                  std::string_view recipient, const ShareDescriptor& share) {
  auto recipient_key = TRY(read_share_key(recipient));
  auto binding = TRY(bound_to(share, recipient_key));
  auto sealed = crypto::seal(entry_key, TRY(key_between(owner, recipient_key)), binding);
  auto [ciphertext, nonce] = crypto::to_text(sealed);
  // This is the same hash that the binding text contains.
  return SealedShare{std::move(ciphertext), std::move(nonce), crypto::sha256_hex(recipient_key)};
}

Result<Key32, CryptoError> open_entry_share(const crypto::SealedText& sealed,
                                            const crypto::ExchangeKey& recipient, std::string_view owner,
                                            const ShareDescriptor& share) {
  // The recipient uses the public half of their own key and not one from a record. A share that
  // was sealed for another key therefore gets a different binding and doesn't open.
  auto binding = TRY(bound_to(share, recipient.public_key()));
  auto key = TRY(key_between(recipient, TRY(read_share_key(owner))));
  auto wrapped = crypto::from_text(sealed);
  // Text that can't be decoded is reported with the same kind as a wrap that doesn't open.
  if (!wrapped) return refuse(Kind::decryption_failed, "Invalid seal or nonce");
  return crypto::open_key(*wrapped, key, binding);
}

Result<crypto::Sealed, CryptoError> seal_received_key(const Key32& entry_key, const Key32& data_key,
                                                      const ReceivedKey& received) {
  return crypto::seal(entry_key, data_key, TRY(bound_to(received)));
}

Result<Key32, CryptoError> open_received_key(const crypto::Sealed& sealed, const Key32& data_key,
                                             const ReceivedKey& received) {
  return crypto::open_key(sealed, data_key, TRY(bound_to(received)));
}

// The order of the three fields is part of the hash, which seal_received_key() binds to as
// `state`.
std::string received_key_state(std::string_view encrypted_payload, std::string_view payload_nonce,
                               std::string_view payload_aad) {
  return crypto::sha256_hex(
      crypto::SignedFields().add(encrypted_payload, payload_nonce, payload_aad).bytes());
}

// Hashes the texts and not the bytes they encode, so they must be passed exactly as the record has
// them.
std::string owner_wrap_hash(std::string_view encrypted_cek, std::string_view cek_nonce) {
  return crypto::sha256_hex(as_bytes(fmt::format("{}|{}", encrypted_cek, cek_nonce)));
}

// Spaces around the address and the case of its letters make no difference to the hash.
std::string share_address_hash(std::string_view email) {
  return crypto::sha256_hex(
      as_bytes(fmt::format("{}{}", crypto::label::share_address, lower_case(trimmed(email)))));
}

}  // namespace vostel::vault
