#pragma once

#include "account/store/keychain.h"
#include "cache/cache.h"
#include "record/record.h"

/// Opens a vault without its password. The data key is in the database, sealed under a session key that only
/// the credential store has. Neither is enough alone.
namespace vostel::account {

/// The members of the account's remembered session that the front end stores.
struct SekSession {
  std::string encryptedDekLocal, sekNonce;
  int32_t dekVersion;
};
BOOST_DESCRIBE_STRUCT(SekSession, (), (encryptedDekLocal, sekNonce, dekVersion))

/// Where the credential store keeps the account's secrets.
Task<Result<AccountSlotOwner>> read_account_slot(cache::Cache& cache, std::string user_id);

/// Opens the data key of a remembered session. The caller signs the account in.
Task<Result<crypto::Key32>> sek_load_session(Keychain& keychain, std::string user_id, AccountSlotOwner owner,
                                             SekSession session);

/// Deletes the account's session key, if there is one. Its remembered sessions can't be opened after that.
Task<Result<void>> forget_session_key(cache::Cache& cache, Keychain& keychain, std::string user_id);

}  // namespace vostel::account
