#pragma once

#include <map>
#include <string>
#include <vector>

#include "vault/entry_cipher.h"

namespace vostel::vault {

/// A secret in a kept copy, which isn't shown.
struct WithheldField {
  std::string label, reason;
  std::optional<uint64_t> length;  ///< in characters

  static WithheldField kept(std::string label) { return {std::move(label), "Kept, but not shown here", {}}; }
};
BOOST_DESCRIBE_STRUCT(WithheldField, (), (label, reason, length))

/// What may be shown of an entry: its readable part, and which secrets it also has.
struct InspectedData {
  /// In the shape that the kind names.
  record::Unchecked<"EntrySummary | SshHostInfo | FolderSummary | DecryptedFingerprint"> metadata;
  std::vector<WithheldField> withheld;
};
BOOST_DESCRIBE_STRUCT(InspectedData, (), (metadata, withheld))

enum class InspectedKind { vaultEntry, host, folder, fingerprint };
BOOST_DESCRIBE_ENUM(InspectedKind, vaultEntry, host, folder, fingerprint)

struct InspectedPayload {
  InspectedKind kind;
  InspectedData data;
};
BOOST_DESCRIBE_STRUCT(InspectedPayload, (), (kind, data))

/// The types of rows that may have kept copies.
enum class ParkedType { host, vault_key, identity, folder, fingerprint };
BOOST_DESCRIBE_ENUM(ParkedType, host, vault_key, identity, folder, fingerprint)

/// Synchronization sets aside records that it can't merge, and the user may look at these copies. Each kind
/// of entry registers how it is shown, under the entity type of its rows:
///
///     copies.add("host", inspect_host);
class ParkedCopies {
 public:
  /// SSH keys and identities are registered from the start.
  ParkedCopies();

  using Inspect = Result<InspectedPayload> (*)(const EncryptedEntry& copy, const EntryCipher& cipher);
  void add(std::string entity_type, Inspect inspect) { kinds_.emplace(std::move(entity_type), inspect); }

  /// Null for an unknown kind.
  Inspect find(std::string_view entity_type) const {
    auto found = kinds_.find(entity_type);
    return found == kinds_.end() ? nullptr : found->second;
  }

 private:
  std::map<std::string, Inspect, std::less<>> kinds_;
};

/// Makes kept copies of hosts, folders and fingerprints readable.
void add_parked_copies(ParkedCopies& copies);

}  // namespace vostel::vault
