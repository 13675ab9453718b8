#pragma once

#include "account/server/encryption_data.h"
#include "account/server_address.h"
#include "account/store/keychain.h"
#include "cache/cache.h"

namespace vostel::wire::web {
class HttpsClient;
}

/// Requests that the back end itself sends to an account's server.
namespace vostel::account {

/// Whether an account belongs to the server at `origin` (scheme, host and port). Its session token is sent to
/// no other server.
Task<bool> is_server_of_account(cache::Cache& cache, Keychain& keychain, const Service& service,
                                std::string user_id, std::string origin);

/// The token of the account's session with the server at `origin`, if this device has one. For the blocking
/// pool.
std::optional<SecureString> read_session_token(Keychain& keychain, const std::string& user_id,
                                               const std::string& origin);

/// Fetches the account's data key as its server stores it now. The error tells the user that the password
/// can't be checked.
Task<Result<ServerDekWrap>> fetch_server_dek_wrap(cache::Cache& cache, Keychain& keychain,
                                                  wire::web::HttpsClient& https, std::string user_id);

}  // namespace vostel::account
