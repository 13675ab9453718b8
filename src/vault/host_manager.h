#pragma once

#include <functional>
#include <map>
#include <memory>
#include <unordered_map>

#include "rt/signal.h"
#include "vault/host.h"

namespace vostel::vault {

/// A host as it was when the caller asked for it. A later change creates a new object, so this one may be
/// kept across waits and read on any thread.
using SharedHost = std::shared_ptr<const SshHost>;

/// The open hosts of the signed-in account. Code that connects looks them up here:
///
///     SharedHost host = hosts.find(hostEntryId);
///     if (!host) co_return fail(…);
///
/// Used on the back end's thread.
class HostManagerState {
 public:
  explicit HostManagerState(const account::Scope& scope) : scope_(scope), changed_(scope.back_end()) {}

  /// Stores a host and replaces an earlier one with its id. Fails if the account that the host was opened for
  /// is no longer signed in.
  Result<void> load_host(const std::string& host_id, SshHost host);

  /// Null when the host isn't open.
  SharedHost find(const std::string& host_id) const;
  const std::unordered_map<std::string, SharedHost>& all() const { return hosts_; }

  /// Waits until a host is loaded or replaced.
  Task<> changed() { return changed_.wait(); }

  /// Replaces an open host by its changed version.
  void replace(const std::string& host_id, SharedHost changed);

  /// Uses a password that the user has typed for this host and this identity, or for the host's own user if
  /// the identity is empty. It's only for the machine that answers there now: it's forgotten when the vault
  /// is locked, when the address or jump hosts of any host on the way change, and when the user trusts
  /// another host key. The identity's own password may be that of other hosts, so neither may take the
  /// other's place. Null forgets it. Fails if the account is no longer signed in.
  Result<void> type_password(const std::string& host_id, const std::string& identity_id,
                             std::shared_ptr<const SecureString> password);
  /// Returns that password, or null.
  std::shared_ptr<const SecureString> typed_password(const std::string& host_id,
                                                     const std::string& identity_id) const;

  /// Forgets a typed password that its server has rejected, unless the user has typed another one since.
  void forget_typed(const std::shared_ptr<const SecureString>& rejected);

  /// Forgets what was typed for a host, because another machine answers in its place.
  void withdraw_passwords(const std::string& host_id);
  /// Whether that has happened to a password. Connections that are being opened may still have it.
  bool is_withdrawn(const std::shared_ptr<const SecureString>& password) const;

  /// Stores the host key that the user has accepted, and the way on which it was seen, until the host is
  /// unloaded. The pages store it permanently.
  Result<void, VaultError> update_host_fingerprint(const std::string& host_id, std::string fingerprint,
                                                   std::string way);
  /// Removes the host key from all personal hosts for which `concerned` returns true. Returns the ids of
  /// those that had one, in ascending order.
  std::vector<std::string> clear_fingerprints(
      const std::function<bool(const std::string& host_id, const SshHost& host)>& concerned);

  /// False when the host wasn't open.
  bool unload_host(const std::string& host_id);
  void clear_all();
  void close() { clear_all(); }

 private:
  void put(const std::string& host_id, SharedHost host);
  /// Forgets what was typed for a host, and for the hosts that are reached through it.
  void forget_typed_passwords(const std::string& host_id);

  const account::Scope& scope_;
  rt::Signal changed_;
  std::unordered_map<std::string, SharedHost> hosts_;
  /// By host and identity. The identity is empty for the host's own user.
  std::map<std::pair<std::string, std::string>, std::shared_ptr<const SecureString>> typed_passwords_;
  std::vector<std::weak_ptr<const SecureString>> withdrawn_;
};

}  // namespace vostel::vault
