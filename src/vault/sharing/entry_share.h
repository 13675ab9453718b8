#pragma once

#include "crypto/account_keys.h"

/// How an entry's key goes to another person: its owner seals it for that person's public key, and the person
/// keeps it under the data key of their own account. Whose a public key really is must have been asked
/// before.
namespace vostel::vault {

/// What a shared key is bound to: it opens only as this generation of this entry's key, between these two.
struct ShareDescriptor {
  std::string owner_id, recipient_id, entry_id;
  std::string entry_type;  ///< "host", "identity" or "ssh-key"
  uint32_t generation;     ///< grows whenever the key is sealed anew; from 1
};

/// A shared key as records carry it.
struct SealedShare {
  std::string wrappedCek, wrappedCekNonce;
  std::string recipientKeyHash;  ///< of the public key that it was sealed for
};
BOOST_DESCRIBE_STRUCT(SealedShare, (), (wrappedCek, wrappedCekNonce, recipientKeyHash))

/// Whether anything can be sealed for this public key, in base64. An all-zero one looks like a key and is
/// none.
bool can_share_with(const crypto::ExchangeKey& owner, std::string_view recipient);

/// `recipient` and `owner` are the other one's public key, in base64.
Result<SealedShare, crypto::CryptoError> seal_entry_share(const crypto::Key32& entry_key,
                                                          const crypto::ExchangeKey& owner,
                                                          std::string_view recipient,
                                                          const ShareDescriptor& share);
Result<crypto::Key32, crypto::CryptoError> open_entry_share(const crypto::SealedText& sealed,
                                                            const crypto::ExchangeKey& recipient,
                                                            std::string_view owner,
                                                            const ShareDescriptor& share);

/// What a received key is bound to once it is kept.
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

/// Hashes, each 64 hexadecimal digits, of an entry's sealed payload as its record has it, of the wrap under
/// which the owner keeps the entry's key, and of the address that an invitation went to.
std::string received_key_state(std::string_view encrypted_payload, std::string_view payload_nonce,
                               std::string_view payload_aad);
std::string owner_wrap_hash(std::string_view encrypted_cek, std::string_view cek_nonce);
std::string share_address_hash(std::string_view email);

}  // namespace vostel::vault
