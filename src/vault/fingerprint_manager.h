#pragma once

#include <memory>
#include <unordered_map>

#include "vault/fingerprint.h"

namespace vostel::vault {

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
