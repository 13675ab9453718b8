#pragma once

#include "vault/certificate_metadata.h"
#include "vault/payload.h"

namespace vostel::vault {

enum class EntryType { ssh_key, identity };
constexpr std::array<std::string_view, 2> texts_of(EntryType) { return {"ssh-key", "identity"}; }

/// What lists and pickers show of an open entry. It holds no secret.
struct EntrySummary {
  std::string entryId;
  EntryType entryType;
  std::string label;
  std::optional<std::string> fingerprint, keyType;  ///< of keys
  std::optional<std::string> username;              ///< of identities
  std::optional<bool> hasPassword;                  ///< of identities: true or left out
  int64_t createdAt;
  std::optional<bool> hasCertificate;       ///< true or left out
  std::optional<uint64_t> certValidBefore;  ///< left out when the certificate never expires
  std::optional<std::string> icon;
};
BOOST_DESCRIBE_STRUCT(EntrySummary, (),
                      (entryId, entryType, label, fingerprint, keyType, username, hasPassword, createdAt,
                       hasCertificate, certValidBefore, icon))

EntrySummary build_entry_summary(std::string entry_id, const DecryptedPayload& payload);

/// An open entry as its page shows it. The secrets are included only on request.
struct EntryData {
  EntrySummary metadata;
  std::optional<SecureString> privateKey, passphrase, password;
  std::optional<std::string> publicKey, keyType, comment, notes;
  std::optional<std::vector<std::string>> tags;
  std::optional<std::string> sshKeyId;
  std::optional<SecureString> originalPrivateKey;
  std::optional<std::string> originalFormat, keyHandle;
  std::optional<DeviceInfo> deviceInfo;
  std::optional<bool> verifyRequired, pinEnforcedByKey;  ///< only of keys on a security key
  std::optional<SecureString> certificate;
  std::optional<CertificateMetadata> certificateMetadata;
};
BOOST_DESCRIBE_STRUCT(EntryData, (),
                      (metadata, privateKey, passphrase, password, publicKey, keyType, comment, notes, tags,
                       sshKeyId, originalPrivateKey, originalFormat, keyHandle, deviceInfo, verifyRequired,
                       pinEnforcedByKey, certificate, certificateMetadata))

EntryData build_entry_data(std::string entry_id, const DecryptedPayload& payload, bool include_sensitive);

}  // namespace vostel::vault
