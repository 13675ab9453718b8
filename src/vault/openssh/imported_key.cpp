/*
 * Turns an imported key into an encrypted vault entry. It gets the cipher for the account, checks
 * the label, gives the entry its id and its place, derives the binding from these, and at last
 * encrypts a JSON payload with the key. The order matters: the binding is made from the id and the
 * place, so both must be final before it.
 */
#include "vault/openssh/imported_key.h"

#include "base/random.h"
#include "base/text.h"
#include "crypto/entry_binding.h"
#include "vault/payload_text.h"

namespace vostel::vault::openssh {
namespace {

constexpr std::string_view entry_type = "ssh-key";

SecureString payload_of(const SealKeyRequest& request, std::string_view label, const wire::ImportedKey& key,
                        int64_t created_at) {
  auto& half = key.public_key;
  // An empty passphrase counts as none: the flag is false and the field is left out.
  bool has_passphrase = request.passphrase && !request.passphrase->empty();
  // The object holds the private key and maybe its passphrase, hence the special storage.
  json::object payload(
      {
          {"type", entry_type},
          {"label", label},
          {"keyType", half.family()},
          {"publicKey", half.line()},
          {"privateKey", key.private_key.view()},
          {"hasPassphrase", has_passphrase},
          {"fingerprint", half.fingerprint()},
          {"createdAt", created_at},
          {"schemaVersion", request.schema_version},
      },
      record::wiped_storage());
  if (key.original) {
    payload["originalPrivateKey"] = key.original->text.view();
    payload["originalFormat"] = wire::name_of(key.original->format);
  }
  if (has_passphrase) payload["passphrase"] = request.passphrase->view();
  if (!half.comment().empty()) payload["comment"] = half.comment();
  return write_payload(std::move(payload));
}

// The binding contains the entry's id, its type and its owner, so the same entry in another team
// or account gets another one. A personal entry outside any workspace is bound with an empty
// workspace id.
Result<std::string> binding_of(const EncryptedEntry& entry, const std::string& user_id) {
  if (entry.teamId) return TRY(crypto::team_binding(*entry.teamId, entry.id, entry_type));
  return crypto::bind_personal_workspace(TRY(crypto::personal_binding(user_id, entry.id, entry_type)),
                                         entry.personalWorkspaceId.value_or(""));
}

}  // namespace

Task<Result<SealedKeyEntry>> seal_imported_key_entry(account::Scope& scope,
                                                     const people::TeamKeyManagerState& teams,
                                                     SealKeyRequest request, wire::ImportedKey key,
                                                     int64_t created_at) {
  auto cipher = CO_TRY(co_await EntryCipher::for_user(request.user_id, scope, teams));
  std::string label(trimmed(request.label));
  if (label.empty()) co_return fail("The key needs a label");

  // If a request has both a team and a personal workspace, the team wins.
  EncryptedEntry entry{.id = new_id()};
  if (request.team_id)
    entry.teamId = *request.team_id;
  else if (request.personal_workspace_id)
    entry.personalWorkspaceId = *request.personal_workspace_id;
  entry.payloadAad = CO_TRY(binding_of(entry, request.user_id));
  auto payload = payload_of(request, label, key, created_at);
  auto& half = key.public_key;
  // `label` is moved only now, as the payload above still needed it.
  co_return SealedKeyEntry{CO_TRY(cipher.seal(std::move(entry), as_bytes(payload))), std::move(label),
                           std::string(half.family()), half.fingerprint()};
}

}  // namespace vostel::vault::openssh
