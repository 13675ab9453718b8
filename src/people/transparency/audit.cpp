/*
 * Decides whether the key log's answer about the account's own revisions matches the keys held
 * here. audit_self_answer() first proves that the answer belongs to this log and account and that
 * its revisions are in the tree without an unexplained gap. Only then does kt_audit_verdict()
 * compare the lists in them with the own keys. What can't be proven gives Unproven, while proven
 * revisions that don't fit the account give Foreign with their numbers.
 */
#include "people/transparency/audit.h"

#include <fmt/ranges.h>

#include "base/encoding.h"
#include "base/log.h"
#include "people/transparency/log_tree.h"

namespace vostel::people {
namespace {

constexpr Log log{"vostel_lib::kt::audit"};

/// The log drops a revision 90 days after the next one was added. Ten minutes less, to allow for clocks that
/// differ.
constexpr uint64_t kept_for = 90 * 86'400 - 600;

SelfAuditOutcome unproven_verdict(std::string reason) {
  log.warn("[KT] self audit: {}", reason);
  return Unproven{std::move(reason)};
}

std::optional<crypto::CheckedKeyList> list_of(const AuditRevision& revision, std::string_view account) {
  if (!revision.signature) return {};
  auto list = crypto::parse_signed_key_list({revision.value, *revision.signature}, account);
  if (!list) return {};
  return *list;
}

/// Whether this revision is so old that its predecessor may have been dropped from the tree.
bool outlived_its_predecessor(const AuditRevision& revision, std::string_view account, uint64_t now) {
  // Without a list there is no creation time to check, so such a revision is given the benefit of
  // the doubt.
  if (revision.kind != Revision::list) return true;
  auto list = list_of(revision, account);
  // The times are unsigned, so the first comparison keeps the subtraction from wrapping around
  // when `now` is small.
  return list && now >= kept_for && list->created_at <= now - kept_for;
}

}  // namespace

Result<void> audit_self_answer(const SelfAnswer& answer, std::string_view account, uint32_t from,
                               std::optional<uint32_t> seen, const LogContext& context) {
  if (answer.formatVersion != 1) return fail("format version");
  TRY(verify_lookup_epoch(answer.epoch, context));
  // Text that can't be decoded is unequal as well, so it is refused here too.
  if (from_hex(answer.vrfPublicKey).and_then(exactly<32>) != context.key_log.vrf_public_key)
    return fail("the answer is another log's");
  if (answer.label != log_label(account)) return fail("the answer is another account's");
  auto root = from_hex(answer.epoch.rootHash).and_then(exactly<32>);
  auto vrf_proof = from_hex(answer.vrfProof);
  if (!root || !vrf_proof) return fail("root or VRF proof");

  auto& revisions = answer.revisions;
  // Without revisions, `first` equals `from`, so the gap check at the end doesn't apply.
  uint32_t first = revisions.empty() ? from : revisions.front().revision;
  if (first < from) return fail("the revisions start before the one asked from");
  for (size_t i = 0; i < revisions.size(); ++i)
    if (revisions[i].revision != first + i) return fail("the revisions are not contiguous");

  // The tree keys of all revisions are derived from this place, so it has to be established before
  // their paths can be checked.
  auto place = TRY(check_revision_proof(
      context.key_log.vrf_public_key, answer.label,
      {*root, std::move(*vrf_proof), revisions.empty() ? nullptr : &revisions.back(), answer.nextAbsence},
      seen));
  // The leaf is computed from the revision's own content, so a changed revision no longer leads to
  // the root.
  for (auto& revision : revisions) {
    auto key = tree_key(place, revision.revision);
    auto leaf = revision_leaf_hash(key, revision);
    if (!leaf || !verify_co_path(*root, key, *leaf, revision.coPath))
      return fail("a revision is not in the tree");
  }
  // If 2 was asked from and the answer starts at 5, it must prove that 4 is absent from the tree.
  // Since `first` is above `from` here, subtracting one can't wrap around.
  if (from < first && (!answer.previousAbsence || !verify_co_path(*root, tree_key(place, first - 1),
                                                                  empty_tree, *answer.previousAbsence)))
    return fail("revisions are missing that the tree still holds");
  return {};
}

SelfAuditOutcome kt_audit_verdict(const SelfAnswer& answer, std::string_view account, const OwnKeys& keys,
                                  std::optional<Audited> audited, const LogContext& context) {
  auto seen = audited.transform([](auto& found) { return found.revision; });
  // The last audited revision is asked for again, not just the ones after it.
  uint32_t from = seen.value_or(0);
  auto proven = audit_self_answer(answer, account, from, seen, context);
  if (!proven) return unproven_verdict(proven.error().text);
  auto& revisions = answer.revisions;
  if (revisions.empty()) {
    if (answer.pending) return Clean{answer.epoch.id, {}};
    return unproven_verdict("this account's list is not in the log");
  }
  // A gap is accepted only if the first remaining revision is old enough for the one before it to
  // have expired.
  if (revisions.front().revision > from && !outlived_its_predecessor(revisions.front(), account, context.now))
    return unproven_verdict("revisions left the tree before the next one was 90 days old");

  // After a reset the account has new keys: earlier lists must be valid, but contain the old keys. Without a
  // reset, someone else has marked the keys as gone.
  uint32_t first_current = from;
  // The last matching revision wins. With lists at 4 and 6 and the keys gone at 5, `first_current`
  // is 6, so 4 is history and 6 must have the own keys. If a reset is ruled out, it stays at
  // `from` and no revision counts as history.
  if (!audited || audited->may_be_reset)
    for (auto& revision : revisions)
      if (revision.kind == Revision::gone) first_current = revision.revision + 1;

  std::vector<uint32_t> foreign;
  std::optional<uint64_t> previous;
  for (auto& revision : revisions) {
    if (revision.kind != Revision::list) continue;
    auto list = list_of(revision, account);
    bool is_history = revision.revision < first_current;
    // Creation times must strictly increase, so an old signed list can't be accepted again as a
    // newer revision.
    bool is_sound = list && (!previous || list->created_at > *previous);
    bool is_ours = list && list->signing_key == keys.signing_key && list->exchange_key == keys.exchange_key;
    if (is_history && !is_sound) return unproven_verdict("a list in the history does not verify");
    // The test is reversed for history: the current keys must not appear before the reset. From
    // `first_current` on, a list must be sound and have them.
    if (is_history ? is_ours : !is_sound || !is_ours) foreign.push_back(revision.revision);
    if (list) previous = list->created_at;
  }
  // The loop above skips these revisions, so the number isn't added twice. A pending change
  // excuses a log that ends without a list.
  if (revisions.back().kind == Revision::gone && !answer.pending)
    foreign.push_back(revisions.back().revision);

  if (foreign.empty()) return Clean{answer.epoch.id, revisions.back().revision};
  log.warn("[KT] self audit: revisions {} are not this vault's", foreign);
  return Foreign{answer.epoch.id, std::move(foreign)};
}

SelfAuditOutcome describe_audit_failure(std::optional<uint64_t> due, uint64_t now) {
  // A missing due time defers the verdict without limit. Otherwise the failure counts from the
  // moment `now` reaches `due`.
  if (!due || now < *due) return Deferred{};
  return unproven_verdict("the log has not answered for three days");
}

}  // namespace vostel::people
