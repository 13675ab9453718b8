#include "account/last_account.h"

#include "account/command_groups.h"
#include "account/held_database.h"
#include "account/store/device_state.h"
#include "account/store/restore.h"
#include "base/log.h"
#include "rt/file_threads.h"

namespace vostel::account {

/// What the pages know before an account is signed in.
struct LocalStartupState {
  record::Nullable<std::string> activeUserId;
  bool tampered;
  std::vector<LocalAccountSummary> localAccounts;
};
BOOST_DESCRIBE_STRUCT(LocalStartupState, (), (activeUserId, tampered, localAccounts))

namespace {

constexpr Log log{"vostel_lib::cache::secure_state"}, sek_log{"vostel_lib::crypto::sek_manager"};

Task<Result<LocalStartupState>> cache_get_local_startup_state(cache::Cache& cache, Keychain& keychain) {
  log.debug("[SecureState] cache_get_local_startup_state called");
  return cache.use([&keychain](cache::Database& db,
                               const crypto::DeviceKeys& keys) -> cache::CacheResult<LocalStartupState> {
    auto state = TRY(load_device_state(db, keys, keychain));
    return LocalStartupState{record::Nullable(std::move(state.activeUserId)), state.tampered,
                             TRY(load_local_accounts(db, keys))};
  });
}

Task<Result<record::Nullable<std::string>>> cache_get_active_user_id(cache::Cache& cache,
                                                                     Keychain& keychain) {
  co_return CO_TRY(co_await cache_get_local_startup_state(cache, keychain)).activeUserId;
}

Task<Result<void>> write_active_user(KeyManagerState& state, cache::Cache& cache, Keychain& keychain,
                                     std::optional<std::string> user_id) {
  auto revision = CO_TRY(co_await cache.use(
      [&keychain, user_id = std::move(user_id)](cache::Database& db, const crypto::DeviceKeys& keys) {
        return write_device_state(db, keys, keychain, user_id);
      }));
  // Not awaited, and abandoned at the end of the program: the credential store may not respond.
  static const rt::Executor in_turn = rt::asio::make_strand(rt::blocking_pool());
  auto raise = [](Keychain& keychain, int64_t revision) -> Task<> {
    raise_revision_floor(keychain, revision);
    co_return;
  };
  rt::Abandonable raising(state.scope()->back_end());
  auto work = raising.track(raise(keychain, revision));
  raising.abandon();
  state.scope()->spawn(rt::on(in_turn, std::move(work)));
  co_return Result<void>();
}

Task<Result<void>> cache_set_active_user_pending(KeyManagerState& state, cache::Cache& cache,
                                                 Keychain& keychain, std::string userId) {
  auto held = CO_TRY(co_await state.lock(cache));
  std::optional<std::string> unlocked;
  if (state.session()) unlocked = state.session()->user_id;
  bool known = CO_TRY(co_await held.use([userId](cache::Database& db, const crypto::DeviceKeys& keys) {
    return account_known_on_device(db, keys, userId);
  }));
  CO_TRY(check_unlocked_account(userId, unlocked, known));
  co_return co_await write_active_user(state, cache, keychain, std::move(userId));
}

Task<Result<void>> cache_set_active_user_verified(KeyManagerState& state, cache::Cache& cache,
                                                  Keychain& keychain, std::string userId) {
  auto held = CO_TRY(co_await state.lock(cache));
  auto* session = state.session();
  if (!session || session->user_id != userId) {
    log.warn("[SecureState] Active pointer update REJECTED: km_user={} != requested_user={}",
             session ? session->user_id : "<none>", userId);
    co_return fail("Active pointer update rejected due to user mismatch");
  }
  co_return co_await write_active_user(state, cache, keychain, std::move(userId));
}

Task<Result<void>> cache_clear_active_user(KeyManagerState& state, cache::Cache& cache, Keychain& keychain) {
  return write_active_user(state, cache, keychain, std::nullopt);
}

}  // namespace

Task<Result<bool>> sign_in_restored(KeyManagerState& state, cache::Cache& cache, Keychain& keychain,
                                    Session session, const SignInWish& wish) {
  auto held = CO_TRY(co_await state.lock(cache));
  auto* open = state.session();
  if (!open) CO_TRY(state.require_wanted(wish));
  auto begun = wish.scope.lock();
  if (open && open->user_id != session.user_id && !(begun && begun->is_open())) co_return false;
  bool known = CO_TRY(
      co_await held.use([user_id = session.user_id](cache::Database& db, const crypto::DeviceKeys& keys) {
        return account_known_on_device(db, keys, user_id);
      }));
  if (!known) co_return fail("Unknown account");  // it was removed meanwhile
  // Only the next start needs this. A full disk must not keep users out of their vaults.
  if (auto noted = co_await write_active_user(state, cache, keychain, session.user_id); !noted)
    log.error("[SecureState] The active account was not recorded: {}", noted.error().detail);
  sek_log.info("[SEK Manager] sek_load_session: Auto-login successful for user: {}", session.user_id);
  state.begin_session(std::move(session));
  co_return true;
}

void add_active_account_commands(bridge::Commands& commands) {
  commands.add("cache_get_local_startup_state", bridge::all_windows, cache_get_local_startup_state);
  commands.add("cache_get_active_user_id", bridge::all_windows, cache_get_active_user_id);
  commands.add("cache_set_active_user_pending", bridge::main_window, cache_set_active_user_pending,
               {"userId"});
  commands.add("cache_set_active_user_verified", bridge::main_window, cache_set_active_user_verified,
               {"userId"});
  commands.add("cache_clear_active_user", bridge::main_window, cache_clear_active_user);

  using enum bridge::LogLine::When;
  using enum Log::Level;
  for (auto command : {"cache_set_active_user_pending", "cache_set_active_user_verified"})
    commands.add_log(log, {{command, begins, info, "[SecureState] {command} called for user_id={userId}"}});
  commands.add_log(
      log, {{"cache_clear_active_user", begins, info, "[SecureState] cache_clear_active_user called"}});
  commands.add_error_log(
      log, "[SecureState] {command}: {error}",
      {"cache_get_local_startup_state", "cache_get_active_user_id", "cache_set_active_user_pending",
       "cache_set_active_user_verified", "cache_clear_active_user"});
}

}  // namespace vostel::account
