/*
 * Drives the commands through which pages make HTTP requests and use WebSockets, and checks what
 * reaches the test server, the page and the keychain. The base fixture wires up by hand what the
 * commands share: a keychain over an in-memory store, a cache, settings, and a key manager whose
 * scopes hold the session and socket objects. A derived fixture starts a server and must pass its
 * address and certificate on before the first command runs. Requests come back to the tests
 * through fixture fields, and events through a queue that fills only while the context runs.
 */
#include <gmock/gmock.h>

#include <semaphore>

#include "account/device_keys.h"
#include "account/key_manager.h"
#include "account/proxies/commands.h"
#include "account/proxies/web_sockets.h"
#include "account/store/keychain.h"
#include "account/store/registry.h"
#include "base/encoding.h"
#include "base/random.h"
#include "settings/commands.h"
#include "support/command_test.h"
#include "support/must.h"
#include "support/temp_folder.h"
#include "support/web_server.h"
#include "support/web_socket_server.h"

namespace vostel::account {
namespace {

using namespace std::chrono_literals;
using test::must;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

constexpr std::string_view account_changed =
    "The signed-in account changed while this operation was running; its result was discarded";

class Proxies : public test::CommandTest {
 protected:
  Proxies() {
    // The callback dereferences `https`, which is empty until `belong_to` has run, so no scope may
    // be made before that.
    keys.make_states_with([this](Scope& scope) {
      auto& sessions = scope.make<ServerSessions>(
          scope, ServerSessions::States{cache, keychain, settings::Settings(files.settings()), service});
      // The limits are small so that a test can exceed them: two unread messages of 600 characters
      // are more than 1000, and a page is given up after 300 ms.
      scope.make<WebSockets>(scope, events, sessions, *https, WebSockets::Limits{1000, 300ms});
    });
    auto share = [&](auto&... each) { (commands.share(each), ...); };
    share(service, keychain, files);
    // Passing a function instead of a scope lets the scope be looked up when it is needed, after
    // sign-ins too.
    commands.share_current([this] { return keys.scope(); });
    add_proxy_commands(commands);
  }

  /// Sets the service of this build.
  void belong_to(std::string_view url, const std::string& certificate) {
    service.origin = must(origin_of(url));
    // What is shared is the client inside the optional, which the fixture owns. A second call
    // would destroy the client that was shared first.
    commands.share(https.emplace(wire::web::HttpsOptions{.trusted_certificate = certificate}));
  }

  void sign_in(std::string user_id) {
    // The lambda object lives until `run` returns, so the coroutine may use its captures
    // throughout. The session begins under the key manager's lock.
    run([&]() -> Task<bool> {
      auto lock = co_await keys.lock();
      keys.begin_session({std::move(user_id), crypto::Key32::random(), 1, {}});
      co_return true;
    }());
  }

  /// Begins a call as a page does; `wait` returns its response.
  using Pending = std::shared_ptr<std::optional<bridge::Answer>>;
  Pending begin(std::string name, json::object arguments) {
    auto pending = std::make_shared<std::optional<bridge::Answer>>();
    // The coroutine outlives this statement and with it the lambda object, so everything is passed
    // as parameters, which are kept in the coroutine's frame, and nothing is captured. "main" is
    // the window that later events are addressed to.
    rt::spawn(context.get_executor(), [](auto& commands, auto pending, auto name, auto arguments) -> Task<> {
      *pending = co_await commands.call({"main"}, std::move(name), std::move(arguments));
    }(commands, pending, std::move(name), std::move(arguments)));
    return pending;
  }
  // Runs handlers one by one until the coroutine has stored its answer; it doesn't return if the
  // call never ends.
  bridge::Answer wait(const Pending& pending) {
    while (!*pending) context.run_one();
    return **pending;
  }

  // Reads the vault afresh and returns a reference into `kept`, which is valid only until the next
  // call. A user without an entry at the current origin gets an empty vault, so callers can test
  // its fields without a null check.
  const UserVault& secrets_of(const std::string& user_id) {
    static const UserVault none;
    kept = must(keychain.read_unified_vault());
    auto* user = lookup_account_entry(*kept, user_id, {AccountSlotOwner::Kind::Server, *service.origin});
    return user ? *user : none;
  }
  std::string token_of(const std::string& user_id) {
    auto& token = secrets_of(user_id).token;
    return token ? std::string(token->view()) : "none";
  }
  // Stores under the current `service.origin`, so that must be set first; missing entries are
  // created on the way.
  void keep_token(const std::string& user_id, std::string token) {
    must(keychain.change([&](UnifiedVault& vault) -> Result<void> {
      vault.servers[*service.origin][user_id].token = SecureString(std::move(token));
      return {};
    }));
  }

  // The order matters: each member refers to ones above it, and destruction runs backwards, so
  // `keys` goes before the events, client, cache and keychain that its states use.
  test::TempFolder folder;
  platform::MemorySecretStore secrets;
  Keychain keychain{secrets, "vault"};
  std::shared_ptr<const UnifiedVault> kept;
  CachedDeviceKeys device_keys{keychain, folder.path()};
  cache::Cache cache{folder.path(), device_of(device_keys, keychain)};
  settings::StoreFiles files{folder.path()};
  // An event that stays in this queue counts as not yet read by the page, which is how a test
  // plays a slow page.
  std::deque<bridge::Event> sent;
  bridge::Events events{[this](bridge::Event event) { sent.push_back(std::move(event)); }};
  Service service;
  std::optional<wire::web::HttpsClient> https;
  KeyManagerState keys{context.get_executor()};
};

class Fetches : public Proxies {
 protected:
  Fetches() { belong_to(server.url(), server.certificate()); }

  /// Fetches with or without a user id, and returns the authorization that the server received.
  std::string fetch(json::value user_id = nullptr, json::object more = {}) {
    // The URL and the user id replace what the caller gave, but `emplace` adds POST only if there
    // is no method yet.
    more["url"] = server.url() + "/x";
    more["userId"] = std::move(user_id);
    more.emplace("method", "POST");
    last = call("cloud_fetch", more);
    return std::string(request["Authorization"]);
  }

  test::WebServer::Request request;
  test::WebServer::Answer next;
  // With `slow` set, the handler reports a request through `asked` and then blocks on
  // `may_answer`, so a test can act between request and answer.
  std::binary_semaphore asked{0}, may_answer{0};
  bool slow = false;
  // Declared after the fields its handler uses, so they exist before the first request and outlive
  // the server.
  test::WebServer server{[this](auto& received) {
    request = received;
    if (slow) {
      asked.release();
      may_answer.acquire();
    }
    // Taken after the wait, so an answer set meanwhile is used. Each answer serves one request;
    // later ones get the default.
    return std::exchange(next, {});
  }};
  json::value last;
};

TEST_F(Fetches, HideSessionTokensFromPages) {
  // The byte 0xff is not valid UTF-8 and reaches the page as U+FFFD. The length stays that of the
  // server's body: 8 characters and 1 byte make 9.
  next = {201,
          "welcome \xff",
          {},
          {{"Set-Auth-Token", "t1"}, {"Set-Cookie", "c"}, {"Location", "/"}, {"ETag", "e"}}};
  EXPECT_EQ(fetch(nullptr, {{"body", "hello"}}), "");
  EXPECT_EQ(request.body, "hello");
  EXPECT_EQ(last, json::value({{"status", 201},
                               {"headers", {{"content-length", "9"}, {"etag", "e"}}},
                               {"body", "welcome \ufffd"}}));
  EXPECT_EQ(fetch(), "Bearer t1");  // the sign-in continues
  // A token received without a user id is held for the sign-in and not stored. The first request
  // that names u1 claims and stores it, after which requests without an id send none.
  EXPECT_EQ(token_of("u1"), "none");
  EXPECT_EQ(fetch("u1"), "Bearer t1");
  EXPECT_EQ(token_of("u1"), "t1");
  EXPECT_EQ(fetch(), "");

  sign_in("u1");
  next = {200, "", {}, {{"set-auth-token", "t2"}}};
  // The request whose answer brings t2 was itself still sent with t1.
  EXPECT_EQ(fetch("u1"), "Bearer t1");
  EXPECT_EQ(fetch("u1"), "Bearer t2");
  EXPECT_EQ(fetch("u2"), "");

  // The signed-in account must not get the token of another account that is signing in.
  next = {200, "", {}, {{"set-auth-token", "other"}}};
  fetch();
  EXPECT_EQ(fetch("u1"), "Bearer t2");
  EXPECT_EQ(fetch("u2"), "Bearer other");
}

TEST_F(Fetches, StoreTheKeyOfOfflinePermits) {
  auto permit = [](ByteView key) {
    return json::serialize(json::object{{"offlinePermit", {{"signingPublicKey", to_base64(key)}}}});
  };
  auto key = random_bytes(32);
  // An Ed25519 public key has 32 bytes, so this one is too short. The next has the right length
  // but names no account; neither may be stored.
  next.body = permit(random_bytes(31));
  fetch("u1");
  next.body = permit(key);
  fetch();
  EXPECT_FALSE(secrets_of("u1").permit_key);
  next.body = permit(key);
  fetch("u1");
  EXPECT_EQ(secrets_of("u1").permit_key->view(), to_base64(key));
}

TEST_F(Fetches, SendOnlyHeadersThatPagesMaySet) {
  keep_token("u1", "t");
  EXPECT_EQ(
      fetch("u1",
            {{"headers",
              {{"authorization", "mine"}, {"Host", "other"}, {"X-Y", "z"}, {"a b", "c"}, {"d", "e\r\nf: g"}}},
             {"method", "DELETE"}}),
      "Bearer t");
  EXPECT_EQ(request["X-Y"], "z");
  EXPECT_EQ(request.method, "DELETE");
  // The line break in the value of `d` would start another header, `f`. Both are absent, so the
  // whole header is dropped, not just cut off at the break.
  EXPECT_EQ(request.headers.count("f") + request.headers.count("d"), 0u);
  EXPECT_TRUE(request["Host"].starts_with("localhost"));
  EXPECT_EQ(error_of("cloud_fetch", {{"url", server.url()}, {"method", "get it"}}),
            "Invalid method: invalid HTTP method");
}

TEST_F(Fetches, ReachOnlyTheAccountsOwnServer) {
  // Returns the error text, or an empty string if the request was let through.
  auto refusal = [&](std::string command, std::string url, json::value user_id = nullptr) {
    auto fetched = answer(command, {{"url", url}, {"method", "GET"}, {"userId", user_id}});
    return fetched ? "" : fetched.error().text;
  };
  // The host alone doesn't decide: both URLs name localhost, but neither has the origin of the
  // test server.
  for (auto* url : {"https://localhost/x", "http://localhost/x"})
    EXPECT_EQ(refusal("cloud_fetch", url),
              "URL not allowed: cloud requests must target an vostel API host (HTTPS) or localhost");

  service.origin = "https://api.example";
  const std::string foreign = "Not a server of the signed-in account";
  EXPECT_EQ(refusal("selfhosted_fetch", server.url()), foreign);
  // The setting has the path /base, yet a URL outside it is accepted: the origin counts.
  must(run(files.settings().change({{"selfHostedUrl", server.url() + "/base"}})));
  EXPECT_EQ(refusal("selfhosted_fetch", server.url()), "");
  sign_in("u1");
  // Once an account is signed in, its registry entry decides and no longer the setting, so this
  // fails until the entry is written below.
  EXPECT_EQ(refusal("selfhosted_fetch", server.url()), foreign);
  must(run(cache.use([&](cache::Database& db, const crypto::DeviceKeys& keys) {
    return write_account_registry(db, keys,
                                  {.userId = "u1",
                                   .authOrigin = server.url(),
                                   .serverMode = "standalone",
                                   .selfHostedUrl = server.url(),
                                   .profile = AccountProfile{.email = "a@b.c"},
                                   .updatedAt = 1});
  })));
  EXPECT_EQ(refusal("selfhosted_fetch", server.url()), "");
  EXPECT_EQ(refusal("selfhosted_fetch", server.url(), "u2"), foreign);
}

TEST_F(Fetches, FailWhenTheAccountChangesMeanwhile) {
  // The loop below keeps polling the context while it tries the semaphore; blocking on it would
  // stop the request from ever being sent.
  slow = true;
  auto late = begin("cloud_fetch", {{"url", server.url()}, {"method", "GET"}, {"userId", "u1"}});
  while (!asked.try_acquire()) context.poll_one();
  sign_in("u2");
  // Must be set before the release, which is what lets the handler read it.
  next.headers = {{"set-auth-token", "late"}};
  may_answer.release();
  EXPECT_EQ(wait(late).error().text, account_changed);
  EXPECT_EQ(token_of("u1"), "none");
}

TEST_F(Fetches, KeepOtherSecretsWhenTheTokenIsDeleted) {
  keep_token("u1", "t");
  must(keychain.change([&](UnifiedVault& vault) -> Result<void> {
    vault.servers[*service.origin]["u1"].sek = SecureString("sek");
    vault.servers["https://elsewhere.example"]["u2"].token = SecureString("t");
    return {};
  }));
  auto has_token = [&](std::string user_id) {
    return call("keychain_has_token", {{"userId", user_id}}).as_bool();
  };
  EXPECT_TRUE(has_token("u1"));
  EXPECT_FALSE(has_token("u2"));  // at a server that is no longer used
  call("keychain_delete_token", {{"userId", "u1"}});
  // u3 has no entry; deleting a token that isn't there is no error.
  call("keychain_delete_token", {{"userId", "u3"}});
  EXPECT_FALSE(has_token("u1"));
  EXPECT_TRUE(secrets_of("u1").sek);
  secrets.failure = platform::SecretStoreError{platform::SecretStoreError::Kind::unavailable, "locked"};
  EXPECT_EQ(error_of("keychain_delete_token", {{"userId", "u1"}}),
            "Your desktop's keyring is locked, not running or has denied access.");
}

class Sockets : public Proxies {
 protected:
  Sockets() {
    belong_to(server.url(), server.certificate());
    keep_token("u1", "t");
  }

  std::string open(json::object more = {}) {
    more["url"] = server.url();
    more["userId"] = "u1";
    return std::string(call("ws_proxy_open", more).as_string());
  }
  // The server answers "authorization" with the header it received, closes with code 4000 on
  // "bye", and sends other text back.
  void say(const std::string& id, std::string text) {
    call("ws_proxy_send", {{"id", id}, {"message", text}});
  }

  /// Returns the next event: its window, its name and its payload.
  std::string next_event() {
    while (sent.empty()) context.run_one();
    auto event = std::move(sent.front());
    sent.pop_front();
    return *event.window + " " + event.name + " " + std::get<std::string>(event.payload);
  }

  test::WebSocketServer server;
};

TEST_F(Sockets, ExchangeMessagesWithTheirPage) {
  EXPECT_EQ(open({{"id", "mine"}}), "mine");
  EXPECT_EQ(error_of("ws_proxy_open", {{"url", server.url()}, {"id", "mine"}}),
            "A WebSocket with this id already exists.");
  say("mine", "authorization");
  EXPECT_EQ(next_event(), R"(main ws-proxy-message-mine {"message":"Bearer t"})");
  say("mine", "bye");
  EXPECT_EQ(next_event(), R"(main ws-proxy-closed-mine {"code":4000,"reason":"bye"})");
  EXPECT_EQ(error_of("ws_proxy_send", {{"id", "mine"}, {"message", ""}}), "This WebSocket is not open.");
  // Closing a socket that is already closed is not an error.
  call("ws_proxy_close", {{"id", "mine"}});

  auto id = open();
  call("ws_proxy_close", {{"id", id}});
  EXPECT_EQ(next_event(), "main ws-proxy-closed-" + id + R"( {"code":1000,"reason":""})");
  EXPECT_EQ(error_of("ws_proxy_open", {{"url", "wss://localhost/"}}),
            "Not a server of the signed-in account");
}

TEST_F(Sockets, WaitForASlowPageAndCloseWhenItStopsReading) {
  auto id = open();
  std::string text(600, 'x');
  // The first echo leaves 600 characters unread, below the limit of 1000, so a second is
  // delivered. That makes 1200, and delivery pauses.
  for (int message = 0; message < 4; ++message) say(id, text);
  auto hear = [&](size_t events) {
    while (sent.size() < events) context.run_one();
  };
  hear(2);
  // Shorter than the 300 ms after which the socket is closed.
  context.run_for(50ms);
  EXPECT_EQ(sent.size(), 2u);  // the limit of unread messages is exceeded
  // Reading one message brings the unread text back to 600, so the third arrives. Then nothing
  // more is read, and the third event is the close, not the fourth message.
  sent.pop_front();
  hear(2);
  hear(3);
  EXPECT_EQ(std::get<std::string>(sent.back().payload),
            R"({"code":1009,"reason":"The page is not reading messages fast enough."})");
}

TEST_F(Sockets, CloseWithTheirWindowAndTheirAccount) {
  open({{"id", "a"}});
  keys.scope()->get<WebSockets>().window_gone("detached-1");
  say("a", "still there");
  EXPECT_THAT(next_event(), HasSubstr("still there"));
  keys.scope()->get<WebSockets>().window_gone("main");
  EXPECT_EQ(next_event(), R"(main ws-proxy-closed-a {"code":1001,"reason":""})");

  open({{"id", "b"}});
  auto late = begin("ws_proxy_open", {{"url", server.url()}});
  // One step starts the call without finishing it. Nobody is signed in yet, so beginning a session
  // is the change that discards it and closes `b`.
  context.poll_one();
  sign_in("u1");
  EXPECT_EQ(wait(late).error().text, account_changed);
  EXPECT_EQ(next_event(), R"(main ws-proxy-closed-b {"code":1001,"reason":""})");
}

}  // namespace
}  // namespace vostel::account
