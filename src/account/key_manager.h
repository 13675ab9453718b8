#pragma once

#include <functional>

#include "account/one_use.h"
#include "crypto/account_keys.h"
#include "crypto/hash.h"
#include "rt/mutex.h"

/// The keys of the account that is signed in, and what pages may do with them.
namespace vostel::account {

/// The signed-in account with what opens its vault.
struct Session {
  std::string user_id;
  crypto::Key32 data_key;
  int32_t dek_version;                            ///< of the data key
  std::optional<crypto::SealedText> signing_key;  ///< under the data key; new accounts have none yet
};

/// A first set-up that waits for the sign-in that completes it.
struct PendingSetup {
  std::string flow_id, user_id;
  crypto::Digest data_key_hash;
};

/// Lets somebody who has just chosen a password make a recovery key without typing it again.
struct SetupGrant {
  std::string flow_id, user_id;
  SecureString export_key;
  uint64_t epoch;
};

/// The user confirmed the password of a local vault that is to move to a server.
struct UpgradeAuthorization {
  std::string flow_id;
  crypto::Digest export_key_hash;
};

/// Who is signed in. Every command that acts for an account asks a guard here first:
///
///     auto lock = co_await state.lock();
///     auto* session = CO_TRY(state.require_user(userId));
///
/// Whoever holds the lock knows that the account stays. Work that takes long lets go of it, and drops its
/// result when the account has changed meanwhile:
///
///     uint64_t epoch = state.epoch();
///     ...
///     CO_TRY(state.require_epoch(epoch));
///
/// Used on the back end's thread.
class KeyManagerState {
 public:
  explicit KeyManagerState(const rt::Executor& back_end) : mutex_(back_end) {}

  Task<rt::Mutex::Lock> lock() { return mutex_.lock(); }

  /// What must go when another account, or none, takes the signed-in one's place: called with the new epoch
  /// and the sign-in flow whose export key is to stay. It runs to its end before the next account is there,
  /// and must not ask for the lock.
  using AccountSwitch = std::function<Task<>(uint64_t epoch, std::optional<std::string> keep_flow)>;
  void on_account_switch(AccountSwitch run) { account_switch_ = std::move(run); }

  /// Null when nobody is signed in. Pointers to the session are good as long as the lock is held.
  const Session* session() const { return session_ ? &*session_ : nullptr; }

  /// For work that takes no account as its argument. Waits for the lock.
  Task<Result<std::string>> signed_in_user_id();

  /// The guards. Each fails with a sentence that names both accounts.
  Result<const Session*> require_user(std::string_view user_id) const;
  Result<void> require_user_or_signed_out(std::string_view user_id) const;

  /// Grows with every change of account.
  uint64_t epoch() const { return epoch_; }
  Result<void> require_epoch(uint64_t when_begun) const;

  // Everything below needs the lock.

  /// Signs an account in. The same account again gets the new keys and keeps its epoch.
  Task<> begin_session(Session session);
  /// Signs out; nobody being signed in is fine. `keep_flow` is a sign-in under way for the next account.
  Task<> end_session(std::optional<std::string> keep_flow = std::nullopt);

  /// The account's own signing key, after the guard.
  Result<crypto::SigningKey> load_signing_key(std::string_view user_id) const;
  /// Keeps a signing key for the session if it opens with its data key and, when `published` isn't empty, is
  /// the one that the account has published.
  Result<void> set_signing_key(crypto::SealedText key, std::string_view published = {});

  void set_pending_setup(PendingSetup setup);
  /// Takes the set-up that this flow began, if there is one.
  OneUse<PendingSetup> take_pending_setup(std::string_view flow_id);
  /// After the sign-in that completes a set-up: grants only when that loaded the key that the set-up made.
  void grant_setup(OneUse<PendingSetup> setup, SecureString export_key);
  /// The export key of the grant. Every attempt uses the grant up.
  std::optional<SecureString> take_setup_grant(std::string_view flow_id, std::string_view user_id);

  void record_upgrade_authorization(std::string flow_id, std::string_view export_key);
  /// Whether this flow with this export key was authorized. Every attempt uses the authorization up.
  bool take_upgrade_authorization(std::string_view flow_id, std::string_view export_key);

  /// Forget what is bound to one flow, and to all flows but one.
  void drop_grants_of(const std::string& flow_id);
  void drop_grants_except(const std::optional<std::string>& flow_id);

 private:
  void clear();
  Task<> switch_account(std::optional<std::string> keep_flow);
  template <class Condition>
  void drop_grants_if(Condition flow_matches);

  rt::Mutex mutex_;
  std::optional<Session> session_;
  uint64_t epoch_ = 0;
  OneUse<PendingSetup> pending_setup_;
  OneUse<SetupGrant> setup_grant_;
  OneUse<UpgradeAuthorization> upgrade_authorization_;
  AccountSwitch account_switch_;
};

}  // namespace vostel::account
