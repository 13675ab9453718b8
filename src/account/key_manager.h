#pragma once

#include <functional>

#include "account/one_use.h"
#include "account/pending_export_keys.h"
#include "account/scope.h"
#include "crypto/account_keys.h"
#include "crypto/hash.h"
#include "rt/mutex.h"

/// The keys of the signed-in account, and the guards that decide what pages may do with them.
namespace vostel::account {

/// The signed-in account, with the keys that open its vault.
struct Session {
  std::string user_id;
  crypto::Key32 data_key;
  int32_t dek_version;                            ///< of the data key
  std::optional<crypto::SealedText> signing_key;  ///< under the data key; new accounts have none yet
  /// A vault's new recovery key while the user is asked to save it. A reloaded page shows it again.
  std::optional<SecureString> unsaved_recovery_key = {};
};

/// A first set-up, until the sign-in that completes it.
struct PendingSetup {
  std::string flow_id, user_id;
  crypto::Digest data_key_hash;
};

/// Allows a user who has just chosen a password to create a recovery key without typing it again.
struct SetupGrant {
  std::string flow_id, user_id;
  SecureString export_key;
};

/// The user has confirmed the password of a local vault that is to move to a server.
struct UpgradeAuthorization {
  std::string flow_id;
  crypto::Digest export_key_hash;
};

/// A request to sign in, created before the long work for it. A later sign-out cancels it.
struct SignInWish {
  std::weak_ptr<const Scope> scope;  ///< in which it was created
  uint64_t sign_outs;                ///< the number of sign-outs up to then
};

/// The signed-in account. Every command that acts for an account calls a guard here first:
///
///     auto lock = co_await state.lock();
///     auto* session = CO_TRY(state.require_user(userId));
///
/// While a caller holds the lock, the account doesn't change, so the user can't lock the vault either:
/// release the lock before writing to the credential store, which may wait for the user. States that belong
/// to the account are in its Scope.
///
/// Used on the back end's thread.
class KeyManagerState {
 public:
  explicit KeyManagerState(const rt::Executor& back_end)
      : back_end_(back_end), scope_ended_(std::make_shared<rt::Signal>(back_end)) {}

  /// For commands that don't use the database.
  Task<rt::Mutex::Lock> lock() { return mutex_.lock(); }
  /// For commands that use the database: opens it before waiting for the lock.
  Task<Result<HeldDatabase>> lock(cache::Cache& cache);

  /// Sets which states belong to an account. `make` is called for each new scope.
  void make_states_with(std::function<void(Scope&)> make) { make_states_ = std::move(make); }
  /// Sets what deletes an account's files that this folder doesn't know of. Runs on the blocking pool.
  using RemoveFiles = std::function<Result<void>(const std::string& user_id)>;
  void remove_files_with(RemoveFiles remove) { remove_files_ = std::move(remove); }
  const RemoveFiles& remove_files() const { return remove_files_; }
  /// The states of the signed-in account, or those for the time without one. It is replaced in the same step
  /// as the account.
  const std::shared_ptr<Scope>& scope();
  SignInWish wish_to_sign_in() { return {scope(), sign_outs_}; }
  /// Fails, with a message for the user, if the user has signed out since.
  Result<void> require_wanted(const SignInWish& wish) const;

  /// For the end of the program: closes the scope and waits until all tasks in it, and in earlier ones, have
  /// ended.
  Task<> end();
  /// Waits until all calls and tasks of former accounts have ended.
  Task<> former_scopes_ended();

  /// Null when no account is signed in. Pointers to the session are valid only while the lock is held.
  const Session* session() const { return session_ ? &*session_ : nullptr; }
  /// Sets the session's member of this name, if there is a session.
  void set_unsaved_recovery_key(std::optional<SecureString> words) {
    if (session_) session_->unsaved_recovery_key = std::move(words);
  }

  /// For work that has no account among its arguments. Waits for the lock.
  Task<Result<std::string>> signed_in_user_id();

  /// The guards. Each fails with a message that names both accounts.
  Result<const Session*> require_user(std::string_view user_id) const;
  Result<void> require_user_or_signed_out(std::string_view user_id) const;

  /// The export keys of pending sign-ins. A change of account wipes all except that of the flow which causes
  /// it.
  PendingExportKeyStore& pending_export_keys() { return pending_export_keys_; }

  // All functions below need the lock.

  /// Signs an account in. If it is signed in already, its keys are replaced and its scope stays.
  void begin_session(Session session);
  /// Signs out, if an account is signed in. `keep_flow` is a pending sign-in of the next account, which is
  /// kept.
  void end_session(std::optional<std::string> keep_flow = std::nullopt);

  /// The account's own signing key. Calls the guard first.
  Result<crypto::SigningKey> load_signing_key(std::string_view user_id) const;
  /// Stores a signing key for the session if it opens with the session's data key and, when `published` isn't
  /// empty, matches the key that the account has published.
  Result<void> set_signing_key(crypto::SealedText key, std::string_view published = {});

  void set_pending_setup(PendingSetup setup);
  /// Takes the set-up that this flow began, if there is one.
  OneUse<PendingSetup> take_pending_setup(std::string_view flow_id);
  /// Called after the sign-in that completes a set-up. Grants only if that sign-in loaded the key that the
  /// set-up created.
  void grant_setup(OneUse<PendingSetup> setup, SecureString export_key);
  /// Takes the export key of the grant. Every attempt uses up the grant.
  std::optional<SecureString> take_setup_grant(std::string_view flow_id, std::string_view user_id);

  void record_upgrade_authorization(std::string flow_id, std::string_view export_key);
  /// Whether this flow with this export key was authorized. Every attempt uses up the authorization.
  bool take_upgrade_authorization(std::string_view flow_id, std::string_view export_key);

  /// Drop the grants of one flow, and of all flows except one.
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
  RemoveFiles remove_files_ = [](auto&) { return Result<void>(); };
  std::shared_ptr<Scope> scope_;  ///< null until its first use
  std::vector<std::weak_ptr<Scope>> former_scopes_;
  uint64_t sign_outs_ = 0;
  uint64_t epoch_ = 0;  ///< counts changes of the account, for the log
  std::shared_ptr<rt::Signal> scope_ended_;
  OneUse<PendingSetup> pending_setup_;
  OneUse<SetupGrant> setup_grant_;
  OneUse<UpgradeAuthorization> upgrade_authorization_;
};

}  // namespace vostel::account
