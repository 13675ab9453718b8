#include "vault/payload.h"

#include "vault/payload_text.h"

namespace vostel::vault {
namespace {

std::optional<DeviceInfo> read_device_info(const json::value* value) {
  if (!value) return {};
  PayloadMembers members(*value);
  auto name = members.text("name");
  if (!name) return {};
  DeviceInfo device{std::move(*name), {}};
  if (auto aaguid = members.text("aaguid")) device.aaguid = std::move(*aaguid);
  return device;
}

}  // namespace

Result<SshKeyPayload, VaultError> parse_ssh_key_payload(const json::value& payload) {
  PayloadMembers members(payload);
  SshKeyPayload key{.key_type = TRY(members.required_text("keyType"))};
  bool on_security_key = key.key_type == "sk-ed25519" || key.key_type == "sk-ecdsa";

  key.private_key = members.secret("privateKey");
  if (!key.private_key && !on_security_key) return missing_field("privateKey");
  key.key_handle = members.text("keyHandle");
  key.device_info = read_device_info(members.find("deviceInfo"));
  if (on_security_key) {
    if (!key.key_handle) return missing_field("keyHandle");
    key.pin_enforced_by_key = members.is_true("pinEnforcedByKey");
    key.verify_required = key.pin_enforced_by_key || members.is_true("verifyRequired");
  }

  key.label = TRY(members.required_text("label"));
  key.public_key = TRY(members.required_text("publicKey"));
  key.original_private_key = members.secret("originalPrivateKey");
  key.original_format = members.text("originalFormat");
  key.passphrase = members.secret("passphrase");
  key.fingerprint = members.text("fingerprint").value_or("");
  key.comment = members.text("comment");
  key.created_at = TRY(members.required_integer("createdAt"));
  key.certificate = members.secret("certificate");
  if (key.certificate && key.certificate->empty()) key.certificate.reset();
  key.icon = members.icon();
  return key;
}

Result<IdentityPayload, VaultError> parse_identity_payload(const json::value& payload) {
  PayloadMembers members(payload);
  return IdentityPayload{
      .label = TRY(members.required_text("label")),
      .username = TRY(members.required_text("username")),
      .password = members.secret("password"),
      .ssh_key_id = members.text("sshKeyId"),
      .notes = members.text("notes"),
      .tags = members.texts("tags"),
      .icon = members.icon(),
      .created_at = TRY(members.required_integer("createdAt")),
  };
}

Result<DecryptedPayload, VaultError> parse_shared_payload(ByteView payload) {
  auto value = TRY(read_payload(payload));
  auto type = PayloadMembers(value).text("type");
  if (type == "identity") return TRY(parse_identity_payload(value));
  if (type == "ssh-key") return TRY(parse_ssh_key_payload(value));
  return std::unexpected(VaultError{VaultError::Kind::InvalidPayload, "Not a key or an identity"});
}

}  // namespace vostel::vault
