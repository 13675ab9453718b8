#pragma once

#include "base/secret.h"
#include "crypto/key_pairs.h"
#include "crypto/seal.h"

namespace vostel::crypto {

/// Opens the vault if the password is lost. The words are shown once and never stored; `wrapped` is the data
/// key encrypted with them.
struct RecoveryKey {
  SecureString words;
  Sealed wrapped;
};
RecoveryKey make_recovery_key(const Key32& data_key);
Result<Key32, CryptoError> open_recovery_key(std::string_view words, const Sealed& wrapped);

/// The key pair with which a device proves to the account's server that it has the data key. It is derived
/// from the data key and the account, so a recovered data key results in the same pair.
SigningKey recovery_proof_key(const Key32& data_key, std::string_view user_id);

/// `purpose` is "complete-recovery" or "replace-recovery-key"; `challenge` is the server's text.
Result<Signature> sign_recovery_proof(const Key32& data_key, std::string_view user_id,
                                      std::string_view purpose, std::string_view challenge);

/// Signs the account's proof key with its signing key.
Result<Signature> sign_recovery_proof_key(const SigningKey& account_key, std::string_view user_id,
                                          const PublicKey& proof_key);

}  // namespace vostel::crypto
