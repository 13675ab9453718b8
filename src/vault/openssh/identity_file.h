#pragma once

#include "vault/openssh/resolved_host.h"
#include "wire/keys/key_file.h"

namespace vostel::vault::openssh {

/// The key files that a configuration names for a host, which is called `name` there, in the order in which
/// `ssh` tries them.
std::vector<std::string> identity_files(const ResolvedHost& host, const std::string& name,
                                        const fs::path& home, const std::string& local_user);
/// What `ssh` uses where no file is named, as far as it exists.
std::vector<std::string> default_identity_files(const fs::path& home);

/// What a key file tells without its passphrase.
struct IdentityFile {
  bool encrypted;
  std::optional<std::string> fingerprint;  ///< where the format shows the public half
  std::optional<std::string> refusal;      ///< why it can't be read, whatever the passphrase
};
/// Nothing unless it is a private key.
std::optional<IdentityFile> look_at_identity_file(const fs::path& path);

/// Reads a key file for the vault.
Result<wire::ImportedKey> read_identity_file(const fs::path& path,
                                             const std::optional<SecureString>& passphrase);

}  // namespace vostel::vault::openssh
