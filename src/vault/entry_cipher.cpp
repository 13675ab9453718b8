#include "vault/entry_cipher.h"

#include <fmt/format.h>

#include "base/log.h"
#include "crypto/entry_binding.h"
#include "vault/vault_error.h"

namespace vostel::vault {
namespace {

using At = EntryFault::At;
using VaultKind = VaultError::Kind;

std::unexpected<EntryFault> fault(At at, crypto::CryptoError cause) {
  return std::unexpected(EntryFault{at, std::move(cause)});
}
std::unexpected<EntryFault> fault(At at, std::string sentence) {
  return fault(at, crypto::CryptoError{crypto::Kind::vault, std::move(sentence)});
}

/// How the vault reports each fault, in the order of EntryFault::At. Without a text of its own, the message
/// is the cause's alone.
struct Words {
  VaultKind kind;
  std::string_view before_cause;
};
constexpr Words words[] = {
    {VaultKind::Crypto, ""},
    {VaultKind::Crypto, ""},
    {VaultKind::Crypto, ""},
    {VaultKind::InvalidPayload, "Invalid CEK Base64: "},
    {VaultKind::InvalidPayload, "Invalid CEK nonce Base64: "},
    {VaultKind::InvalidPayload, "Invalid payload Base64: "},
    {VaultKind::InvalidPayload, "Invalid payload nonce Base64: "},
    {VaultKind::InvalidPayload, ""},
    {VaultKind::InvalidPayload, ""},
    {VaultKind::Crypto, ""},
    {VaultKind::VaultDecryptionFailed, ""},
};

/// Writes the log lines about the opening of one entry.
class OpeningLog {
 public:
  OpeningLog(const EncryptedEntry& entry, EntryKind kind, bool personal)
      : words_(words_of(kind)), personal_(personal) {
    auto begins = fmt::format("[{}] {}: {} {}", words_.tag, function(),
                              personal ? words_.begins : words_.begins_for_team, entry.id);
    if (!personal) begins += fmt::format(" (team: {})", *entry.teamId);
    if (kind == EntryKind::fingerprint)
      words_.log.debug("{}", begins);
    else
      words_.log.info("{}", begins);
  }
  void team_key_missing(std::string_view team) const {
    words_.log.error("[{}] {}: Team key not loaded for team {}", words_.tag, function(), team);
  }
  void decrypting() const {
    words_.log.debug("[{}] {}: Unwrapping CEK with {}", words_.tag, function(), personal_ ? "DEK" : "TEK");
    words_.log.debug("[{}] {}: Decrypting payload with CEK", words_.tag, function());
  }

 private:
  struct Words {
    Log log;
    std::string_view tag, function, function_for_team, begins, begins_for_team;
  };
  static const Words& words_of(EntryKind kind) {
    constexpr Log vault{"vostel_lib::vault::manager"};
    static constexpr Words words[] = {
        {vault, "VaultManager", "decrypt_key_payload", "decrypt_team_key_payload", "Starting for entry",
         "Starting for entry"},
        {vault, "VaultManager", "decrypt_identity_payload", "decrypt_team_identity_payload",
         "Starting for entry", "Starting for entry"},
        {Log{"vostel_lib::hosts::manager"}, "HostManager", "decrypt_host_entry", "decrypt_team_host_entry",
         "Decrypting host entry:", "Decrypting team host entry:"},
        {Log{"vostel_lib::folders::manager"}, "FolderManager", "decrypt_folder_entry",
         "decrypt_team_folder_entry", "Decrypting folder entry:", "Decrypting team folder entry:"},
        {Log{"vostel_lib::fingerprints::manager"}, "FingerprintManager", "decrypt_fingerprint_record",
         "decrypt_team_fingerprint_record", "Decrypting fingerprint", "Decrypting team fingerprint"},
    };
    return words[static_cast<size_t>(kind)];
  }
  std::string_view function() const { return personal_ ? words_.function : words_.function_for_team; }

  const Words& words_;
  bool personal_;
};

/// The type that the binding text of a team's entry contains. Hosts, folders and fingerprints all have
/// "unknown".
std::string_view type_in_binding(EntryKind kind) {
  switch (kind) {
    case EntryKind::ssh_key:
      return "ssh-key";
    case EntryKind::identity:
      return "identity";
    default:
      return "unknown";
  }
}

Result<Bytes, EntryFault> decode(std::string_view text, At at) {
  auto bytes = crypto::decode_base64(text);
  if (!bytes) return fault(at, std::move(bytes.error()));
  return std::move(*bytes);
}

Result<crypto::Nonce, EntryFault> read_nonce(ByteView bytes, std::string_view what, At at) {
  if (auto nonce = crypto::nonce_from(bytes)) return *nonce;
  return fault(at, fmt::format("Invalid {} nonce length: {} (expected 12)", what, bytes.size()));
}

Result<crypto::SealedEntry, EntryFault> decode(const EncryptedEntry& entry) {
  auto key = TRY(decode(entry.encryptedCek, At::entry_key_text));
  auto key_nonce = TRY(decode(entry.cekNonce, At::entry_key_nonce_text));
  auto payload = TRY(decode(entry.encryptedPayload, At::payload_text));
  auto payload_nonce = TRY(decode(entry.payloadNonce, At::payload_nonce_text));
  return crypto::SealedEntry{
      {std::move(key), TRY(read_nonce(key_nonce, "CEK", At::entry_key_nonce))},
      {std::move(payload), TRY(read_nonce(payload_nonce, "payload", At::payload_nonce))},
  };
}

}  // namespace

EntryFault::operator Error() const {
  if (at == At::account) return {"Please log in first.", cause.detail};
  auto& [kind, before_cause] = words[static_cast<size_t>(at)];
  bool is_sentence = cause.kind == crypto::Kind::vault;
  return VaultError{kind, std::string(before_cause) + (is_sentence ? cause.detail : cause.description())};
}

EntryCipher::EntryCipher(const account::KeyManagerState& keys, const people::TeamKeyManagerState& teams) {
  if (auto* session = keys.session()) account_ = {session->user_id, session->data_key.clone()};
  for (auto& [id, team] : teams.keys()) team_keys_.emplace(id, team.key().clone());
}

Task<Result<EntryCipher>> EntryCipher::of(account::Scope& scope, const people::TeamKeyManagerState& teams) {
  auto held = CO_TRY(co_await scope.hold());
  co_return EntryCipher(*held, teams);
}

Task<Result<EntryCipher>> EntryCipher::for_user(std::string user_id, account::Scope& scope,
                                                const people::TeamKeyManagerState& teams) {
  auto held = CO_TRY(co_await scope.hold());
  CO_TRY(held->require_user(user_id));
  co_return EntryCipher(*held, teams);
}

Result<void, EntryFault> EntryCipher::check_binding(const EncryptedEntry& entry, EntryKind kind,
                                                    bool personal) const {
  auto checked = [&]() -> Result<void, crypto::NotBound> {
    auto& text = entry.payloadAad;
    if (!personal) return crypto::check_team_binding(text, entry.id, *entry.teamId, type_in_binding(kind));
    // Fingerprints belong to no workspace, and the wrap of the entry key already ties the payload to its
    // record.
    if (kind == EntryKind::fingerprint) return {};
    if (kind == EntryKind::ssh_key || kind == EntryKind::identity)
      TRY(crypto::check_binding(text, entry.id));
    else
      TRY(crypto::check_record_binding(text, entry.id));
    return crypto::check_personal_workspace(text, entry.id, entry.personalWorkspaceId, account_->user_id);
  }();
  if (!checked) return fault(At::binding, std::move(checked.error().reason));
  return {};
}

Result<crypto::EntryOwner, EntryFault> EntryCipher::owner_of(const EncryptedEntry& entry,
                                                             bool personal) const {
  if (personal) {
    if (!account_) return fault(At::account, "Not logged in");
    return crypto::EntryOwner::personal(account_->data_key, entry.id);
  }
  auto key = team_keys_.find(*entry.teamId);
  if (key == team_keys_.end()) return fault(At::team_key, "Team key not loaded: " + *entry.teamId);
  return crypto::EntryOwner::team(key->second);
}

Result<crypto::OpenedEntry, EntryFault> EntryCipher::open(const EncryptedEntry& entry, EntryKind kind) const {
  // A folder with an empty team id belongs to a team that doesn't exist. All other entries are then personal.
  bool personal = kind == EntryKind::folder ? !entry.teamId : entry.is_personal();
  OpeningLog log(entry, kind, personal);
  if (personal && !account_) return fault(At::account, "Not logged in");
  TRY(check_binding(entry, kind, personal));
  auto owner = owner_of(entry, personal);
  if (!owner) {
    if (owner.error().at == At::team_key) log.team_key_missing(*entry.teamId);
    return std::unexpected(std::move(owner.error()));
  }
  log.decrypting();
  auto opened = crypto::open_entry(TRY(decode(entry)), entry.payloadAad, *owner);
  if (opened) return std::move(*opened);
  auto& [at, cause] = opened.error();
  return fault(at == crypto::EntryError::At::key ? At::entry_key : At::payload, std::move(cause));
}

Result<EncryptedEntry, EntryFault> EntryCipher::seal(EncryptedEntry entry, ByteView payload) const {
  auto sealed = crypto::seal_entry(payload, entry.payloadAad, TRY(owner_of(entry, entry.is_personal())));
  if (!sealed) return fault(At::entry_key, std::move(sealed.error()));
  static_cast<crypto::SealedFields&>(entry) = crypto::to_fields(*sealed, std::move(entry.payloadAad));
  return entry;
}

Result<EncryptedEntry, EntryFault> EntryCipher::seal_again(EncryptedEntry entry, ByteView payload) const {
  auto wrapped = TRY(decode(entry.encryptedCek, At::entry_key_text));
  auto nonce = TRY(decode(entry.cekNonce, At::entry_key_nonce_text));
  auto owner = TRY(owner_of(entry, entry.is_personal()));
  auto key = owner.unwrap({std::move(wrapped), TRY(read_nonce(nonce, "CEK", At::entry_key_nonce))});
  if (!key) return fault(At::entry_key, std::move(key.error()));
  auto sealed = crypto::to_text(crypto::seal(payload, *key, entry.payloadAad));
  entry.encryptedPayload = std::move(sealed.ciphertext);
  entry.payloadNonce = std::move(sealed.nonce);
  return entry;
}

}  // namespace vostel::vault
