/*
 * Takes in vault entries that another account shares with this one, through two bridge commands.
 * share_open_received checks an offered entry key against the owner's logged keys and signatures,
 * opens it with this account's exchange key and returns it sealed under the account's data key.
 * share_load_entry takes a key sealed that way, opens the payload with it and puts the entry into
 * the host or the vault manager. Both pass owner, entry id, generation and a state made from the
 * payload fields to the sealing, so the values of the two calls have to agree. The cache keeps the
 * generation that older keys are measured against.
 */
#include "base/encoding.h"
#include "base/log.h"
#include "cache/cache.h"
#include "cache/metadata.h"
#include "crypto/entry_binding.h"
#include "people/teams/person_check.h"
#include "vault/host_info.h"
#include "vault/host_manager.h"
#include "vault/sharing/command_groups.h"
#include "vault/sharing/entry_share.h"
#include "vault/sharing/share_list.h"
#include "vault/summary.h"
#include "vault/vault_manager.h"

namespace vostel::vault {
namespace {

using people::PersonCheck, people::ServedKey;

/// An entry as its owner signed it.
struct SignedEntryState : crypto::SealedFields {
  static constexpr std::string_view field_order[] = {"entryId", "cekVersion"};
  std::string entryId, cekVersion, signature;
};
BOOST_DESCRIBE_STRUCT(SignedEntryState, (crypto::SealedFields), (entryId, cekVersion, signature))

struct OpenReceivedInput {
  static constexpr bool refuses_unknown_keys = true;
  // The share has to be for expectedUserId: the owner's list must name it as a recipient, and the
  // session is asked for this user before its data key is used.
  std::string expectedUserId, ownerId, entryId;
  record::TextOf<PortableKind> entryType;
  uint32_t generation;
  // These open in two steps: the data key opens the recipient's private key, which together with
  // ownerPublicKey opens wrappedCek.
  std::string wrappedCek, wrappedCekNonce, recipientEncryptedPrivateKey, recipientPrivateKeyNonce,
      ownerPublicKey, ownerSigningPublicKey;
  std::optional<crypto::SignedKeyList> ownerSignedKeyList;
  std::optional<people::KeyTransparencyLookup> ownerKeyTransparency;
  SignedList shareList;
  SignedEntryState entry;
};
BOOST_DESCRIBE_STRUCT(OpenReceivedInput, (),
                      (expectedUserId, ownerId, entryId, entryType, generation, wrappedCek, wrappedCekNonce,
                       recipientEncryptedPrivateKey, recipientPrivateKeyNonce, ownerPublicKey,
                       ownerSigningPublicKey, ownerSignedKeyList, ownerKeyTransparency, shareList, entry))

/// The entry's key as this account keeps it from now on.
struct ReceivedCek {
  // Sealed under this account's data key, unlike the field of the same name in SignedEntryState,
  // which is the owner's own wrap.
  std::string encryptedCek, cekNonce;
};
BOOST_DESCRIBE_STRUCT(ReceivedCek, (), (encryptedCek, cekNonce))

struct LoadSharedInput : crypto::SealedFields {
  static constexpr std::string_view field_order[] = {"expectedUserId", "ownerId", "entryId", "entryType",
                                                     "generation"};
  static constexpr bool refuses_unknown_keys = true;
  std::string expectedUserId, ownerId, entryId;
  record::TextOf<PortableKind> entryType;
  uint32_t generation;
  std::optional<std::string> personalWorkspaceId;
};
BOOST_DESCRIBE_STRUCT(LoadSharedInput, (crypto::SealedFields),
                      (expectedUserId, ownerId, entryId, entryType, generation, personalWorkspaceId))

Task<Result<void>> confirm_owner(PersonCheck& people, const OpenReceivedInput& input) {
  people::ServedPerson owner{input.ownerId, input.ownerSignedKeyList, input.ownerKeyTransparency};
  // Both keys have to be in the log, since check_share relies on the signing key and receive on
  // the exchange key. An answer that arrives without error but doesn't place the key in the log is
  // refused as well.
  for (auto& key : {ServedKey{ServedKey::Kind::x25519, input.ownerPublicKey},
                    ServedKey{ServedKey::Kind::signing, input.ownerSigningPublicKey}}) {
    auto answer = CO_TRY(co_await people.confirm(input.expectedUserId, owner, key));
    if (!people::is_in_log(answer)) co_return not_confirmed();
  }
  co_return Result<void>();
}

/// Checks that the owner has signed that this account gets this key of this entry.
Result<void> check_share(const OpenReceivedInput& input) {
  // The signing key is itself just a field of the input, so these checks mean something only after
  // confirm_owner has accepted it. The list's signature is verified before the list is parsed.
  auto& entry = input.entry;
  if (!verify_share_list_signature(input.ownerSigningPublicKey, input.shareList))
    return fail("The share list is not the owner's");
  auto list = TRY(ShareList::parse(input.shareList.list));
  auto recipients = list.recipients();
  // A valid signature only shows that the owner made some list. It must also be about this entry,
  // generation and recipient: a list signed for generation 3 doesn't vouch for an input that says
  // 4.
  if (!list.has("ownerId", input.ownerId) || !list.has("entryId", input.entryId) ||
      list.number("generation") != input.generation ||
      std::ranges::find(recipients, input.expectedUserId) == recipients.end())
    return fail("The owner's share list does not name this account");
  // The list refers to the owner's wrap of the entry key by its hash, which ties the signed list
  // to the signed entry that came with it.
  if (!list.has("ownerWrapHash", owner_wrap_hash(entry.encryptedCek, entry.cekNonce)))
    return fail("The shared entry is not the one the owner's list names");
  // The owner's id isn't a field of the signed entry, so it is taken from the input, where the
  // list has already confirmed it.
  if (entry.entryId != input.entryId ||
      !crypto::is_signed_by(input.ownerSigningPublicKey,
                            {entry.entryId, input.ownerId, entry.cekVersion, entry.encryptedCek,
                             entry.cekNonce, entry.encryptedPayload, entry.payloadNonce, entry.payloadAad},
                            entry.signature))
    return fail("The shared entry is not signed by its owner");
  return {};
}

/// Opens a key that was sealed for this account, and seals it for storing.
Result<ReceivedCek> receive(const OpenReceivedInput& input, const crypto::Key32& data_key) {
  auto own_key = TRY(crypto::open_exchange_key(
      {input.recipientEncryptedPrivateKey, input.recipientPrivateKeyNonce}, data_key));
  auto entry_key = TRY(open_entry_share(
      {input.wrappedCek, input.wrappedCekNonce}, own_key, input.ownerPublicKey,
      {input.ownerId, input.expectedUserId, input.entryId, input.entryType, input.generation}));
  auto& entry = input.entry;
  // Computed from the payload as it was signed. share_load_entry computes it again from the
  // payload it is given, which ties the stored key to that payload.
  auto state = received_key_state(entry.encryptedPayload, entry.payloadNonce, entry.payloadAad);
  auto [ciphertext, nonce] = crypto::to_text(TRY(seal_received_key(
      entry_key, data_key, {input.ownerId, input.entryId, input.generation, std::move(state)})));
  return ReceivedCek{std::move(ciphertext), std::move(nonce)};
}

// Refuses old generations first, then confirms the owner's keys, then the signatures, and touches
// the account's own keys only when all of that has passed.
Task<Result<ReceivedCek>> share_open_received(account::Scope& scope, cache::Cache& cache, PersonCheck& people,
                                              OpenReceivedInput input) {
  auto row = CO_TRY(share_generation_key(input.expectedUserId, input.ownerId, input.entryId));
  auto seen = CO_TRY(
      co_await cache.use([row](cache::Database& db) { return cache::read_metadata<uint32_t>(db, row); }));
  // With 5 stored, generation 4 is refused, but 5 passes, so the same share can be opened again.
  if (seen > input.generation) co_return fail("An older key of a shared entry than this account saw");
  CO_TRY(co_await confirm_owner(people, input));
  CO_TRY(check_share(input));

  // Declared outside the block so that the result outlives the hold on the account, which ends
  // before the cache is awaited.
  std::optional<ReceivedCek> received;
  {
    auto held = CO_TRY(co_await scope.hold());
    received = CO_TRY(receive(input, CO_TRY(held->require_user(input.expectedUserId))->data_key));
  }
  // Stored only after the key has opened, so a share that fails can't block later ones by its high
  // generation. If storing fails, the key isn't returned.
  CO_TRY(co_await cache.use([row, generation = input.generation](cache::Database& db) {
    return cache::raise_metadata<uint32_t>(db, row, generation);
  }));
  co_return std::move(*received);
}

std::unexpected<Error> refuse(VaultError::Kind kind, std::string reason) {
  return fail(VaultError{kind, std::move(reason)}.description());
}

// Looks at the associated data alone, without any key. The first check that fails decides the
// reason.
Result<void, crypto::NotBound> check_binding_of(const LoadSharedInput& input) {
  TRY(crypto::check_owner(input.payloadAad, input.ownerId));
  TRY(crypto::check_record_binding(input.payloadAad, input.entryId));
  return crypto::check_personal_workspace(input.payloadAad, input.entryId, input.personalWorkspaceId,
                                          input.ownerId);
}

/// Opens the payload of an entry that its owner has sealed, after checking that it belongs to this record.
Result<SecretBytes> open_shared_payload(const LoadSharedInput& input, const crypto::Key32& entry_key) {
  // The same payloadAad goes to crypto::open below, so what is checked here as plain text is also
  // authenticated by the decryption.
  auto bound = check_binding_of(input);
  if (!bound) return refuse(VaultError::Kind::Crypto, bound.error().reason);
  auto sealed = crypto::from_text({input.encryptedPayload, input.payloadNonce});
  if (!sealed && sealed.error() == crypto::SealedTextFault::ciphertext_encoding)
    return refuse(VaultError::Kind::InvalidPayload,
                  fmt::format("Invalid payload Base64: {}", crypto::base64_fault));
  // Any other fault of from_text is reported as one of the nonce.
  if (!sealed) return refuse(VaultError::Kind::InvalidPayload, "Invalid payload nonce");
  auto payload = crypto::open(*sealed, entry_key, input.payloadAad);
  if (!payload) return refuse(VaultError::Kind::VaultDecryptionFailed, payload.error().description());
  return std::move(*payload);
}

template <class T>
Result<T> in_detail(Result<T, VaultError> result) {
  if (!result) return fail(result.error().description());
  return std::move(*result);
}

/// Checks that a shared entry doesn't replace the account's own entry, or one from a third person.
Result<void> require_same_vault(bool is_held, const std::optional<std::string>& held_vault,
                                const std::string& vault) {
  // is_held is needed because an empty held_vault can mean two things: no such entry, or one
  // without a vault id. For the vault "shared:u1", a held entry of "shared:u1" may be loaded
  // again, while one without a vault id is refused.
  if (is_held && held_vault != vault)
    return fail("An entry with this id is already loaded from another vault");
  return {};
}

/// Opens an entry that another account shares, so that it can be used like the account's own.
Task<Result<json::value>> share_load_entry(account::Scope& scope, VaultManagerState& vault,
                                           HostManagerState& hosts, LoadSharedInput input) {
  // Kept outside the block, so the payload is opened and parsed after the hold on the account has
  // ended.
  std::optional<crypto::Key32> entry_key;
  {
    auto held = CO_TRY(co_await scope.hold());
    auto* session = CO_TRY(held->require_user(input.expectedUserId));
    auto wrapped = crypto::from_text({input.encryptedCek, input.cekNonce});
    if (!wrapped)
      co_return fail(wrapped.error() == crypto::SealedTextFault::ciphertext_encoding ? "Invalid CEK"
                                                                                     : "Invalid CEK nonce");
    auto state = received_key_state(input.encryptedPayload, input.payloadNonce, input.payloadAad);
    entry_key = CO_TRY(open_received_key(*wrapped, session->data_key,
                                         {input.ownerId, input.entryId, input.generation, std::move(state)}));
  }
  auto payload = CO_TRY(open_shared_payload(input, *entry_key));
  // Stands in the place of a team id, so entries of different owners count as different vaults.
  auto from = "shared:" + input.ownerId;

  if (input.entryType == "host") {
    auto held = hosts.find(input.entryId);
    CO_TRY(require_same_vault(held != nullptr, held ? held->teamId : std::nullopt, from));
    auto host = CO_TRY(in_detail(parse_ssh_host_payload(payload)));
    host.teamId = std::move(from);
    // Built before the host is moved into the manager, and returned only if loading succeeds.
    auto summary = record::to_json(build_host_summary(host, input.entryId));
    CO_TRY(hosts.load_host(input.entryId, std::move(host)));
    co_return summary;
  }
  auto* held = vault.entry(input.entryId);
  CO_TRY(require_same_vault(held, held ? held->team_id : std::nullopt, from));
  if (!is_portable(input.entryType)) co_return fail("Not an entry kind that is shared");
  // The seal is the hash of the encrypted payload's text as received, not of its decoded bytes.
  HeldEntry entry{
      .team_id = std::move(from),
      .payload = std::make_shared<DecryptedPayload>(CO_TRY(in_detail(parse_shared_payload(payload)))),
      .seal = crypto::sha256(as_bytes(input.encryptedPayload))};
  auto summary = record::to_json(build_entry_summary(input.entryId, *entry.payload));
  CO_TRY(vault.load_entry(input.entryId, std::move(entry)));
  co_return summary;
}

}  // namespace

// Opening a received key is limited to the main window, while loading an entry is open to all
// windows.
void add_recipient_commands(bridge::Commands& commands) {
  commands.add("share_open_received", bridge::main_window, share_open_received, {"input"});
  commands.add("share_load_entry", bridge::all_windows, share_load_entry, {"input"});

  commands.add_error_log(Log{"vostel_lib::sharing::commands"}, "[Sharing] {command}: {error}",
                         {"share_open_received", "share_load_entry"});
}

}  // namespace vostel::vault
