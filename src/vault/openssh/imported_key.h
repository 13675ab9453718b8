#pragma once

#include "vault/entry_cipher.h"
#include "wire/keys/key_file.h"

namespace vostel::vault::openssh {

/// Where to store a key that an imported OpenSSH configuration names.
struct SealKeyRequest {
  std::string user_id;  ///< the account that must be signed in
  std::string label;
  std::optional<SecureString> passphrase;
  std::optional<std::string> team_id;  ///< empty for the account's own vault
  std::optional<std::string> personal_workspace_id;
  uint32_t schema_version;
};

struct SealedKeyEntry {
  EncryptedEntry entry;
  std::string label, keyType, fingerprint;
};
BOOST_DESCRIBE_STRUCT(SealedKeyEntry, (), (entry, label, keyType, fingerprint))

/// Creates a vault entry from a key. It isn't stored: the page that asked does that.
Task<Result<SealedKeyEntry>> seal_imported_key_entry(account::Scope& scope,
                                                     const people::TeamKeyManagerState& teams,
                                                     SealKeyRequest request, wire::ImportedKey key,
                                                     int64_t created_at);

}  // namespace vostel::vault::openssh
