#pragma once

#include "account/keychain.h"
#include "cache/cache.h"
#include "record/record.h"

/// Opening a vault without its password. The data key is kept in the database, sealed under a session key
/// that only the credential store has; neither opens anything alone.
namespace vostel::account {

/// What the front end keeps in the account's remembered session.
struct SekSession {
  std::string encryptedDekLocal, sekNonce;
  int32_t dekVersion;
};
BOOST_DESCRIBE_STRUCT(SekSession, (), (encryptedDekLocal, sekNonce, dekVersion))

/// Where the credential store keeps the account's secrets.
Task<Result<AccountSlotOwner>> read_account_slot(cache::Cache& cache, std::string user_id);

/// The data key of a remembered session. The caller signs the account in.
Task<Result<crypto::Key32>> sek_load_session(Keychain& keychain, std::string user_id, AccountSlotOwner owner,
                                             SekSession session);

/// Deletes the account's session key: no remembered session of it opens any more. An absent key is fine.
Task<Result<void>> forget_session_key(cache::Cache& cache, Keychain& keychain, std::string user_id);

}  // namespace vostel::account
