#pragma once

#include "account/scope.h"
#include "account/server_address.h"
#include "cache/cache.h"
#include "settings/settings.h"
#include "wire/web/https_client.h"

namespace vostel::account {

class Keychain;
struct UserVault;

/// An account's session with a server. It may not have begun yet.
struct ServerSession {
  std::string origin;                  ///< of the server
  std::optional<std::string> user_id;  ///< empty during a sign-in, until the server has said who the user is
};

/// The accounts' sessions with their servers: decides which of them pages may use, and moves tokens between
/// the servers and the credential store.
///
/// A server sends a new token in a response. If the request named its user, the token is stored for that
/// user. Otherwise it waits for the next request that does, and is lost when the account changes: so a
/// sign-in must name its user before it opens the account.
class ServerSessions {
 public:
  struct States {
    cache::Cache& cache;
    Keychain& keychain;
    settings::Settings settings;
    const Service& service;
  };
  ServerSessions(Scope& scope, States states) : scope_(scope), states_(std::move(states)) {}

  /// Returns the session with the service that this build belongs to.
  Result<ServerSession> with_cloud(std::string_view url, std::optional<std::string> user_id) const;
  /// Returns the session with the service or with the account's own server. While no account is signed in,
  /// that is the server in the settings.
  Task<Result<ServerSession>> with_any(std::string url, std::optional<std::string> user_id) const;

  /// Returns the headers that authorize a request; none when this device has no token for the session.
  Task<wire::web::HttpHeaders> headers_for(ServerSession session);
  /// Stores what a response contains: a new token, and the key for the server's offline permits.
  Task<> keep(ServerSession session, const wire::web::HttpResponse& response);

  void close() { waiting_.clear(); }

 private:
  Task<> claim(const ServerSession& session);
  Task<> store(ServerSession session, std::optional<SecureString> UserVault::* place, SecureString secret);

  Scope& scope_;
  States states_;
  std::map<std::string, SecureString> waiting_;  ///< tokens by origin
};

}  // namespace vostel::account
