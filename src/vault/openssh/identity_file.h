#pragma once

#include "vault/openssh/resolved_host.h"
#include "wire/keys/key_file.h"

namespace vostel::vault::openssh {

/// The key files that a configuration names for a host, in the order in which `ssh` tries them. `name` is the
/// host's name in the configuration.
std::vector<std::string> identity_files(const ResolvedHost& host, const std::string& name,
                                        const fs::path& home, const std::string& local_user);
/// The existing key files that `ssh` uses when the configuration names none.
std::vector<std::string> default_identity_files(const fs::path& home);

/// What can be read from a key file without its passphrase.
struct IdentityFile {
  bool encrypted;
  std::optional<std::string> fingerprint;  ///< if the format contains the public half in plain text
  std::optional<std::string> refusal;      ///< why it can't be read, whatever the passphrase
};
/// Returns nothing unless the file is a private key.
std::optional<IdentityFile> look_at_identity_file(const fs::path& path);

/// Reads a key file for the vault.
Result<wire::ImportedKey> read_identity_file(const fs::path& path,
                                             const std::optional<SecureString>& passphrase);

}  // namespace vostel::vault::openssh
