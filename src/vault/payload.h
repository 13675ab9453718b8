#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/secret.h"
#include "record/record.h"
#include "vault/vault_error.h"

namespace vostel::vault {

/// The security key that holds a private key.
struct DeviceInfo {
  std::string name;
  record::Nullable<std::string> aaguid;
};
BOOST_DESCRIBE_STRUCT(DeviceInfo, (), (name, aaguid))

struct SshKeyPayload {
  std::string label;
  std::string key_type;  ///< as the pages name it; "sk-ed25519" and "sk-ecdsa" are stored on a security key
  std::string public_key;
  std::string fingerprint;                           ///< may be empty
  std::optional<SecureString> private_key;           ///< always there, except for security keys
  std::optional<SecureString> original_private_key;  ///< the text as it was first imported
  std::optional<std::string> original_format;
  std::optional<SecureString> passphrase;
  std::optional<std::string> comment;
  std::optional<std::string> key_handle;  ///< always there for security keys
  std::optional<DeviceInfo> device_info;
  std::optional<SecureString> certificate;
  std::optional<std::string> icon;
  int64_t created_at;
  bool verify_required = false;  ///< requires a PIN or a fingerprint; both only for security keys
  bool pin_enforced_by_key = false;
};

struct IdentityPayload {
  std::string label;
  std::string username;
  std::optional<SecureString> password;
  std::optional<std::string> ssh_key_id;  ///< the entry of the key that it signs in with
  std::optional<std::string> notes;
  std::optional<std::vector<std::string>> tags;
  std::optional<std::string> icon;
  int64_t created_at;
};

/// An opened SSH key or identity.
using DecryptedPayload = std::variant<SshKeyPayload, IdentityPayload>;

Result<SshKeyPayload, VaultError> parse_ssh_key_payload(const json::value& payload);
Result<IdentityPayload, VaultError> parse_identity_payload(const json::value& payload);
/// Reads an SSH key or an identity, as the payload's "type" says.
Result<DecryptedPayload, VaultError> parse_shared_payload(ByteView payload);

}  // namespace vostel::vault
