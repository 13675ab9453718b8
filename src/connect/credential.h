#pragma once

#include <memory>
#include <optional>
#include <string>

#include "vault/host_manager.h"
#include "vault/vault_manager.h"
#include "wire/keys/private_key.h"

namespace vostel::connect {

/// What a connection is for. Determines which credentials may be used, and the error texts.
enum class Purpose { terminal, tunnel, agent, sftp };

/// The credential for one server. It shares its secrets with the vault and the host instead of copying them.
struct Credential {
  /// A private key of the vault.
  struct Key {
    std::string entry_id;
    vault::SharedPayload entry;
    std::optional<wire::PrivateKey> parsed;  ///< if it has been read already

    const vault::SshKeyPayload& payload() const { return std::get<vault::SshKeyPayload>(*entry); }
  };
  /// A key that only a security key can use.
  struct SecurityKey {
    wire::PublicKey key;   ///< includes the application
    std::string handle;    ///< the device's name for it
    bool verify_required;  ///< every sign-in requires a PIN or a fingerprint
  };

  vault::SshHostAuthType from;  ///< never `none`
  std::string username;
  std::shared_ptr<const SecureString> password = nullptr;  ///< null if there is none
  bool has_typed_password = false;  ///< for this machine only; see HostManagerState::type_password()
  std::vector<Key> keys = {};       ///< tried in this order until the server accepts one
  std::optional<SecurityKey> security_key = {};

  /// Whether a stored password may be sent to the server.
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

/// Finds the credential for a host: the identity that the user chose for this connection, or else the host's
/// own credential. A password that belongs to this host alone replaces that of an identity. If the key is
/// being read in advance right now, waits for up to 15 seconds, but not for SFTP.
Task<Result<Credential, CredentialError>> resolve_credential(const vault::VaultManagerState& vault,
                                                             const vault::HostManagerState& hosts,
                                                             std::string host_id, vault::SharedHost host,
                                                             std::optional<std::string> override_identity,
                                                             Purpose purpose);

/// Returns the user name that resolve_credential() would find, or nothing if the identity isn't open.
std::optional<std::string> username_on(const vault::VaultManagerState& vault, const vault::SshHost& host,
                                       const std::optional<std::string>& override_identity);

/// Fails if the host's team accepts only hardware keys and this connection doesn't use one.
Result<void> refuse_fido2_for_identity_or_sftp(const std::vector<std::string>& hardware_key_teams,
                                               const vault::SshHost& host, const Credential& credential,
                                               Purpose purpose);

}  // namespace vostel::connect
