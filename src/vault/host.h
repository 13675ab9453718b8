#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/secret.h"
#include "record/record.h"
#include "vault/entry_cipher.h"
#include "vault/os_info.h"
#include "vault/vault_error.h"

namespace vostel::vault {

enum class SshHostAuthType { password, publicKey, identity, fido2Key, none };
BOOST_DESCRIBE_ENUM(SshHostAuthType, password, publicKey, identity, fido2Key, none)

/// A server with its settings, decrypted. Its id isn't part of it: owners store hosts by id.
struct SshHost {
  std::string name, host;  ///< `host` is the address
  uint16_t port;
  std::string username;
  SshHostAuthType authType;
  std::shared_ptr<const SecureString> password;  ///< null when there is none; wiped with the last copy
  std::optional<std::string> sshKeyId, identityId, fido2KeyId;  ///< entries of the vault
  std::optional<std::string> passwordIdentityId;  ///< set if the password is that of an identity on this host
  std::optional<std::vector<std::string>> tags;
  std::optional<std::string> notes;
  std::optional<std::string> serverFingerprint;  ///< of the host key that was accepted last
  std::optional<std::string> fingerprintWay;     ///< the addresses of the jump hosts behind which it was seen
  std::optional<std::string> icon;
  std::optional<OsInfo> os;
  std::vector<std::string> jumpHostIds;    ///< in the order of connecting
  std::vector<json::object> portForwards;  ///< as the pages wrote them, unchecked
  int64_t createdAt;
  int32_t schemaVersion = 1;
  json::object extra{record::wiped_storage()};  ///< members from other versions, kept through every change

  std::optional<std::string> teamId;  ///< none for a personal host; not part of the payload
};

/// Opens the host of an account or a team.
Result<SshHost> decrypt_host_entry(const EncryptedEntry& entry, const EntryCipher& cipher);

/// Reads an opened payload. Optional members with an unusable value count as absent.
Result<SshHost, VaultError> parse_ssh_host_payload(ByteView payload);

/// The payload as it is to be sealed.
SecureString serialize_ssh_host(const SshHost& host);

/// Takes the ids out of a JSON array: trimmed, each once, in the order of their first appearance.
std::vector<std::string> read_jump_host_ids(const json::array& ids);
/// Takes the objects out of a JSON array.
std::vector<json::object> read_port_forwards(const json::array& forwards);

}  // namespace vostel::vault
