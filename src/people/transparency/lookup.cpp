/*
 * Decides whether a key that the server has sent for a person may be used, by comparing the
 * person's signed list with the log's answer. verify_lookup_proof() first ties the served key to
 * the list, then has verify_lookup_answer() check the epoch and the tree proofs, and only then
 * compares the list with the newest revision. What the device has seen before comes in through
 * PersonSeen. Nothing is stored here, so callers must save new revisions and promises themselves.
 */
#include "people/transparency/lookup.h"

#include "base/encoding.h"
#include "base/log.h"
#include "people/transparency/log_tree.h"
#include "people/transparency/promises.h"

namespace vostel::people {
namespace {

constexpr Log log{"vostel_lib::kt::lookup"};

/// The error is the reason.
Result<void> verify_lookup_answer(const KeyTransparencyLookup& answer, std::string_view account,
                                  const std::optional<cache::VersionPin>& seen, const LogContext& context) {
  if (answer.formatVersion != 1) return fail("format version");
  TRY(verify_lookup_epoch(answer.epoch, context));
  // The tree proof only notices a revision number that goes back. This catches the same number
  // with another text, provided that a digest was stored with it.
  if (seen && seen->hash && answer.newest && answer.newest->revision == seen->version &&
      crypto::sha256(as_bytes(answer.newest->value)) != *seen->hash)
    return fail("the log changed a revision used before");

  auto root = from_hex(answer.epoch.rootHash).and_then(exactly<32>);
  if (!root) return fail("root");
  auto proof = from_hex(answer.vrfProof);
  if (!proof) return fail("vrf proof");
  // The proof only points into `answer` and doesn't copy the revision or the absence path, so
  // `answer` must outlive this call.
  TRY(check_revision_proof(
      context.key_log.vrf_public_key, log_label(account),
      {*root, std::move(*proof), answer.newest ? &*answer.newest : nullptr, answer.nextAbsence},
      seen ? std::optional(seen->version) : std::nullopt));
  return {};
}

}  // namespace

bool ServedKey::is_listed_in(const crypto::CheckedKeyList& list) const {
  // Compares the decoded bytes with the one key listed for this purpose. A signing key served as
  // an exchange key therefore doesn't match.
  return from_base64(key).and_then(exactly<32>) ==
         (kind == Kind::signing ? list.signing_key : list.exchange_key);
}

cache::VersionPin seen_record_of(uint32_t revision, std::string_view text) {
  return {revision, crypto::sha256(as_bytes(text))};
}

Result<KeyConfirmation> verify_lookup_proof(const ServedPerson& person, const ServedKey& served,
                                            const PersonSeen& seen, const LogContext& context) {
  // Keeps the user's message the same for each refusal, while the specific reason goes to the log
  // file and the error's detail.
  auto refuse = [&](std::string_view reason) {
    log.warn("[KT] refused the keys of {}: {}", person.userId, reason);
    return fail(
        "vostel could not confirm this person's keys in the server's key transparency log, so nothing was "
        "done with them. Try again later; if it keeps happening, ask them to open vostel once.",
        std::string(reason));
  };

  auto& list = person.signedKeyList;
  if (list) {
    auto keys = crypto::parse_signed_key_list(*list, person.userId);
    if (!keys) return refuse("list");
    if (!served.is_listed_in(*keys)) return refuse("the served key is not the listed one");
  }
  if (!person.keyTransparency) return refuse("no answer from the log");
  auto& [version, epoch, vrf_proof, newest, next_absence, pending] = *person.keyTransparency;
  auto proven = verify_lookup_answer(*person.keyTransparency, person.userId, seen.revision, context);
  if (!proven) return refuse(proven.error().text);

  using enum KeyConfirmation::Kind;
  if (!list) {
    // Any revision counts here, even one that marks the keys gone: it shows that the log knows
    // more about this person than the server has passed on.
    if (newest || pending) return refuse("the log holds a list the server did not hand out");
    log.info("[KT] {} has no signed key list yet; used unchecked", person.userId);
    return KeyConfirmation{no_list_yet, epoch.id};
  }
  // The texts must be identical byte for byte, since the leaf contains the hash of this exact
  // text.
  if (newest && newest->kind == Revision::list && newest->value == list->data)
    return KeyConfirmation{kept, epoch.id, newest->revision};
  // The newest revision is missing or differs from the list, which is acceptable only while a
  // change is pending. Without a stored promise time there is no time limit to apply yet, so the
  // result is `waiting`.
  if (pending) {
    if (seen.promised_at && is_overdue(*seen.promised_at, context.now))
      return refuse("the log promised to include this list but has not done so");
    return KeyConfirmation{waiting, epoch.id};
  }
  return refuse(!newest                          ? "the label is not in the log"
                : newest->kind == Revision::gone ? "the log marks the keys gone"
                                                 : "the log holds another list");
}

}  // namespace vostel::people
