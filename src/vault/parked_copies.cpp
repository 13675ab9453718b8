#include "vault/parked_copies.h"

#include "base/log.h"
#include "crypto/entry_binding.h"
#include "vault/command_groups.h"
#include "vault/payload_text.h"
#include "vault/summary.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::vault::inspect"};

/// The fields of a stored record that are needed to open it.
struct ParkedCiphertext : crypto::SealedFields {
  std::optional<std::string> teamId;
};
BOOST_DESCRIBE_STRUCT(ParkedCiphertext, (crypto::SealedFields), (teamId))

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
Result<InspectedPayload> inspect(const EncryptedEntry& copy, const EntryCipher& cipher) {
  auto opened = TRY(cipher.open(copy, kind));
  DecryptedPayload payload = TRY(parse(TRY(read_payload(opened.payload))));
  return InspectedPayload{InspectedKind::vaultEntry,
                          {record::to_json(build_entry_summary(copy.id, payload)),
                           std::visit([](auto& entry) { return withheld(entry); }, payload)}};
}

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
Task<Result<InspectedPayload>> inspect_parked_payload(const ParkedCopies& copies, account::Scope& scope,
                                                      const people::TeamKeyManagerState& teams,
                                                      record::TextOf<ParkedType> entityType,
                                                      std::string entityId, std::string payload,
                                                      std::optional<std::string> teamId) {
  auto inspect = copies.find(entityType);
  if (!inspect)
    co_return fail(fmt::format("There is no parked copy to read for entry type '{}'.", entityType));
  auto copy = CO_TRY(parse_parked_ciphertext(payload));
  EncryptedEntry entry{copy, std::move(entityId)};
  for (auto& team : {copy.teamId, teamId})  // the copy's own team takes precedence
    if (entry.is_personal() && team && !team->empty()) entry.teamId = *team;

  auto cipher = CO_TRY(co_await EntryCipher::of(scope, teams));
  if (entry.is_personal()) {
    if (!cipher.user_id()) co_return fail("Please log in first.", "No DEK — vault is locked");
    // The row of a kept copy doesn't contain its workspace. The sealed text names it, or it is the account's
    // own.
    auto workspace = crypto::personal_workspace_of(entry.payloadAad);
    entry.personalWorkspaceId = workspace && *workspace ? **workspace : *cipher.user_id();
  } else if (!teams.find(*entry.teamId)) {
    co_return fail(
        fmt::format("The key for team '{}' is not loaded, so this copy cannot be read.", *entry.teamId));
  }
  co_return inspect(entry, cipher);
}

}  // namespace

ParkedCopies::ParkedCopies() {
  add("vault_key", inspect<EntryKind::ssh_key, parse_ssh_key_payload>);
  add("identity", inspect<EntryKind::identity, parse_identity_payload>);
}

void add_inspect_commands(desk::Commands& commands) {
  commands.add("inspect_parked_payload", desk::main_window, inspect_parked_payload,
               {"entityType", "entityId", "payload", "teamId"});

  using enum desk::LogLine::When;
  using enum Log::Level;
  commands.add_log(
      log, {{"inspect_parked_payload", begins, info,
             "[ParkedInspect] inspect_parked_payload: Reading parked {entityType} {entityId}"},
            {"inspect_parked_payload", fails, warn, "[ParkedInspect] inspect_parked_payload: {error}"}});
}

}  // namespace vostel::vault
