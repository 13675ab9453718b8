#include "base/log.h"
#include "crypto/entry_binding.h"
#include "vault/command_groups.h"
#include "vault/fingerprint.h"
#include "vault/folder.h"
#include "vault/host_info.h"
#include "vault/payload_text.h"
#include "vault/summary.h"

/// Shows entries that aren't stored: copies that synchronization has parked because it couldn't merge them,
/// and the entries of a backup.
namespace vostel::vault {

/// A secret in a parked copy, which isn't shown.
struct WithheldField {
  std::string label, reason;
  std::optional<uint64_t> length;  ///< in characters

  static WithheldField kept(std::string label) { return {std::move(label), "Kept, but not shown here", {}}; }
};
BOOST_DESCRIBE_STRUCT(WithheldField, (), (label, reason, length))

/// What may be shown of an entry: its readable part, and which secrets it also has.
struct InspectedData {
  /// In the shape that the kind names.
  record::Unchecked<"EntrySummary | SshHostInfo | FolderSummary | DecryptedFingerprint"> metadata;
  std::vector<WithheldField> withheld;
};
BOOST_DESCRIBE_STRUCT(InspectedData, (), (metadata, withheld))

enum class InspectedKind { vaultEntry, host, folder, fingerprint };
BOOST_DESCRIBE_ENUM(InspectedKind, vaultEntry, host, folder, fingerprint)

struct InspectedPayload {
  InspectedKind kind;
  InspectedData data;
};
BOOST_DESCRIBE_STRUCT(InspectedPayload, (), (kind, data))

/// The types of rows that may have parked copies.
enum class ParkedType { host, vault_key, identity, folder, fingerprint };
BOOST_DESCRIBE_ENUM(ParkedType, host, vault_key, identity, folder, fingerprint)

namespace {

constexpr Log log{"vostel_lib::vault::inspect"};

template <class Text>
void withhold(std::vector<WithheldField>& fields, const char* label, const std::optional<Text>& secret) {
  if (secret && !secret->empty()) fields.push_back(WithheldField::kept(label));
}

std::vector<WithheldField> withheld(const SshKeyPayload& key) {
  std::vector<WithheldField> fields;
  withhold(fields, "Private key", key.private_key);
  withhold(fields, "Passphrase", key.passphrase);
  withhold(fields, "Certificate", key.certificate);
  return fields;
}

std::vector<WithheldField> withheld(const IdentityPayload& identity) {
  std::vector<WithheldField> fields;
  withhold(fields, "Password", identity.password);
  withhold(fields, "Notes", identity.notes);
  return fields;
}

template <EntryKind kind, auto parse>
Result<InspectedPayload> inspect_entry(const EncryptedEntry& copy, const EntryCipher& cipher) {
  auto opened = TRY(cipher.open(copy, kind));
  DecryptedPayload payload = TRY(parse(TRY(read_payload(opened.payload))));
  return InspectedPayload{InspectedKind::vaultEntry,
                          {record::to_json(build_entry_summary(copy.id, payload)),
                           std::visit([](auto& entry) { return withheld(entry); }, payload)}};
}

Result<InspectedPayload> inspect_host(const EncryptedEntry& copy, const EntryCipher& cipher) {
  auto host = TRY(decrypt_host_entry(copy, cipher));
  auto summary = build_host_summary(host, copy.id);
  std::vector<WithheldField> withheld;
  if (summary.passwordLength.value_or(0) > 0)
    withheld.push_back({"Password", "not shown here", summary.passwordLength});
  if (host.notes && !host.notes->empty()) withheld.push_back(WithheldField::kept("Notes"));
  return InspectedPayload{InspectedKind::host, {record::to_json(summary), std::move(withheld)}};
}

Result<InspectedPayload> inspect_folder(const EncryptedEntry& copy, const EntryCipher& cipher) {
  FolderSummary summary(copy.id, TRY(decrypt_folder_entry(copy, cipher)));
  return InspectedPayload{InspectedKind::folder, {record::to_json(summary), {}}};
}

Result<InspectedPayload> inspect_fingerprint(const EncryptedEntry& copy, const EntryCipher& cipher) {
  EncryptedFingerprintRecord record{copy, copy.id, {}, copy.teamId};
  auto fingerprint = decrypt_fingerprint(record, cipher);
  if (fingerprint) return InspectedPayload{InspectedKind::fingerprint, {fingerprint->to_json(), {}}};
  log.error("[ParkedInspect] inspect_fingerprint: Could not read parked fingerprint: {}",
            fingerprint.error().text);
  return std::unexpected(VaultError{VaultError::Kind::Crypto, std::move(fingerprint.error().text)});
}

/// How a copy is shown, by the entity type of its row.
struct Inspection {
  std::string_view entity_type;
  Result<InspectedPayload> (*inspect)(const EncryptedEntry& copy, const EntryCipher& cipher);
};
constexpr Inspection inspections[] = {
    {"vault_key", inspect_entry<EntryKind::ssh_key, parse_ssh_key_payload>},
    {"identity", inspect_entry<EntryKind::identity, parse_identity_payload>},
    {"host", inspect_host},
    {"folder", inspect_folder},
    {"fingerprint", inspect_fingerprint},
};

/// The fields of a stored record that are needed to open it.
struct ParkedCiphertext : crypto::SealedFields {
  std::optional<std::string> teamId;
};
BOOST_DESCRIBE_STRUCT(ParkedCiphertext, (crypto::SealedFields), (teamId))

Result<ParkedCiphertext> parse_parked_ciphertext(std::string_view payload) {
  constexpr auto damaged = "This kept copy is damaged and cannot be read.";
  auto value = record::parse(payload);
  if (!value) return fail(damaged, "Stored payload is not JSON: " + value.error().text);
  if (!value->is_object()) return fail(damaged, "Stored payload is not an object");
  auto copy = record::from_json<ParkedCiphertext>(*value);
  if (copy) return copy;
  return fail("This kept copy contains no encrypted entry to show.",
              "No usable ciphertext in stored payload: " + copy.error().text);
}

/// Opens an entry that isn't stored, without its secrets.
Task<Result<InspectedPayload>> inspect_parked_payload(account::Scope& scope,
                                                      const people::TeamKeyManagerState& teams,
                                                      record::TextOf<ParkedType> entityType,
                                                      std::string entityId, std::string payload,
                                                      std::optional<std::string> teamId) {
  auto kind = std::ranges::find(inspections, std::string_view(entityType), &Inspection::entity_type);
  if (kind == std::end(inspections))
    co_return fail(fmt::format("There is no parked copy to read for entry type '{}'.", entityType));
  auto copy = CO_TRY(parse_parked_ciphertext(payload));
  EncryptedEntry entry{copy, std::move(entityId)};
  for (auto& team : {copy.teamId, teamId})  // the copy's own team takes precedence
    if (entry.is_personal() && team && !team->empty()) entry.teamId = *team;

  auto cipher = CO_TRY(co_await EntryCipher::of(scope, teams));
  if (entry.is_personal()) {
    if (!cipher.user_id()) co_return fail("Please log in first.", "No DEK — vault is locked");
    // The row of a parked copy doesn't contain its workspace. The sealed text names it, or it is the
    // account's own.
    auto workspace = crypto::personal_workspace_of(entry.payloadAad);
    entry.personalWorkspaceId = workspace && *workspace ? **workspace : *cipher.user_id();
  } else if (!teams.find(*entry.teamId)) {
    co_return fail(
        fmt::format("The key for team '{}' is not loaded, so this copy cannot be read.", *entry.teamId));
  }
  co_return kind->inspect(entry, cipher);
}

}  // namespace

void add_parked_copy_commands(bridge::Commands& commands) {
  commands.add("inspect_parked_payload", bridge::main_window, inspect_parked_payload,
               {"entityType", "entityId", "payload", "teamId"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  commands.add_log(
      log, {{"inspect_parked_payload", begins, info,
             "[ParkedInspect] inspect_parked_payload: Reading parked {entityType} {entityId}"},
            {"inspect_parked_payload", fails, warn, "[ParkedInspect] inspect_parked_payload: {error}"}});
}

}  // namespace vostel::vault
