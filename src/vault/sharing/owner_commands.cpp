/*
 * Lets an entry's owner sign share lists and seal the entry's key for recipients. An entry's lists
 * are numbered by "seq"; the cache keeps the number of the latest noted list, and a row for each
 * owner's wrap that a list has named. remember() checks a new list against both before it is
 * signed. share_sign_list signs a list that the caller wrote, while share_seal_for_recipient and
 * share_rewrap build the next one from the current signed list. Signing doesn't raise the
 * remembered number; only share_note_list does.
 */
#include "base/log.h"
#include "cache/cache.h"
#include "cache/metadata.h"
#include "crypto/entry_seal.h"
#include "people/teams/person_check.h"
#include "vault/sharing/command_groups.h"
#include "vault/sharing/entry_share.h"
#include "vault/sharing/share_list.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::sharing::commands"};

using people::PersonCheck, people::ServedKey;

struct NoteShareListInput {
  static constexpr bool refuses_unknown_keys = true;
  std::string expectedUserId;
  SignedList list;
};
BOOST_DESCRIBE_STRUCT(NoteShareListInput, (), (expectedUserId, list))

struct SignShareListInput {
  static constexpr bool refuses_unknown_keys = true;
  std::string expectedUserId, list;
  // Without it, read_previous() is skipped, and only the remembered number limits which "seq" can
  // be signed.
  std::optional<SignedList> previous;
};
BOOST_DESCRIBE_STRUCT(SignShareListInput, (), (expectedUserId, list, previous))

/// An entry of this account that is shared, with the owner's own wrap of its key.
struct SharedEntryInput {
  std::string expectedUserId, entryId;
  record::TextOf<PortableKind> entryType;
  // Two sealed keys with their nonces, both under the account's data key: the entry's key, and the
  // private exchange key that shares are sealed with.
  std::string encryptedCek, cekNonce, ownerEncryptedPrivateKey, ownerPrivateKeyNonce;
  // The signed list that the next one is built from. It must be this account's and about this
  // entry.
  SignedList currentList;
  std::vector<std::string> liveInvitationIds;
};
BOOST_DESCRIBE_STRUCT(SharedEntryInput, (),
                      (expectedUserId, entryId, entryType, encryptedCek, cekNonce, ownerEncryptedPrivateKey,
                       ownerPrivateKeyNonce, currentList, liveInvitationIds))

struct SealForRecipientInput : SharedEntryInput {
  static constexpr std::string_view field_order[] = {"expectedUserId",
                                                     "entryId",
                                                     "entryType",
                                                     "encryptedCek",
                                                     "cekNonce",
                                                     "ownerEncryptedPrivateKey",
                                                     "ownerPrivateKeyNonce",
                                                     "recipientUserId",
                                                     "invitationId",
                                                     "recipientEmail",
                                                     "recipientPublicKey",
                                                     "recipientSignedKeyList",
                                                     "recipientKeyTransparency"};
  static constexpr bool refuses_unknown_keys = true;
  // The address enters the list only as share_address_hash().
  std::string recipientUserId, invitationId, recipientEmail, recipientPublicKey;
  // This and the next member go to PersonCheck::confirm(), together with the public key that they
  // should confirm.
  std::optional<crypto::SignedKeyList> recipientSignedKeyList;
  std::optional<people::KeyTransparencyLookup> recipientKeyTransparency;
};
BOOST_DESCRIBE_STRUCT(SealForRecipientInput, (SharedEntryInput),
                      (recipientUserId, invitationId, recipientEmail, recipientPublicKey,
                       recipientSignedKeyList, recipientKeyTransparency))

struct SealForRecipientResult {
  // The list's own generation, unchanged, as another recipient doesn't give the entry a new key.
  uint32_t generation;
  std::string wrappedCek, wrappedCekNonce, recipientKeyHash;
  SignedList shareList;
};
BOOST_DESCRIBE_STRUCT(SealForRecipientResult, (),
                      (generation, wrappedCek, wrappedCekNonce, recipientKeyHash, shareList))

struct RewrapRecipient {
  static constexpr bool refuses_unknown_keys = true;
  // Returned as it came, so that the caller can match wraps to recipients although some may be
  // left out.
  std::string shareId, userId, publicKey;
  std::optional<crypto::SignedKeyList> signedKeyList;
  std::optional<people::KeyTransparencyLookup> keyTransparency;
};
BOOST_DESCRIBE_STRUCT(RewrapRecipient, (), (shareId, userId, publicKey, signedKeyList, keyTransparency))

struct RewrapInput : SharedEntryInput {
  static constexpr std::string_view field_order[] = {
      "expectedUserId",       "entryId",     "entryType",
      "encryptedCek",         "cekNonce",    "ownerEncryptedPrivateKey",
      "ownerPrivateKeyNonce", "currentList", "recipients"};
  static constexpr bool refuses_unknown_keys = true;
  std::vector<RewrapRecipient> recipients;
};
BOOST_DESCRIBE_STRUCT(RewrapInput, (SharedEntryInput), (recipients))

struct RecipientWrap {
  std::string shareId, wrappedCek, wrappedCekNonce, recipientKeyHash;
};
BOOST_DESCRIBE_STRUCT(RecipientWrap, (), (shareId, wrappedCek, wrappedCekNonce, recipientKeyHash))

struct RewrapResult {
  // The generation before the rewrap. The wraps and the new list carry one more: 3 here means 4
  // there.
  uint32_t expectedGeneration;
  // May be shorter than the input's recipients, even empty.
  std::vector<RecipientWrap> wraps;
  SignedList shareList;
};
BOOST_DESCRIBE_STRUCT(RewrapResult, (), (expectedGeneration, wraps, shareList))

/// What this device must check and remember about a new version of a share list: the version it follows, and
/// which of the owner's wraps of the entry's key signed lists have already named.
struct ListStep {
  // The row in which share_note_list keeps the latest number.
  std::string seq_row;
  uint32_t follows;                      ///< the number of the list before the new one
  std::vector<std::string> named_wraps;  ///< rows
  std::optional<std::string> new_wrap;   ///< the row of a wrap that no earlier list may have named
};

/// Fails if a later list than the one to follow was seen. Otherwise remembers the wraps.
Task<Result<void>> remember(cache::Cache& cache, ListStep step) {
  // A refusal comes back as a value, which keeps it apart from an error of the cache itself. Both
  // checks come before the writes, so a refused step leaves no rows behind.
  auto refusal = CO_TRY(co_await cache.use(
      [step = std::move(step)](cache::Database& db) -> cache::CacheResult<std::optional<std::string>> {
        // A missing row counts as 0. If list 5 was noted, a step that follows 5 or 6 passes, and
        // one that follows 4 is refused. A higher number is fine, as this device may not have
        // noted the latest list.
        if (TRY(cache::read_metadata<uint64_t>(db, step.seq_row)).value_or(0) > step.follows)
          return "An older share list than this account saw";
        // The row's presence alone decides, whatever its value.
        if (step.new_wrap && TRY(cache::read_metadata<uint8_t>(db, *step.new_wrap)))
          return "This key of the entry was shared before; it is not wrapped again";
        for (auto& row : step.named_wraps) TRY(cache::raise_metadata<uint8_t>(db, row, 1));
        return std::nullopt;
      }));
  if (refusal) co_return fail(std::move(*refusal));
  co_return Result<void>();
}

/// The rows of the wraps that lists name.
Result<std::vector<std::string>> wrap_rows(const std::string& owner_id, const std::string& entry_id,
                                           std::initializer_list<const ShareList*> lists) {
  std::vector<std::string> rows;
  // A null pointer stands for a list that doesn't exist, such as the one before the first. A list
  // without "ownerWrapHash" adds no row.
  for (auto* list : lists)
    if (auto wrap = list ? list->text("ownerWrapHash") : std::nullopt)
      rows.push_back(TRY(share_wrap_listed_key(owner_id, entry_id, *wrap)));
  return rows;
}

/// Reads the previous list that a new one claims to follow.
Result<ShareList> read_previous(const SignedList& previous, const ShareList& next, std::string_view own_key) {
  // The signature is checked before the text is parsed, so the numbers below come from a list that
  // this account signed.
  if (!verify_share_list_signature(own_key, previous))
    return fail("The previous share list is not this account's");
  auto list = TRY(ShareList::parse(previous.list));
  // Numbers must be adjacent: 4 may be followed by 5, but not by 6. Two lists that both lack an
  // "entryId" pass this comparison; share_sign_list refuses that case afterwards.
  if (list.text("entryId") != next.text("entryId") || TRY(list.seq()) + 1 != TRY(next.seq()))
    return fail("The share list does not follow the previous one");
  return list;
}

Task<Result<SignedList>> share_sign_list(account::Scope& scope, cache::Cache& cache,
                                         SignShareListInput input) {
  auto& own_id = input.expectedUserId;
  auto owner = CO_TRY(co_await load_owner_keys(scope, own_id));
  auto list = CO_TRY(ShareList::parse(input.list));
  if (!list.has("ownerId", own_id)) co_return fail("A share list of another account");
  auto seq = CO_TRY(list.seq());
  std::optional<ShareList> previous;
  if (input.previous) previous = CO_TRY(read_previous(*input.previous, list, owner.public_key()));
  auto entry_id = list.text("entryId");
  if (!entry_id) co_return fail("A share list names its entry");

  // List 7 follows 6, so it is refused once 7 itself has been noted, but can be signed again until
  // then. new_wrap stays unset because successive lists may name the same wrap. The rows are
  // written before the signature is made, so no signed list leaves here with a wrap that isn't
  // remembered.
  CO_TRY(co_await remember(cache, {.seq_row = CO_TRY(share_seq_key(own_id, *entry_id)),
                                   .follows = seq - 1,
                                   .named_wraps = CO_TRY(wrap_rows(
                                       own_id, *entry_id, {&list, previous ? &*previous : nullptr}))}));
  // Signs the caller's exact text, not one written anew from the parsed list, as the signature
  // must match the text that is returned.
  auto signature = sign_share_list(owner.signing_key, input.list);
  co_return SignedList{std::move(input.list), std::move(signature)};
}

/// Remembers a list as the latest one. Older ones are rejected from now on.
Task<Result<void>> share_note_list(account::Scope& scope, cache::Cache& cache, NoteShareListInput input) {
  auto owner = CO_TRY(co_await load_owner_keys(scope, input.expectedUserId));
  // Without this check, a high number in a list that the account never signed would block its own
  // later lists.
  if (!verify_share_list_signature(owner.public_key(), input.list))
    co_return fail("The share list is not this account's");
  auto list = CO_TRY(ShareList::parse(input.list.list));
  if (!list.has("ownerId", input.expectedUserId)) co_return fail("A share list of another account");
  auto entry_id = list.text("entryId");
  if (!entry_id) co_return fail("A share list names its entry");
  auto number = list.number("seq");
  if (!number) co_return fail("A share list has a number");
  // This is the row that remember() compares with `follows`.
  auto row = CO_TRY(share_seq_key(input.expectedUserId, *entry_id));
  CO_TRY(co_await cache.use([row = std::move(row), number = *number](cache::Database& db) {
    return cache::raise_metadata<uint64_t>(db, row, number);
  }));
  co_return Result<void>();
}

// Opens the owner's wrap as that of a personal entry with this id, under the account's data key.
// Text that can't be decoded fails first, with a message that says which of the two parts was
// wrong.
Result<crypto::Key32> open_entry_key(const SharedEntryInput& entry, const crypto::Key32& data_key) {
  auto wrapped = crypto::from_text({entry.encryptedCek, entry.cekNonce});
  if (!wrapped)
    return fail(wrapped.error() == crypto::SealedTextFault::ciphertext_encoding ? "Invalid CEK"
                                                                                : "Invalid CEK nonce");
  return TRY(crypto::EntryOwner::personal(data_key, entry.entryId).unwrap(*wrapped));
}

Task<Result<SealForRecipientResult>> share_seal_for_recipient(account::Scope& scope, cache::Cache& cache,
                                                              PersonCheck& people,
                                                              SealForRecipientInput input) {
  auto& own_id = input.expectedUserId;
  auto owner = CO_TRY(co_await load_owner_keys(scope, own_id));
  auto list = CO_TRY(read_own_list(input.currentList, owner.public_key(), own_id, input.entryId));
  // The wrap must be the one that the signed list names. Otherwise the recipient could get a key
  // that doesn't belong to the list's generation.
  if (!list.has("ownerWrapHash", owner_wrap_hash(input.encryptedCek, input.cekNonce)))
    co_return fail("The share list names another key of the entry");
  auto generation = CO_TRY(list.generation()), seq = CO_TRY(list.seq());
  // `follows` is the current list's number because the new list gets the next one. With a current
  // list 4, this fails if 5 was already noted.
  CO_TRY(co_await remember(cache, {.seq_row = CO_TRY(share_seq_key(own_id, input.entryId)),
                                   .follows = seq,
                                   .named_wraps = CO_TRY(wrap_rows(own_id, input.entryId, {&list}))}));
  list.keep_invitations(input.liveInvitationIds);
  CO_TRY(list.name_recipient(input.invitationId, input.recipientUserId,
                             share_address_hash(input.recipientEmail)));
  // Only the number moves on here. "generation" and "ownerWrapHash" stay, since the entry keeps
  // its key.
  list.set("seq", seq + 1);

  // The recipient's key is confirmed before any private key is opened. An error ends the command,
  // unlike in share_rewrap, as there is only this one recipient.
  auto answer =
      CO_TRY(co_await people.confirm(own_id,
                                     {input.recipientUserId, std::move(input.recipientSignedKeyList),
                                      std::move(input.recipientKeyTransparency)},
                                     {ServedKey::Kind::x25519, input.recipientPublicKey}));
  if (!people::is_in_log(answer)) co_return not_confirmed();
  // The wait above may be long, and `owner` holds copies that still work after the key manager's
  // lock is released. The scope is therefore checked again before they are used.
  CO_TRY(scope.require_open());

  auto entry_key = CO_TRY(open_entry_key(input, owner.data_key));
  auto own_key = CO_TRY(crypto::open_exchange_key(
      {input.ownerEncryptedPrivateKey, input.ownerPrivateKeyNonce}, owner.data_key));
  auto share =
      CO_TRY(seal_entry_share(entry_key, own_key, input.recipientPublicKey,
                              {own_id, input.recipientUserId, input.entryId, input.entryType, generation}));
  // Written once, so that the signature covers exactly the text that is returned.
  auto text = list.to_text();
  auto signature = sign_share_list(owner.signing_key, text);
  co_return SealForRecipientResult{generation,
                                   std::move(share.wrappedCek),
                                   std::move(share.wrappedCekNonce),
                                   std::move(share.recipientKeyHash),
                                   {std::move(text), std::move(signature)}};
}

/// Seals an entry's new key for everyone it is shared with. Recipients whose key can't be confirmed now stay
/// in the list and get it later.
Task<Result<RewrapResult>> share_rewrap(account::Scope& scope, cache::Cache& cache, PersonCheck& people,
                                        RewrapInput input) {
  auto& own_id = input.expectedUserId;
  auto owner = CO_TRY(co_await load_owner_keys(scope, own_id));
  auto list = CO_TRY(read_own_list(input.currentList, owner.public_key(), own_id, input.entryId));
  auto seq = CO_TRY(list.seq()), generation = CO_TRY(list.generation());
  auto seq_row = CO_TRY(share_seq_key(own_id, input.entryId));
  // The input already carries the entry's new key, wrapped by the owner, while currentList still
  // describes the former one.
  auto new_wrap = owner_wrap_hash(input.encryptedCek, input.cekNonce);
  auto new_wrap_row = CO_TRY(share_wrap_listed_key(own_id, input.entryId, new_wrap));
  // Remembers the current list's wraps first: it may already name the new one, which must then be rejected.
  CO_TRY(co_await remember(cache,
                           {seq_row, seq, CO_TRY(wrap_rows(own_id, input.entryId, {&list})), std::nullopt}));
  // Only checks that the new wrap was never named, and writes nothing. Its row is stored after the
  // loop, so a rewrap that fails before then can be repeated with the same wrap.
  CO_TRY(co_await remember(cache, {seq_row, seq, {}, new_wrap_row}));

  list.keep_invitations(input.liveInvitationIds);
  auto entry_key = CO_TRY(open_entry_key(input, owner.data_key));
  auto own_key = CO_TRY(crypto::open_exchange_key(
      {input.ownerEncryptedPrivateKey, input.ownerPrivateKeyNonce}, owner.data_key));
  RewrapResult result{.expectedGeneration = generation};
  auto listed = list.recipients();
  for (auto& recipient : input.recipients) {
    // Only people whom the signed list names get the key; others in the input are passed over
    // without an error.
    if (std::ranges::find(listed, recipient.userId) == listed.end()) continue;
    // The result isn't unwrapped with CO_TRY: a failed lookup counts as unconfirmed and must not
    // end the loop. can_share_with() below tries the key beforehand for the same reason, as an
    // error from seal_entry_share() would end the whole command.
    auto answer = co_await people.confirm(
        own_id, {recipient.userId, std::move(recipient.signedKeyList), std::move(recipient.keyTransparency)},
        {ServedKey::Kind::x25519, recipient.publicKey});
    // One recipient's unusable key must not keep the entry's former key in use for everyone.
    if (!answer || !people::is_in_log(*answer) || !can_share_with(own_key, recipient.publicKey)) {
      log.warn("[Sharing] share_rewrap: a recipient's key is not confirmed now; it waits");
      continue;
    }
    // Sealed for the generation that the new list will state, not for the current one.
    auto share =
        CO_TRY(seal_entry_share(entry_key, own_key, recipient.publicKey,
                                {own_id, recipient.userId, input.entryId, input.entryType, generation + 1}));
    result.wraps.push_back({std::move(recipient.shareId), std::move(share.wrappedCek),
                            std::move(share.wrappedCekNonce), std::move(share.recipientKeyHash)});
  }
  // Each confirmation may have waited, so the scope is checked once more before the new list is
  // remembered and signed.
  CO_TRY(scope.require_open());

  // These three change together, as the new key, its generation and the list that names them
  // belong to one step. Generation 3 in list 8 becomes generation 4 in list 9, with the hash of
  // the new wrap.
  list.set("generation", generation + 1);
  list.set("seq", seq + 1);
  list.set("ownerWrapHash", json::string(new_wrap));
  // Repeats both checks and then records the new wrap in the same step, so another rewrap with
  // this wrap that finished during the loop is noticed here. From now on the wrap counts as used,
  // even if the caller never stores the result; a further attempt needs a new one.
  CO_TRY(co_await remember(cache, {seq_row, seq, {new_wrap_row}, new_wrap_row}));
  result.shareList.list = list.to_text();
  result.shareList.signature = sign_share_list(owner.signing_key, result.shareList.list);
  co_return result;
}

}  // namespace

void add_owner_commands(bridge::Commands& commands) {
  commands.add("share_sign_list", bridge::main_window, share_sign_list, {"input"});
  commands.add("share_note_list", bridge::main_window, share_note_list, {"input"});
  commands.add("share_seal_for_recipient", bridge::main_window, share_seal_for_recipient, {"input"});
  commands.add("share_rewrap", bridge::main_window, share_rewrap, {"input"});

  // Only failures of these commands are logged here, with the command's name and the error but
  // nothing from the input.
  commands.add_error_log(log, "[Sharing] {command}: {error}",
                         {"share_sign_list", "share_note_list", "share_seal_for_recipient", "share_rewrap"});
}

}  // namespace vostel::vault
