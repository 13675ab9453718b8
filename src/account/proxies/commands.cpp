/*
 * Registers the commands with which pages reach the account's servers over HTTP and WebSockets,
 * and ask for or delete stored tokens. For an HTTP request, ServerSessions first decides whether
 * the URL may be used. Then fetch checks the page's request, adds the authorization, sends it,
 * keeps what the response brings for the session, and strips the response for the page. The
 * WebSocket commands hand their arguments on to WebSockets, and the token commands work on the
 * unified vault.
 */
#include "account/proxies/commands.h"

#include <boost/beast/core/string.hpp>

#include "account/proxies/web_sockets.h"
#include "account/store/keychain.h"
#include "base/log.h"
#include "base/text.h"
#include "rt/file_threads.h"
#include "settings/commands.h"

namespace vostel::account {

struct ProxyResponse {
  unsigned status;
  std::map<std::string, std::string> headers;  ///< names in lower case
  std::string body;
};
BOOST_DESCRIBE_STRUCT(ProxyResponse, (), (status, headers, body))

namespace {

namespace http = wire::web::http;
using Headers = std::map<std::string, std::string>;

// 64 * 1,048,576 = 67,108,864 bytes. It limits the page's body and is passed on as the limit of
// the answer.
constexpr size_t largest_body = 64 << 20;

/// A page's request.
struct ProxyRequest {
  std::string url, method;
  std::optional<Headers> headers;
  std::optional<std::string> body;
};

/// Whether a page may set this header, and its value is safe.
bool may_set(std::string_view name, std::string_view value) {
  // A page's own "authorization" would stand beside the one that fetch appends, and its own length
  // or transfer headers could contradict the body. Case is ignored in the comparison below.
  static constexpr std::string_view ours[] = {
      "authorization", "host", "cookie", "content-length", "connection", "upgrade", "transfer-encoding"};
  // Printable ASCII without separators: "x-id" passes, "x:id" doesn't. Bytes from 0x80 fail
  // whether char is signed or not.
  auto is_token = [](char c) {
    return c > ' ' && c < 0x7f && !std::string_view("()<>@,;:\\\"/[]?={}").contains(c);
  };
  // The cast lets bytes from 0x80, as in UTF-8, pass where char is signed. CR and LF are refused,
  // since they would end this header and begin another.
  auto is_text = [](char c) { return c == '\t' || (static_cast<unsigned char>(c) >= ' ' && c != 0x7f); };
  return !name.empty() && std::ranges::all_of(name, is_token) && std::ranges::all_of(value, is_text) &&
         std::ranges::none_of(ours, [&](auto taken) { return boost::beast::iequals(taken, name); });
}

// string_to_verb is case-sensitive, so "get" is unknown and refused. A header that may_set rejects
// is left out without an error. A body of exactly 64 MiB still passes.
Result<wire::web::HttpRequest> read_request(ProxyRequest asked) {
  auto method = http::string_to_verb(asked.method);
  if (method == http::verb::unknown || method == http::verb::connect)
    return fail("Invalid method: invalid HTTP method");
  wire::web::HttpRequest request{
      .method = method, .url = std::move(asked.url), .largest_answer = largest_body};
  for (auto& [name, value] : asked.headers.value_or(Headers()))
    if (may_set(name, value)) request.headers.emplace_back(name, value);
  if (asked.body) request.body = to_bytes(*asked.body);
  if (request.body.size() > largest_body) return fail("Request failed: The request is too large.");
  return request;
}

// Fields with the same name are joined in order: "A: 1" and "a: 2" become "a" with "1, 2". The
// names must be in lower case before the erase, which compares exactly.
ProxyResponse as_seen_by_pages(const wire::web::HttpResponse& response) {
  Headers headers;
  for (auto& field : response.headers) {
    std::string name(field.name_string());
    std::ranges::transform(name, name.begin(), ascii_lower);
    auto& value = headers[name];
    value += (value.empty() ? "" : ", ") + std::string(field.value());
  }
  for (auto hidden : {"location", "set-cookie", "set-auth-token"}) headers.erase(hidden);
  return {response.status, std::move(headers), std::string(as_text(response.body))};
}

Task<Result<ProxyResponse>> fetch(Scope& scope, ServerSessions& sessions, wire::web::HttpsClient& https,
                                  ServerSession session, ProxyRequest asked) {
  auto request = CO_TRY(read_request(std::move(asked)));
  // may_set has kept out any "authorization" of the page, so this one has no rival. The session is
  // copied here, because keep needs it again.
  std::ranges::move(co_await sessions.headers_for(session), std::back_inserter(request.headers));
  auto response = co_await https.send(std::move(request));
  // The account may have changed while the request was under way. The check stands before keep, so
  // that a response for a closed scope stores no token.
  CO_TRY(scope.require_open());
  if (!response) co_return fail("Request failed: " + response.error().text);
  co_await sessions.keep(std::move(session), *response);
  co_return as_seen_by_pages(*response);
}

/// Sends a request to the release service. Returns every response, whatever its status.
Task<Result<ProxyResponse>> cloud_fetch(Scope& scope, ServerSessions& sessions, wire::web::HttpsClient& https,
                                        std::string url, std::string method, std::optional<Headers> headers,
                                        std::optional<std::string> body, std::optional<std::string> userId) {
  auto session = CO_TRY(sessions.with_cloud(url, std::move(userId)));
  co_return co_await fetch(scope, sessions, https, std::move(session),
                           {std::move(url), std::move(method), std::move(headers), std::move(body)});
}

// Differs from cloud_fetch in that with_any also accepts the account's own server. It gets a copy
// of url, which the request still needs.
Task<Result<ProxyResponse>> selfhosted_fetch(Scope& scope, ServerSessions& sessions,
                                             wire::web::HttpsClient& https, std::string url,
                                             std::string method, std::optional<Headers> headers,
                                             std::optional<std::string> body,
                                             std::optional<std::string> userId) {
  auto session = CO_TRY(co_await sessions.with_any(url, std::move(userId)));
  co_return co_await fetch(scope, sessions, https, std::move(session),
                           {std::move(url), std::move(method), std::move(headers), std::move(body)});
}

// Not a coroutine itself: the arguments move into the by-value parameters of open, so its task
// doesn't refer to this finished call.
Task<Result<std::string>> ws_proxy_open(WebSockets& sockets, bridge::Caller caller, std::string url,
                                        std::optional<std::string> userId, std::optional<std::string> id) {
  return sockets.open(std::move(caller.window), std::move(url), std::move(userId), std::move(id));
}
Result<void> ws_proxy_send(WebSockets& sockets, std::string id, std::string message) {
  return sockets.send(id, std::move(message));
}
void ws_proxy_close(WebSockets& sockets, std::string id) { sockets.close(id); }

/// Returns which servers to search for an account's token: the service, and the server in the settings.
std::function<bool(const std::string&)> searched_servers(const Service& service,
                                                         settings::StoreFiles& files) {
  auto url = settings::Settings(files.settings()).self_hosted_url();
  // A missing or invalid URL leaves only the service to search, because no origin equals an empty
  // optional. Both origins are copied, as the returned function outlives this call.
  auto configured = url ? origin_of(*url) : fail("none");
  return [cloud = service.origin, configured = configured ? std::optional(*configured) : std::nullopt](
             const std::string& origin) { return origin == cloud || origin == configured; };
}

// A user without an entry, or with an entry but no token, gives false. A vault that can't be read
// gives an error instead.
Task<Result<bool>> keychain_has_token(Keychain& keychain, const Service& service, settings::StoreFiles& files,
                                      std::string userId) {
  co_return co_await rt::run_abandonable(
      [&keychain, userId, searched = searched_servers(service, files)] -> Result<bool> {
        auto vault = TRY(keychain.read_unified_vault());
        return std::ranges::any_of(vault->servers, [&](auto& server) {
          auto user = server.second.find(userId);
          return searched(server.first) && user != server.second.end() && user->second.token;
        });
      });
}

// Resets only the token; the rest of the user's entry, such as the permit key, stays. Having
// nothing to delete is a success too.
Task<Result<void>> keychain_delete_token(Keychain& keychain, const Service& service,
                                         settings::StoreFiles& files, std::string userId) {
  co_return co_await rt::run_abandonable([&keychain, userId, searched = searched_servers(service, files)] {
    return keychain.change([&](UnifiedVault& vault) -> Result<void> {
      for (auto& [origin, users] : vault.servers)
        if (auto user = users.find(userId); searched(origin) && user != users.end())
          user->second.token.reset();
      return {};
    });
  });
}

}  // namespace

void add_proxy_commands(bridge::Commands& commands) {
  using bridge::all_windows;
  commands.add("cloud_fetch", all_windows, cloud_fetch, {"url", "method", "headers", "body", "userId"});
  commands.add("selfhosted_fetch", all_windows, selfhosted_fetch,
               {"url", "method", "headers", "body", "userId"});
  commands.add("ws_proxy_open", all_windows, ws_proxy_open, {"url", "userId", "id"});
  commands.add("ws_proxy_send", all_windows, ws_proxy_send, {"id", "message"});
  commands.add("ws_proxy_close", all_windows, ws_proxy_close, {"id"});
  commands.add("keychain_has_token", all_windows, keychain_has_token, {"userId"});
  commands.add("keychain_delete_token", bridge::main_window, keychain_delete_token, {"userId"});

  commands.add_error_log(Log{"vostel_lib::keychain::unified"}, "[Keychain] {command}: {error}",
                         {"keychain_has_token", "keychain_delete_token"});
}

}  // namespace vostel::account
