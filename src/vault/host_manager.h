#pragma once

#include <functional>
#include <memory>
#include <unordered_map>

#include "rt/task.h"
#include "vault/fingerprint.h"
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
  explicit HostManagerState(const account::Scope& scope) : scope_(scope) {}

  /// Stores a host and replaces an earlier one with its id. Fails if the account that the host was opened for
  /// is no longer signed in.
  Result<void> load_host(const std::string& host_id, SshHost host);

  /// Null when the host isn't open.
  SharedHost find(const std::string& host_id) const;
  const std::unordered_map<std::string, SharedHost>& all() const { return hosts_; }

  /// Replaces an open host by its changed version.
  void replace(const std::string& host_id, SharedHost changed) { hosts_.at(host_id) = std::move(changed); }
  /// Stores the host key that the user has accepted, until the host is unloaded. The pages store it
  /// permanently.
  Result<void, VaultError> update_host_fingerprint(const std::string& host_id, std::string fingerprint);
  /// Removes the host key from all personal hosts at an endpoint, and returns their ids in ascending order.
  std::vector<std::string> clear_endpoint_fingerprints(std::string_view hostname, uint16_t port);

  /// False when the host wasn't open.
  bool unload_host(const std::string& host_id);
  void clear_all();
  void close() { clear_all(); }

 private:
  const account::Scope& scope_;
  std::unordered_map<std::string, SharedHost> hosts_;
};

/// The fingerprint records that the pages have loaded, by lookup value. Each is decrypted on first use. Used
/// on the back end's thread.
class FingerprintManagerState {
 public:
  using Opened = std::shared_ptr<const DecryptedFingerprint>;

  explicit FingerprintManagerState(const account::Scope& scope) : scope_(scope) {}

  /// Stores a record. It replaces the one with the same lookup value and the one with the same id.
  void load_encrypted(EncryptedFingerprintRecord record);

  /// Returns the fingerprint stored under `lookup_hash` if it belongs to this endpoint, or null.
  Result<Opened> get_by_host_with_team(const std::string& lookup_hash, const FingerprintEndpoint& endpoint,
                                       const EntryCipher& cipher);
  /// Returns all fingerprints that can be opened. Fails if the account changes meanwhile.
  Task<Result<std::vector<Opened>>> list_all(EntryCipher cipher);

  void remove_by_id(const std::string& record_id);
  void clear_all();
  void close() { clear_all(); }

 private:
  struct Held {
    std::shared_ptr<const EncryptedFingerprintRecord> record;
    Opened opened;  ///< null until its first use
  };
  void remove(std::string lookup_hash);
  std::unordered_map<std::string, Held> by_hash_;
  const account::Scope& scope_;
  std::unordered_map<std::string, std::string> hash_of_id_;
};

}  // namespace vostel::vault
