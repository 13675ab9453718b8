#pragma once

#include <boost/describe.hpp>

#include "crypto/key_pairs.h"
#include "crypto/seal.h"

/// The two key pairs of an account: one signs, the other receives shared entries. Their private keys are
/// stored encrypted with the data key.
namespace vostel::crypto {

/// A key pair in the form for the front end; all three texts are standard base64.
struct GeneratedKeyPair {
  std::string public_key, encrypted_private_key, private_key_nonce;
};
BOOST_DESCRIBE_STRUCT(GeneratedKeyPair, (), (public_key, encrypted_private_key, private_key_nonce))

GeneratedKeyPair generate_signing_key(const Key32& data_key);
GeneratedKeyPair generate_exchange_key(const Key32& data_key);

Result<SigningKey, CryptoError> open_signing_key(const SealedText& stored, const Key32& data_key);
Result<ExchangeKey, CryptoError> open_exchange_key(const SealedText& stored, const Key32& data_key);

/// The fields of an entry that its author signs, with exactly the texts of the record.
struct EntryToSign {
  std::string entryId, userId, cekVersion, encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad;
};
BOOST_DESCRIBE_STRUCT(EntryToSign, (),
                      (entryId, userId, cekVersion, encryptedCek, cekNonce, encryptedPayload, payloadNonce,
                       payloadAad))

Signature sign_entry(const SigningKey& writer, const EntryToSign& entry);
/// Both texts must be standard base64; otherwise returns false.
bool is_signed_by(std::string_view writer, const EntryToSign& entry, std::string_view signature);

/// The public keys that an account publishes. `data` is JSON text: pass it on unchanged, or the signature
/// becomes invalid.
struct SignedKeyList {
  std::string data, signature;
};
BOOST_DESCRIBE_STRUCT(SignedKeyList, (), (data, signature))

/// `created_at` is in seconds since 1970.
Result<SignedKeyList> sign_key_list(const SigningKey& signing, const ExchangeKey& exchange,
                                    std::string_view user_id, int64_t created_at);

/// The content of a key list whose signature has been verified.
struct CheckedKeyList {
  PublicKey signing_key, exchange_key;
  uint64_t created_at;  ///< in seconds since 1970
};
/// Accepts only the exact bytes that sign_key_list() writes for this account, signed with the key that the
/// list names.
Result<CheckedKeyList> parse_signed_key_list(const SignedKeyList& list, std::string_view user_id);

}  // namespace vostel::crypto
