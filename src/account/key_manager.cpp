/*
 * Holds the signed-in account's session, its scope and the short-lived grants that link the steps
 * of a set-up or an upgrade. Signing in and out go through begin_session and end_session, which
 * use switch_account when the account changes and clear() when just the keys and grants must go. A
 * replaced scope is closed at once but may live on while its tasks hold it; end() waits for that.
 * Grants are bound to a flow, expire, and are moved out when used.
 */
#include "account/key_manager.h"

#include "account/held_database.h"
#include "base/encoding.h"
#include "base/log.h"

namespace vostel::account {
namespace {

constexpr Log log{"vostel_lib::crypto::key_manager"}, scope_log{"vostel_lib::account_scope"};

// Used twice: the pending set-up and the grant that follows it each get their own ten minutes.
constexpr std::chrono::minutes setup_time{10};
constexpr std::chrono::minutes upgrade_time{30};

std::unexpected<Error> refuse_user(std::string_view guard, std::string_view expected,
                                   const Session* signed_in) {
  log.warn("[KeyManager] {}: refusing request for user {} (signed in: {})", guard, expected,
           signed_in ? signed_in->user_id : "none");
  return fail(fmt::format(
      "Account mismatch: the request is for user {} but {}", expected,
      signed_in ? fmt::format("user {} is signed in", signed_in->user_id) : "no account is signed in"));
}

}  // namespace

Task<Result<HeldDatabase>> KeyManagerState::lock(cache::Cache& cache) {
  CO_TRY(co_await cache.require_available());
  co_return HeldDatabase(Held(co_await lock(), *this), cache);
}

Task<Result<std::string>> KeyManagerState::signed_in_user_id() {
  auto lock = co_await mutex_.lock();
  if (!session_) co_return fail("Not logged in");
  // Returns a copy, because the lock ends with this function and the session may change
  // afterwards.
  co_return session_->user_id;
}

Result<const Session*> KeyManagerState::require_user(std::string_view user_id) const {
  if (!session_ || session_->user_id != user_id) return refuse_user("require_user", user_id, session());
  return session();
}

Result<void> KeyManagerState::require_user_or_signed_out(std::string_view user_id) const {
  if (session_ && session_->user_id != user_id)
    return refuse_user("require_user_or_signed_out", user_id, session());
  return {};
}

// Leaves the scope, the pending export keys and the count of sign-outs alone; switch_account deals
// with the first two.
void KeyManagerState::clear() {
  session_.reset();
  pending_setup_ = {};
  setup_grant_ = {};
  upgrade_authorization_ = {};
}

const std::shared_ptr<Scope>& KeyManagerState::scope() {
  if (!scope_) {
    // `scope_` is set before the states are made, so a state that calls scope() meanwhile gets
    // this one instead of starting another.
    scope_ = std::make_shared<Scope>(back_end_, *this, scope_ended_);
    if (make_states_) make_states_(*scope_);
  }
  return scope_;
}

// A wish made at 2 sign-outs fails once the count is 3. Opening another account doesn't raise the
// count, so it doesn't fail here.
Result<void> KeyManagerState::require_wanted(const SignInWish& wish) const {
  if (wish.sign_outs == sign_outs_) return {};
  return fail("You signed out while this account was being opened");
}

void KeyManagerState::switch_account(std::optional<std::string> keep_flow) {
  scope_log.info("[AccountScope] Signed-in account changed (epoch {}): wiping account-scoped state",
                 ++epoch_);
  clear();
  pending_export_keys_.clear_all_except(keep_flow);
  // Taken out before it is closed, so whatever asks for the scope during close() gets a new one,
  // not the closing one.
  auto former = std::exchange(scope_, nullptr);
  if (!former) return;
  // Forgets scopes that have ended, or the list would grow with each change of account. The
  // pointers are weak, so the list itself keeps no scope alive.
  std::erase_if(former_scopes_, [](auto& scope) { return scope.expired(); });
  former_scopes_.push_back(former);
  former->close();
}

Task<> KeyManagerState::end() {
  switch_account(std::nullopt);
  co_await former_scopes_ended();
}

Task<> KeyManagerState::former_scopes_ended() {
  // The signal may come from one scope while others still run, so all are checked again after each
  // wait.
  auto runs = [](auto& scope) { return !scope.expired(); };
  while (std::ranges::any_of(former_scopes_, runs)) co_await scope_ended_->wait();
}

// For the same user the scope and pending export keys survive. For another user, or after a time
// without one, both are replaced or wiped.
void KeyManagerState::begin_session(Session session) {
  if (session_ && session_->user_id == session.user_id)
    clear();
  else
    switch_account(std::nullopt);
  // Must come last, since both branches reset the session.
  session_ = std::move(session);
}

void KeyManagerState::end_session(std::optional<std::string> keep_flow) {
  // Counted even when nobody is signed in, so that signing out also cancels an account that is
  // still being opened.
  ++sign_outs_;
  if (session_)
    switch_account(std::move(keep_flow));
  else
    clear();
}

Result<crypto::SigningKey> KeyManagerState::load_signing_key(std::string_view user_id) const {
  auto* session = TRY(require_user(user_id));
  if (!session->signing_key) return fail("Signing key not loaded. User may not have a signing key yet.");
  // The session keeps the signing key sealed; it is opened anew for each call.
  auto key = crypto::open_signing_key(*session->signing_key, session->data_key);
  if (!key) {
    log.warn("[KeyManager] signing key does not open with this vault's key - refusing");
    return std::unexpected(Error(key.error()));
  }
  return std::move(*key);
}

Result<void> KeyManagerState::set_signing_key(crypto::SealedText stored, std::string_view published) {
  if (!session_) return fail("Not logged in");
  // All checks come before the assignment, so a refused key leaves the former one in place.
  auto key = crypto::open_signing_key(stored, session_->data_key);
  if (!key) {
    log.warn("[KeyManager] signing key does not open with this vault's key - refusing");
    return fail("Signing key does not belong to this vault", key.error().description());
  }
  if (!published.empty() && published != to_base64(key->public_key())) {
    log.warn("[KeyManager] signing key is not the account's published key - refusing");
    return fail("Signing key does not match the account's public key");
  }
  session_->signing_key = std::move(stored);
  return {};
}

void KeyManagerState::set_pending_setup(PendingSetup setup) {
  pending_setup_ = {std::move(setup), setup_time};
}

OneUse<PendingSetup> KeyManagerState::take_pending_setup(std::string_view flow_id) {
  // Looks before taking, so a request from another flow doesn't use up the set-up. The caller gets
  // it still wrapped, and grant_setup unwraps it.
  auto* setup = pending_setup_.look();
  if (!setup || setup->flow_id != flow_id) return {};
  return std::exchange(pending_setup_, {});
}

void KeyManagerState::grant_setup(OneUse<PendingSetup> pending, SecureString export_key) {
  auto setup = pending.take();
  // Refuses if the set-up is gone, nobody or another user is signed in, or the session's data key
  // has a different hash. The set-up is used up in each case.
  if (!setup || !session_ || session_->user_id != setup->user_id ||
      crypto::sha256(session_->data_key) != setup->data_key_hash) {
    log.warn("[KeyManager] grant_setup: the login did not load the DEK its setup made");
    return;
  }
  setup_grant_ = {{std::move(setup->flow_id), std::move(setup->user_id), std::move(export_key)}, setup_time};
}

std::optional<SecureString> KeyManagerState::take_setup_grant(std::string_view flow_id,
                                                              std::string_view user_id) {
  auto grant = setup_grant_.take();
  if (!grant || grant->flow_id != flow_id || grant->user_id != user_id || !session_ ||
      session_->user_id != user_id)
    return std::nullopt;
  return std::move(grant->export_key);
}

void KeyManagerState::record_upgrade_authorization(std::string flow_id, std::string_view export_key) {
  // Keeps a hash of the export key, which is enough to compare it later.
  upgrade_authorization_ = {{std::move(flow_id), crypto::sha256(as_bytes(export_key))}, upgrade_time};
}

bool KeyManagerState::take_upgrade_authorization(std::string_view flow_id, std::string_view export_key) {
  auto authorization = upgrade_authorization_.take();
  return authorization && authorization->flow_id == flow_id &&
         authorization->export_key_hash == crypto::sha256(as_bytes(export_key));
}

template <class Condition>
void KeyManagerState::drop_grants_if(Condition flow_matches) {
  auto drop = [&](auto& grant) {
    // look() leaves the grant in place, so one whose flow doesn't match stays usable.
    if (auto* held = grant.look(); held && flow_matches(held->flow_id)) grant = {};
  };
  drop(pending_setup_);
  drop(setup_grant_);
  drop(upgrade_authorization_);
}

void KeyManagerState::drop_grants_of(const std::string& flow_id) {
  drop_grants_if([&](auto& flow) { return flow == flow_id; });
}

void KeyManagerState::drop_grants_except(const std::optional<std::string>& flow_id) {
  // Without a flow to keep, the comparison with the empty optional is true for any flow, so all
  // grants go.
  drop_grants_if([&](auto& flow) { return flow != flow_id; });
}

}  // namespace vostel::account
