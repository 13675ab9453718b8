#include "account/command_groups.h"
#include "account/key_manager.h"
#include "base/log.h"

/// Who is signed in, and signing out.
namespace vostel::account {
namespace {

constexpr Log log{"vostel_lib::crypto::key_manager"};

Task<Result<std::string>> km_get_user_id(KeyManagerState& state) { return state.signed_in_user_id(); }

Task<Result<int32_t>> km_get_dek_version(KeyManagerState& state) {
  auto lock = co_await state.lock();
  if (auto* session = state.session()) co_return session->dek_version;
  co_return fail("Not logged in");
}

Task<bool> km_is_logged_in(KeyManagerState& state) {
  auto lock = co_await state.lock();
  co_return state.session() != nullptr;
}

Task<> km_logout(KeyManagerState& state, std::optional<std::string> keepExportKeyFlowId) {
  auto lock = co_await state.lock();
  auto* session = state.session();
  auto who = session ? fmt::format(" (user: {})", session->user_id) : "";
  state.end_session(std::move(keepExportKeyFlowId));
  log.info("[KeyManager] km_logout: User logged out{}, DEK zeroized", who);
}

}  // namespace

void add_signed_in_commands(bridge::Commands& commands) {
  commands.add("km_get_user_id", bridge::all_windows, km_get_user_id);
  commands.add("km_get_dek_version", bridge::all_windows, km_get_dek_version);
  commands.add("km_is_logged_in", bridge::all_windows, km_is_logged_in);
  commands.add("km_logout", bridge::main_window, km_logout, {"keepExportKeyFlowId"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  commands.add_log(log, {{"km_get_user_id", succeeds, debug, "[KeyManager] km_get_user_id: {result}"},
                         {"km_get_user_id", fails, warn, "[KeyManager] km_get_user_id: {error}"},
                         {"km_get_dek_version", succeeds, debug, "[KeyManager] km_get_dek_version: {result}"},
                         {"km_get_dek_version", fails, warn, "[KeyManager] km_get_dek_version: {error}"},
                         {"km_is_logged_in", succeeds, debug, "[KeyManager] km_is_logged_in: {result}"},
                         {"km_logout", begins, info, "[KeyManager] km_logout: Starting logout"}});
}

}  // namespace vostel::account
