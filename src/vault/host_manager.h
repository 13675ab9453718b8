#pragma once

#include <functional>
#include <memory>
#include <unordered_map>

#include "rt/task.h"
#include "vault/fingerprint.h"
#include "vault/host.h"

namespace vostel::vault {

/// A host as it was when somebody asked for it. A later change makes a new one, so it may be kept across
/// waits and read on any thread.
using SharedHost = std::shared_ptr<const SshHost>;

/// The hosts of the signed-in account that are open. Who connects takes them from here:
///
///     SharedHost host = hosts.find(hostEntryId);
///     if (!host) co_return fail(…);
///
/// Used on the back end's thread.
class HostManagerState {
 public:
  explicit HostManagerState(const account::Scope& scope) : scope_(scope) {}

  /// Holds a host in place of the one held under its id; fails when another account has taken the place of
  /// the one that it was opened for.
  Result<void> load_host(const std::string& host_id, SshHost host);

  /// Null when the host isn't open.
  SharedHost find(const std::string& host_id) const;
  const std::unordered_map<std::string, SharedHost>& all() const { return hosts_; }

  /// Puts a changed host in the place of the one that is open.
  void replace(const std::string& host_id, SharedHost changed) { hosts_.at(host_id) = std::move(changed); }
  /// Notes the host key that the user has accepted. It lasts until the host is unloaded; the pages have it
  /// sealed.
  Result<void, VaultError> update_host_fingerprint(const std::string& host_id, std::string fingerprint);
  /// Forgets the host key of all personal hosts at an endpoint, and gives their ids in ascending order.
  std::vector<std::string> clear_endpoint_fingerprints(std::string_view hostname, uint16_t port);

  /// False when the host wasn't open.
  bool unload_host(const std::string& host_id);
  void clear_all();
  void close() { clear_all(); }

 private:
  const account::Scope& scope_;
  std::unordered_map<std::string, SharedHost> hosts_;
};

/// The fingerprint records that the pages have handed over, by lookup value. Each is decrypted when it is
/// first needed. Used on the back end's thread.
class FingerprintManagerState {
 public:
  using Opened = std::shared_ptr<const DecryptedFingerprint>;

  explicit FingerprintManagerState(const account::Scope& scope) : scope_(scope) {}

  /// Holds a record in place of the one with its lookup value, and of the one with its id.
  void load_encrypted(EncryptedFingerprintRecord record);

  /// The fingerprint filed under `lookup_hash`, if it is the one of this endpoint; null when there is none.
  Result<Opened> get_by_host_with_team(const std::string& lookup_hash, const FingerprintEndpoint& endpoint,
                                       const EntryCipher& cipher);
  /// All that can be opened; the others are left out. Fails when the account changes meanwhile.
  Task<Result<std::vector<Opened>>> list_all(EntryCipher cipher);

  void remove_by_id(const std::string& record_id);
  void clear_all();
  void close() { clear_all(); }

 private:
  struct Held {
    std::shared_ptr<const EncryptedFingerprintRecord> record;
    Opened opened;  ///< null until somebody needed it
  };
  void remove(std::string lookup_hash);
  std::unordered_map<std::string, Held> by_hash_;
  const account::Scope& scope_;
  std::unordered_map<std::string, std::string> hash_of_id_;
};

}  // namespace vostel::vault
