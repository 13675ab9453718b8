#pragma once

#include <functional>

#include "account/one_use.h"
#include "account/pending_export_keys.h"
#include "account/scope.h"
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
};

/// The user confirmed the password of a local vault that is to move to a server.
struct UpgradeAuthorization {
  std::string flow_id;
  crypto::Digest export_key_hash;
};

/// The wish to sign in, made before the long work on it. Who signs out later wins.
struct SignInWish {
  std::weak_ptr<const Scope> scope;  ///< in which it was made
  uint64_t sign_outs;                ///< until then
};

/// Who is signed in. Every command that acts for an account asks a guard here first:
///
///     auto lock = co_await state.lock();
///     auto* session = CO_TRY(state.require_user(userId));
///
/// Whoever holds the lock knows that the account stays. What goes with the account lives in its Scope.
///
/// Used on the back end's thread.
class KeyManagerState {
 public:
  explicit KeyManagerState(const rt::Executor& back_end)
      : back_end_(back_end), mutex_(back_end), scope_ended_(std::make_shared<rt::Signal>(back_end)) {}

  /// For commands that don't use the database.
  Task<rt::Mutex::Lock> lock() { return mutex_.lock(); }
  /// For those that do: opens it before it waits for the lock.
  Task<Result<HeldDatabase>> lock(cache::Cache& cache);

  /// Says which states go with an account; `make` is called for each one anew.
  void make_states_with(std::function<void(Scope&)> make) { make_states_ = std::move(make); }
  /// What goes with the account that is signed in now, or with nobody. It changes at once with the account.
  const std::shared_ptr<Scope>& scope();
  SignInWish wish_to_sign_in() { return {scope(), sign_outs_}; }
  /// Fails, with a sentence for the user, when somebody has signed out since.
  Result<void> require_wanted(const SignInWish& wish) const;

  /// For the end of the program: closes the scope, and waits until nothing runs in it any more, nor in those
  /// of former accounts.
  Task<> end();

  /// Null when nobody is signed in. Pointers to the session are good as long as the lock is held.
  const Session* session() const { return session_ ? &*session_ : nullptr; }

  /// For work that takes no account as its argument. Waits for the lock.
  Task<Result<std::string>> signed_in_user_id();

  /// The guards. Each fails with a sentence that names both accounts.
  Result<const Session*> require_user(std::string_view user_id) const;
  Result<void> require_user_or_signed_out(std::string_view user_id) const;

  /// The export keys of sign-ins under way. A change of account wipes all but that of the flow which makes
  /// it.
  PendingExportKeyStore& pending_export_keys() { return pending_export_keys_; }

  // Everything below needs the lock.

  /// Signs an account in. The same account again gets the new keys and keeps its scope.
  void begin_session(Session session);
  /// Signs out; nobody being signed in is fine. `keep_flow` is a sign-in under way for the next account.
  void end_session(std::optional<std::string> keep_flow = std::nullopt);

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
  void switch_account(std::optional<std::string> keep_flow);
  template <class Condition>
  void drop_grants_if(Condition flow_matches);

  rt::Executor back_end_;
  rt::Mutex mutex_;
  std::optional<Session> session_;
  PendingExportKeyStore pending_export_keys_;
  std::function<void(Scope&)> make_states_;
  std::shared_ptr<Scope> scope_;  ///< null until somebody needs it
  std::vector<std::weak_ptr<Scope>> former_scopes_;
  uint64_t sign_outs_ = 0;
  std::shared_ptr<rt::Signal> scope_ended_;
  OneUse<PendingSetup> pending_setup_;
  OneUse<SetupGrant> setup_grant_;
  OneUse<UpgradeAuthorization> upgrade_authorization_;
};

}  // namespace vostel::account
