/*
 * Turns a decrypted payload into what pages show: a short summary, or the full data with the
 * summary as its metadata. Both visit the payload, and an overload of `describe` or `fill` for its
 * type sets the fields that apply; the others stay empty.
 */
#include "vault/summary.h"

namespace vostel::vault {
namespace {

// Empty both when the secret isn't wanted and when there is none, so a page can't tell these
// apart.
std::optional<SecureString> copy_if(bool wanted, const std::optional<SecureString>& secret) {
  if (!wanted || !secret) return {};
  return secret->clone();
}

void describe(const SshKeyPayload& key, EntrySummary& summary) {
  summary.entryType = EntryType::ssh_key;
  summary.fingerprint = key.fingerprint;
  summary.keyType = key.key_type;
  if (!key.certificate) return;
  summary.hasCertificate = true;
  auto certificate = wire::Certificate::from_line(*key.certificate);
  // A certificate that is still valid at the highest possible time has no end. One that can't be
  // read gives no date either, but hasCertificate stays true.
  bool has_end = certificate && certificate->expired_at(UINT64_MAX);
  if (has_end) summary.certValidBefore = certificate->valid_before;
}

void describe(const IdentityPayload& identity, EntrySummary& summary) {
  summary.entryType = EntryType::identity;
  summary.username = identity.username;
  if (identity.password && !identity.password->empty()) summary.hasPassword = true;
}

// Without include_sensitive, the private key, its original and the passphrase stay empty; the
// public parts and the certificate are filled in regardless.
void fill(EntryData& data, const SshKeyPayload& key, bool include_sensitive) {
  data.privateKey = copy_if(include_sensitive, key.private_key);
  data.passphrase = copy_if(include_sensitive, key.passphrase);
  data.originalPrivateKey = copy_if(include_sensitive, key.original_private_key);
  data.publicKey = key.public_key;
  data.keyType = key.key_type;
  data.comment = key.comment;
  data.originalFormat = key.original_format;
  data.keyHandle = key.key_handle;
  data.deviceInfo = key.device_info;
  if (key.key_handle) {
    data.verifyRequired = key.verify_required;
    data.pinEnforcedByKey = key.pin_enforced_by_key;
  }
  if (!key.certificate) return;
  data.certificate = key.certificate->clone();
  // Metadata that can't be parsed is left out without an error, and the certificate's text is
  // still shown.
  if (auto metadata = parse_certificate_metadata(*key.certificate))
    data.certificateMetadata = std::move(*metadata);
}

void fill(EntryData& data, const IdentityPayload& identity, bool include_sensitive) {
  data.password = copy_if(include_sensitive, identity.password);
  data.notes = identity.notes;
  data.tags = identity.tags;
  data.sshKeyId = identity.ssh_key_id;
}

}  // namespace

EntrySummary build_entry_summary(std::string entry_id, const DecryptedPayload& payload) {
  // entryType starts as ssh_key, the zero value, so each `describe` has to set it.
  EntrySummary summary{.entryId = std::move(entry_id)};
  std::visit(
      [&](auto& entry) {
        summary.label = entry.label;
        summary.createdAt = entry.created_at;
        summary.icon = entry.icon;
        describe(entry, summary);
      },
      payload);
  return summary;
}

EntryData build_entry_data(std::string entry_id, const DecryptedPayload& payload, bool include_sensitive) {
  EntryData data{.metadata = build_entry_summary(std::move(entry_id), payload)};
  std::visit([&](auto& entry) { fill(data, entry, include_sensitive); }, payload);
  return data;
}

}  // namespace vostel::vault
