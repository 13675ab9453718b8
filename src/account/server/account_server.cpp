#include "account/server/account_server.h"

#include "account/store/registry.h"
#include "base/log.h"
#include "rt/file_threads.h"
#include "wire/web/https_client.h"

namespace vostel::account {
namespace {

constexpr Log log{"vostel_lib::crypto::key_manager"};
constexpr Log proxy_log{"vostel_lib::cloud_proxy"};
constexpr Log http_log{"vostel_lib::http_proxy"};

constexpr std::string_view encryption_data_path = "/api/account/encryption";
constexpr size_t largest_encryption_data = 64 << 10;

std::string base_url(const AccountRegistryRow& account) {
  auto url = account.serverMode == "standalone" ? account.selfHostedUrl.value_or(account.authOrigin)
                                                : account.authOrigin;
  url.resize(url.find_last_not_of('/') + 1);
  return url;
}

/// The URL of the account's self-hosted server, if it has one.
Task<Result<std::optional<std::string>>> self_hosted_backend(cache::Cache& cache, Keychain& keychain,
                                                             const Service& service, std::string user_id) {
  using enum AccountServer::Kind;
  auto server = CO_TRY(co_await cache.use([=](cache::Database& db, const crypto::DeviceKeys& keys) {
    return lookup_account_server(db, keys, user_id);
  }));
  if (server.kind == SelfHosted) co_return std::move(server.url);
  if (server.kind != Unknown) co_return std::nullopt;
  auto servers = CO_TRY(
      co_await rt::run_abandonable([&keychain, user_id] { return keychain.list_session_servers(user_id); }));
  if (servers.size() != 1 || servers.front() == service.origin) co_return std::nullopt;
  co_return std::move(servers.front());
}

}  // namespace

Task<bool> is_server_of_account(cache::Cache& cache, Keychain& keychain, const Service& service,
                                std::string user_id, std::string origin) {
  if (origin == service.origin) co_return true;
  auto backend = co_await self_hosted_backend(cache, keychain, service, std::move(user_id));
  if (!backend)
    http_log.warn("[HttpProxy] account registry unavailable; no self-hosted backend: {}",
                  backend.error().text);
  co_return backend && *backend&& origin_of(**backend) == origin;
}

std::optional<SecureString> read_session_token(Keychain& keychain, const std::string& user_id,
                                               const std::string& origin) {
  auto vault = keychain.read_unified_vault();
  if (!vault) {
    proxy_log.warn("[cloud_proxy] failed to read token from vault: {}", vault.error().text);
    return std::nullopt;
  }
  auto* entry = lookup_account_entry(**vault, user_id, {AccountSlotOwner::Kind::Server, origin});
  if (!entry || !entry->token) return std::nullopt;
  return entry->token->clone();
}

Task<Result<ServerDekWrap>> fetch_server_dek_wrap(cache::Cache& cache, Keychain& keychain,
                                                  wire::web::HttpsClient& https, std::string user_id) {
  auto account = CO_TRY(co_await cache.use([user_id](cache::Database& db, const crypto::DeviceKeys& keys) {
    return read_registry_entry(db, keys, user_id);
  }));
  auto failed = [](std::string_view reason) {
    log.warn("[KeyManager] fetch_server_dek_wrap: {}", reason);
    return fail("Your password could not be checked. Please try again; confirming it needs the server.");
  };
  if (!account) co_return failed("the account has no server");
  auto token = co_await rt::run_abandonable([&keychain, user_id, origin = account->authOrigin] {
    return read_session_token(keychain, user_id, origin);
  });
  if (!token) co_return failed("no session with the account's server");

  auto response =
      co_await https.send({.url = base_url(*account) + std::string(encryption_data_path),
                           .headers = {{"Authorization", fmt::format("Bearer {}", token->view())}},
                           .largest_answer = largest_encryption_data});
  if (!response) co_return failed("request failed: " + response.error().text);
  if (response->status / 100 != 2) co_return failed(fmt::format("server answered {}", response->status));
  auto answer = record::parse(as_text(response->body));
  auto wrap = answer ? record::from_json<ServerDekWrap>(*answer) : std::unexpected(answer.error());
  if (!wrap) co_return failed("the answer does not read: " + wrap.error().text);
  co_return std::move(*wrap);
}

}  // namespace vostel::account
