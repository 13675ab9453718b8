#include "account/key_manager.h"
#include "account/server/account_server.h"
#include "account/server/command_groups.h"
#include "account/server_address.h"
#include "base/encoding.h"
#include "base/log.h"
#include "rt/file_threads.h"
#include "rt/race.h"
#include "wire/web/https_client.h"

namespace vostel::account {

/// The server's last response, whatever its status.
struct AttestationAnswer {
  unsigned status;
  json::value body;
};
BOOST_DESCRIBE_STRUCT(AttestationAnswer, (), (status, body))

struct DeviceChallenge {
  std::string challenge;
};
BOOST_DESCRIBE_STRUCT(DeviceChallenge, (), (challenge))

struct DeviceProof {
  std::string publicKey, signature, challenge, platform, name;
};
BOOST_DESCRIBE_STRUCT(DeviceProof, (), (publicKey, signature, challenge, platform, name))

namespace {

constexpr std::chrono::seconds whole_limit{10};
constexpr size_t largest_answer = 1 << 20;

wire::web::HttpRequest post(std::string url, const SecureString& token) {
  return {.method = wire::web::http::verb::post,
          .url = std::move(url),
          .headers = {{"Authorization", fmt::format("Bearer {}", token.view())}},
          .largest_answer = largest_answer};
}

Task<Result<AttestationAnswer>> attest(KeyManagerState& state, cache::Cache& cache, Keychain& keychain,
                                       wire::web::HttpsClient& https, const Service& service,
                                       std::string server, std::string user_id) {
  {
    auto lock = co_await state.lock();
    if (!state.session()) co_return fail("No account is signed in");
    if (state.session()->user_id != user_id) co_return fail("Another account is signed in");
  }
  server.resize(server.find_last_not_of('/') + 1);
  auto origin = CO_TRY(origin_of(server));
  if (!co_await is_server_of_account(cache, keychain, service, user_id, origin))
    co_return fail("Not a server of the signed-in account");
  auto token = co_await rt::run_abandonable(
      [&keychain, user_id, origin] { return read_session_token(keychain, user_id, origin); });
  if (!token) co_return fail("No session on this server");

  auto asked = co_await https.send(post(server + "/api/devices/challenge", *token));
  if (!asked) co_return fail("Request failed: " + asked.error().text);
  if (asked->status / 100 != 2) co_return AttestationAnswer{asked->status, nullptr};
  auto answer = record::parse(as_text(asked->body));
  auto challenge = answer ? record::from_json<DeviceChallenge>(*answer) : std::unexpected(answer.error());
  if (!challenge) co_return fail("Not a device challenge: " + challenge.error().text);

  auto seed = CO_TRY(co_await rt::run_abandonable([&keychain] { return keychain.load_device_seed(); }));
  if (!seed) co_return fail("This device has no seed");
  auto proof = CO_TRY(crypto::attest_device(*seed, origin, user_id, challenge->challenge));
  auto request = post(server + "/api/devices/attest", *token);
  request.headers.emplace_back("Content-Type", "application/json");
  request.body =
      to_bytes(record::to_text(DeviceProof{to_base64(proof.public_key), to_base64(proof.signature),
                                           std::move(challenge->challenge), "Linux", "vostel on Linux"}));
  auto attested = co_await https.send(std::move(request));
  if (!attested) co_return fail("Request failed: " + attested.error().text);
  co_return AttestationAnswer{attested->status, record::parse(as_text(attested->body)).value_or(nullptr)};
}

/// Proves this device to a server of the signed-in account.
Task<Result<AttestationAnswer>> device_attest(KeyManagerState& state, cache::Cache& cache, Keychain& keychain,
                                              wire::web::HttpsClient& https, Service& service,
                                              std::string server, std::string expectedUserId) {
  auto answer = co_await rt::within(whole_limit, attest(state, cache, keychain, https, service,
                                                        std::move(server), std::move(expectedUserId)));
  if (!answer) co_return fail("The server did not answer in time");
  co_return std::move(*answer);
}

}  // namespace

void add_attestation_commands(bridge::Commands& commands) {
  commands.add("device_attest", bridge::main_window, device_attest, {"server", "expectedUserId"});

  commands.add_log(
      Log{"vostel_lib::crypto::key_manager"},
      {{"device_attest", bridge::LogLine::fails, Log::Level::error, "[KeyManager] device_attest: {error}"}});
}

}  // namespace vostel::account
