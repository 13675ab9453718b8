#pragma once

#include "crypto/account_keys.h"
#include "vault/entry.h"

/// Sends an entry's key to another person: the owner seals it for that person's public key, and the recipient
/// stores it under the data key of their own account. Callers must first confirm whose public key it is.
namespace vostel::vault {

/// What a shared key is bound to: it opens only as this generation of this entry's key, between these two
/// accounts.
struct ShareDescriptor {
  std::string owner_id, recipient_id, entry_id;
  std::string entry_type;  ///< the text of a PortableKind
  uint32_t generation;     ///< from 1, one more each time the entry gets a new key
};

/// A shared key as records carry it.
struct SealedShare {
  std::string wrappedCek, wrappedCekNonce;
  std::string recipientKeyHash;  ///< of the public key that it was sealed for
};
BOOST_DESCRIBE_STRUCT(SealedShare, (), (wrappedCek, wrappedCekNonce, recipientKeyHash))

/// Whether a key can be sealed for this public key, in base64. An all-zero key has the right form but is
/// unusable.
bool can_share_with(const crypto::ExchangeKey& owner, std::string_view recipient);

/// `recipient` and `owner` are the other person's public key, in base64.
Result<SealedShare, crypto::CryptoError> seal_entry_share(const crypto::Key32& entry_key,
                                                          const crypto::ExchangeKey& owner,
                                                          std::string_view recipient,
                                                          const ShareDescriptor& share);
Result<crypto::Key32, crypto::CryptoError> open_entry_share(const crypto::SealedText& sealed,
                                                            const crypto::ExchangeKey& recipient,
                                                            std::string_view owner,
                                                            const ShareDescriptor& share);

/// What a received key is bound to when the recipient stores it.
struct ReceivedKey {
  std::string owner_id, entry_id;
  uint32_t generation;
  std::string state;  ///< of the entry that it came with, see received_key_state()
};
Result<crypto::Sealed, crypto::CryptoError> seal_received_key(const crypto::Key32& entry_key,
                                                              const crypto::Key32& data_key,
                                                              const ReceivedKey& received);
Result<crypto::Key32, crypto::CryptoError> open_received_key(const crypto::Sealed& sealed,
                                                             const crypto::Key32& data_key,
                                                             const ReceivedKey& received);

/// Hashes of 64 hexadecimal digits each: of an entry's sealed payload as in its record, of the wrap under
/// which the owner stores the entry's key, and of the address that an invitation was sent to.
std::string received_key_state(std::string_view encrypted_payload, std::string_view payload_nonce,
                               std::string_view payload_aad);
std::string owner_wrap_hash(std::string_view encrypted_cek, std::string_view cek_nonce);
std::string share_address_hash(std::string_view email);

}  // namespace vostel::vault
