#pragma once

#include "account/scope.h"
#include "account/server_address.h"
#include "cache/cache.h"
#include "platform/https_client.h"
#include "settings/settings.h"

namespace vostel::account {

class Keychain;
struct UserVault;

/// A place where an account has a session, or will have one.
struct ServerSession {
  std::string origin;                  ///< of the server
  std::optional<std::string> user_id;  ///< nobody while somebody signs in: the server says first who it was
};

/// The accounts' sessions with their servers: which of them pages may use, and the tokens on their way
/// between the servers and the credential store.
///
/// A server hands a new token out in an answer. Where the request named its user, it is kept for them. Else
/// it waits for the next request that does, and goes with the scope: so a sign-in names its user before it
/// opens the account.
class ServerSessions {
 public:
  struct States {
    cache::Cache& cache;
    Keychain& keychain;
    settings::Settings settings;
    const Service& service;
  };
  ServerSessions(Scope& scope, States states) : scope_(scope), states_(std::move(states)) {}

  /// With the service that this build belongs to.
  Result<ServerSession> with_cloud(std::string_view url, std::optional<std::string> user_id) const;
  /// With that, or with the account's own server. While nobody is signed in that is the one in the settings.
  Task<Result<ServerSession>> with_any(std::string url, std::optional<std::string> user_id) const;

  /// The headers that make a request one of the session; none when this device has no token for it.
  Task<platform::HttpHeaders> headers_for(ServerSession session);
  /// Keeps what an answer brought: a new token, and the key of the server's offline permits.
  Task<> keep(ServerSession session, const platform::HttpResponse& response);

  void close() { waiting_.clear(); }

 private:
  Task<> claim(const ServerSession& session);
  Task<> store(ServerSession session, std::optional<SecureString> UserVault::* place, SecureString secret);

  Scope& scope_;
  States states_;
  std::map<std::string, SecureString> waiting_;  ///< tokens by origin
};

}  // namespace vostel::account
