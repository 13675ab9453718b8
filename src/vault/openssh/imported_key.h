#pragma once

#include "vault/entry_cipher.h"
#include "wire/keys/key_file.h"

namespace vostel::vault::openssh {

/// Where a key goes that an imported OpenSSH configuration named.
struct SealKeyRequest {
  std::string user_id;  ///< who must be signed in
  std::string label;
  std::optional<SecureString> passphrase;
  std::optional<std::string> team_id;  ///< none: into the account's own vault
  std::optional<std::string> personal_workspace_id;
  uint32_t schema_version;
};

struct SealedKeyEntry {
  EncryptedEntry entry;
  std::string label, keyType, fingerprint;
};
BOOST_DESCRIBE_STRUCT(SealedKeyEntry, (), (entry, label, keyType, fingerprint))

/// Makes a new vault entry of a key. Nothing is stored: the entry is for the page that asked.
Task<Result<SealedKeyEntry>> seal_imported_key_entry(account::Scope& scope,
                                                     const people::TeamKeyManagerState& teams,
                                                     SealKeyRequest request, wire::ImportedKey key,
                                                     int64_t created_at);

}  // namespace vostel::vault::openssh
