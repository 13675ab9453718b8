/*
 * Decides which server a page's request may reach and for which user, and carries tokens between
 * responses, memory and the credential store. A request gets its session from with_cloud or
 * with_any, then its headers from headers_for, and its response goes to keep. A token that arrives
 * without a user waits in waiting_ under its origin. The next session there that names a user
 * claims it, unless that user is the signed-in account and already has a token.
 */
#include "account/proxies/server_sessions.h"

#include "account/server/account_server.h"
#include "base/encoding.h"
#include "base/log.h"
#include "record/record.h"
#include "rt/file_threads.h"

namespace vostel::account {

struct OfflinePermitKey {
  std::string signingPublicKey;
};
BOOST_DESCRIBE_STRUCT(OfflinePermitKey, (), (signingPublicKey))

struct AnswerWithPermit {
  OfflinePermitKey offlinePermit;
};
BOOST_DESCRIBE_STRUCT(AnswerWithPermit, (), (offlinePermit))

namespace {

constexpr Log log{"vostel_lib::cloud_proxy"};

// The text search spares the parsing of bodies that can't contain a permit. The key must decode to
// Key32::length bytes, but is returned as its base64 text. Anything else counts as no key, not as
// an error.
std::optional<SecureString> permit_key_in(ByteView body) {
  auto text = as_text(body);
  if (text.find("\"offlinePermit\"") == text.npos) return {};
  auto answer = record::parse(text);
  auto permit = answer ? record::from_json<AnswerWithPermit>(*answer) : std::unexpected(answer.error());
  if (!permit) return {};
  auto& key = permit->offlinePermit.signingPublicKey;
  auto decoded = from_base64(key);
  if (!decoded || decoded->size() != crypto::Key32::length) return {};
  return SecureString(std::move(key));
}

}  // namespace

Result<ServerSession> ServerSessions::with_cloud(std::string_view url,
                                                 std::optional<std::string> user_id) const {
  auto origin = TRY(origin_of(url));
  if (origin != states_.service.origin)
    return fail("URL not allowed: cloud requests must target an vostel API host (HTTPS) or localhost");
  return ServerSession{std::move(origin), std::move(user_id)};
}

Task<Result<ServerSession>> ServerSessions::with_any(std::string url,
                                                     std::optional<std::string> user_id) const {
  ServerSession session{CO_TRY(origin_of(url)), std::move(user_id)};
  auto* signed_in = scope_.user_id();
  auto configured = states_.settings.self_hosted_url();
  if (session.origin == states_.service.origin ||
      (!signed_in && configured && origin_of(*configured) == session.origin))
    co_return session;
  // A session without a user is checked against the signed-in account but returned without a user,
  // so headers_for will look only for a waiting token. If nobody is signed in either, there is no
  // account to check and the request is refused.
  auto account = session.user_id || !signed_in ? session.user_id : *signed_in;
  if (!account || !co_await is_server_of_account(states_.cache, states_.keychain, states_.service, *account,
                                                 session.origin))
    co_return fail("Not a server of the signed-in account");
  co_return session;
}

Task<wire::web::HttpHeaders> ServerSessions::headers_for(ServerSession session) {
  std::optional<SecureString> token;
  if (session.user_id) {
    // Must come before the read, so that a token that was waiting is already stored when it is
    // looked up.
    co_await claim(session);
    token = co_await rt::run_abandonable([&keychain = states_.keychain, session] {
      return read_session_token(keychain, *session.user_id, session.origin);
    });
  } else if (auto waiting = waiting_.find(session.origin); waiting != waiting_.end()) {
    // A clone, so that the token still waits for a request that names its user.
    token = waiting->second.clone();
  }
  if (!token) co_return wire::web::HttpHeaders();
  co_return wire::web::HttpHeaders{{"Authorization", fmt::format("Bearer {}", token->view())}};
}

/// Stores the waiting token for the user of a session. But if the signed-in account already has a token, the
/// waiting one belongs to another account that is signing in, and stays.
Task<> ServerSessions::claim(const ServerSession& session) {
  if (!waiting_.contains(session.origin)) co_return;
  auto* signed_in = scope_.user_id();
  if (signed_in && *signed_in == session.user_id &&
      co_await rt::run_abandonable([&keychain = states_.keychain, session] {
        return read_session_token(keychain, *session.user_id, session.origin).has_value();
      }))
    co_return;
  // Looks again, because another request may have taken the token, or close() removed it, during
  // the wait above. Extracting it before store suspends keeps two requests from storing the same
  // token.
  if (auto token = waiting_.extract(session.origin))
    co_await store(session, &UserVault::token, std::move(token.mapped()));
}

Task<> ServerSessions::keep(ServerSession session, const wire::web::HttpResponse& response) {
  if (auto token = SecureString(std::string(response.headers["set-auth-token"])); !token.empty()) {
    if (session.user_id)
      co_await store(session, &UserVault::token, std::move(token));
    else
      waiting_.insert_or_assign(session.origin, std::move(token));
  }
  // Without a user there is no vault entry to hold a permit key, so it is not looked for.
  auto permit_key = session.user_id ? permit_key_in(response.body) : std::nullopt;
  if (permit_key) co_await store(std::move(session), &UserVault::permit_key, std::move(*permit_key));
}

// Requires a user in the session; the callers check that. The vault is read first, and a secret
// that is already there causes no write. Otherwise the entry is created if needed. A failure is
// only logged, so the request goes on.
Task<> ServerSessions::store(ServerSession session, std::optional<SecureString> UserVault::* place,
                             SecureString secret) {
  auto stored = co_await rt::run_abandonable([&keychain = states_.keychain, session = std::move(session),
                                              place, secret = std::move(secret)] -> Result<void> {
    auto& [origin, user_id] = session;
    auto known = TRY(keychain.read_unified_vault());
    auto* entry = lookup_account_entry(*known, *user_id, {AccountSlotOwner::Kind::Server, origin});
    if (entry && entry->*place == secret) return {};
    return keychain.change([&](UnifiedVault& vault) -> Result<void> {
      vault.servers[origin][*user_id].*place = secret.clone();
      return {};
    });
  });
  if (!stored) log.warn("[cloud_proxy] failed to keep what the server gave: {}", stored.error().text);
}

}  // namespace vostel::account
