#pragma once

#include <memory>
#include <optional>
#include <string>

#include "vault/host_manager.h"
#include "vault/vault_manager.h"
#include "wire/keys/private_key.h"

namespace vostel::connect {

/// What a connection is for. It decides what may serve as a credential and in which words a lack is told.
enum class Purpose { terminal, tunnel, agent, sftp };

/// What proves to one server who the user is. Its secrets are those of the vault and of the host, shared and
/// not copied.
struct Credential {
  /// A private key of the vault.
  struct Key {
    std::string entry_id;
    vault::SharedPayload entry;
    std::optional<wire::PrivateKey> parsed;  ///< when somebody has read it already

    const vault::SshKeyPayload& payload() const { return std::get<vault::SshKeyPayload>(*entry); }
  };
  /// A key that only a security key can use.
  struct SecurityKey {
    wire::PublicKey key;   ///< with the application that the device knows it by
    std::string handle;    ///< the device's name for it
    bool verify_required;  ///< a PIN or a finger at every sign-in
  };

  vault::SshHostAuthType from;  ///< never `none`
  std::string username;
  std::shared_ptr<const SecureString> password = nullptr;  ///< null when there is none
  std::optional<Key> key = {};
  std::vector<Key> other_keys = {};  ///< tried in this order when the server refuses `key`
  std::optional<SecurityKey> security_key = {};

  /// Whether the server may get to see a password that is stored here.
  bool sends_password() const;
};

/// Why a host has no credential.
struct CredentialError {
  enum class Kind { unusable, no_password, not_loaded, refused };
  Kind kind;
  std::string text;  ///< for the user; it needs no words in front of it
  ErrorKind told = ErrorKind::other;
  operator Error() const { return {text, {}, told}; }
};

/// Finds what a host signs in with: the identity that the user chose for this connection, else the host's own
/// credential. Waits a moment when its key is being read ahead of use right now, but not for SFTP.
Task<Result<Credential, CredentialError>> resolve_credential(const vault::VaultManagerState& vault,
                                                             vault::SharedHost host,
                                                             std::optional<std::string> override_identity,
                                                             Purpose purpose);

/// Fails when the host's team takes hardware keys only and this connection can't or won't sign in with one.
Result<void> refuse_fido2_for_identity_or_sftp(const std::vector<std::string>& hardware_key_teams,
                                               const vault::SshHost& host, const Credential& credential,
                                               Purpose purpose);

}  // namespace vostel::connect
