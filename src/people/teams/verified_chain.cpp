/*
 * Verifies a team's key chain from its first entry to its head and condenses it into a
 * VerifiedChain. A Walk takes the entries in order, and the hashes, last link and key versions it
 * has gathered so far decide what the next entry may be. Once all entries are accepted, the result
 * is compared with the stored pin, and then the key versions that former members knew are marked.
 * The first failure ends the process with a refusal, so no partly checked chain is returned.
 */
#include "people/teams/verified_chain.h"

#include <unordered_set>

#include "base/encoding.h"
#include "base/log.h"
#include "crypto/key_pairs.h"

namespace vostel::people {
namespace {

constexpr Log log{"vostel_lib::teams::key_chain"};

using Reason = std::string_view;
using Checked = Result<void, Reason>;
std::unexpected<Reason> refuse_link(Reason reason) { return std::unexpected(reason); }

bool is_digest(std::string_view text) {
  auto bytes = from_base64(text);
  return bytes && bytes->size() == 32;
}

/// Checks the links of a chain one after another, and keeps track of who may sign the next one. It points
/// into the entries, which must outlive it.
class Walk {
 public:
  explicit Walk(std::string_view team_id) : team_id_(team_id) {}

  Checked take(const ChainEntry& entry) {
    return std::visit([&](auto& link) { return take(link); }, entry);
  }

  const TeamKeyLink* last() const { return last_; }  ///< null if it was dropped
  const std::vector<std::string>& hashes() const { return hashes_; }
  std::vector<KeyVersionEntry>& key_versions() { return key_versions_; }

 private:
  // Empty before the first entry. The view leads into `hashes_`, so it must not be kept across a
  // push_back.
  std::string_view last_hash() const { return hashes_.empty() ? "" : std::string_view(hashes_.back()); }

  Checked take(const LinkStub& stub) {
    if (stub.seq != hashes_.size() + 1) return refuse_link("out of order");
    // Dropped links can only form the beginning of a chain. A gap after a kept link would hide who
    // was allowed to sign the next one.
    if (last_) return refuse_link("dropped after a link that was kept");
    if (!is_digest(stub.digest)) return refuse_link("malformed digest");
    // The digest stands in for the content of the link, so the hash can still be computed and
    // later links and the pin can be compared with it.
    hashes_.push_back(link_hash(team_id_, stub.seq, last_hash(), stub.digest));
    return {};
  }

  Checked take(const TeamKeyLink& link) {
    TRY(check_form(link));
    auto* signer = TRY(find_signer(link));
    auto message = signed_bytes(team_id_, link);
    TRY(check_signature(link, message, signer));
    // State changes only after all checks have passed. The number of hashes therefore equals the
    // number of accepted entries, which the sequence checks and the error message rely on.
    hashes_.push_back(link_hash(team_id_, link.seq, link.prevHash, link_digest(message, link.signature)));
    // The first kept link always gets an entry, and after it each link that changes the version.
    // Links 1 and 2 with v1, then 3 and 4 with v2, give entries for links 1 and 3.
    if (!last_ || last_->tekVersion != link.tekVersion)
      key_versions_.push_back({link.tekVersion, link.seq, hashes_.back(), link.signerUserId});
    last_ = &link;
    return {};
  }

  Checked check_form(const TeamKeyLink& link) {
    if (link.seq != hashes_.size() + 1) return refuse_link("out of order");
    if (!is_digest(link.tekCommitment)) return refuse_link("malformed key commitment");
    if (link.signerUserId.empty()) return refuse_link("no signer");
    if (link.members.empty())
      return refuse_link("it lists no members (a link from before key transparency phase 5)");
    std::string_view before;
    // Ids must be strictly ascending, which rules out duplicates and, because `before` starts
    // empty, empty ids too. mark_known_outside() needs this order for its comparison of lists.
    for (auto& member : link.members) {
      if (member.userId <= before || !is_sound_key(member.signingPublicKey))
        return refuse_link("malformed member list");
      before = member.userId;
    }
    if (!std::ranges::any_of(link.members, &ChainMember::admin))
      return refuse_link("lists no owner or admin");
    return {};
  }

  /// Remembers the keys that it has checked: every link lists the keys of all members again, and checking a
  /// key takes longer than everything else.
  bool is_sound_key(std::string_view text) {
    if (sound_keys_.contains(text)) return true;
    auto key = from_base64(text).and_then(exactly<32>);
    if (!key || !crypto::is_signing_public_key(*key)) return false;
    sound_keys_.insert(text);
    return true;
  }

  /// Returns the member who must have signed this link, or null if that was determined by links that the
  /// server has dropped.
  Result<const ChainMember*, Reason> find_signer(const TeamKeyLink& link) const {
    if (last_) return find_signer_after(*last_, link);
    if (hashes_.empty()) {
      if (!link.prevHash.empty()) return refuse_link("the root names a predecessor");
      if (link.tekVersion != 1) return refuse_link("the root is not v1");
      auto& first = link.members.front();
      // The root has no predecessor that could name its signer, so its only member has to be an
      // admin who signs for themselves. The signature is then checked with the key that the root
      // itself lists.
      if (link.members.size() != 1 || !first.admin || first.userId != link.signerUserId)
        return refuse_link("the root must list exactly its signer");
      return &first;
    }
    // The members before this link are unknown, so only its position can be tied to the dropped
    // links. The null signer makes check_signature() check just the form of the signature.
    if (link.prevHash != last_hash()) return refuse_link("does not follow the dropped link before");
    if (link.tekVersion < 1) return refuse_link("malformed key version");
    return nullptr;
  }

  Result<const ChainMember*, Reason> find_signer_after(const TeamKeyLink& before,
                                                       const TeamKeyLink& link) const {
    if (link.prevHash != last_hash()) return refuse_link("does not follow the link before");
    bool same_key = link.tekVersion == before.tekVersion;
    if (same_key && link.tekCommitment != before.tekCommitment)
      return refuse_link("another key under the same version");
    // After v3, a link may have v3 or v4, but not v2 or v5. The wider type keeps the addition from
    // overflowing at the highest version.
    if (!same_key && int64_t{link.tekVersion} != int64_t{before.tekVersion} + 1)
      return refuse_link("the version does not move up by one");

    // The signer is looked up in the previous link, not in this one, so a link can't give its own
    // signer the right to sign it.
    auto signer = std::ranges::find(before.members, link.signerUserId, &ChainMember::userId);
    if (signer == before.members.end()) return refuse_link("signed by someone who may not sign");
    // Without admin rights, the key must stay and the list must be the previous one minus the
    // signer. If A is admin and B and C aren't, B may sign a link that lists A and C, but not one
    // that lists only A.
    if (!signer->admin) {
      auto without_signer = before.members;
      without_signer.erase(without_signer.begin() + (signer - before.members.begin()));
      if (!same_key || link.members != without_signer)
        return refuse_link("signed by a member who may only take themselves out");
    }
    return &*signer;
  }

  static Checked check_signature(const TeamKeyLink& link, ByteView message, const ChainMember* signer) {
    auto signature = from_base64(link.signature);
    if (!signature || signature->size() != std::tuple_size_v<crypto::Signature>)
      return refuse_link("malformed signature");
    // The value() can't fail: the signer comes from a link whose member keys have passed
    // is_sound_key().
    if (signer && !crypto::verify(*signature, message,
                                  from_base64(signer->signingPublicKey).and_then(exactly<32>).value()))
      return refuse_link("the signature does not verify");
    return {};
  }

  std::string_view team_id_;
  const TeamKeyLink* last_ = nullptr;
  std::vector<std::string> hashes_;
  std::vector<KeyVersionEntry> key_versions_;
  std::unordered_set<std::string_view> sound_keys_;
};

// Needs a walk whose last link was kept, as it reads last() without a check. Sequence numbers
// start at 1, so a pin at link 3 is compared with `hashes[2]`, even if that link was dropped and
// only its digest is left.
bool extends(const Walk& walk, const ChainPin& pin) {
  auto& hashes = walk.hashes();
  return pin.seq >= 1 && pin.seq <= hashes.size() && hashes[pin.seq - 1] == pin.hash &&
         walk.last()->tekVersion >= pin.tekVersion;
}

/// Marks the keys that a former member has known.
void mark_known_outside(std::vector<KeyVersionEntry>& key_versions, const KeyChain& entries,
                        const TeamKeyLink& head) {
  // It is unknown who was listed in dropped links.
  key_versions.front().known_outside = key_versions.front().seq > 1;
  // Anyone listed in a link but missing from the head has known that link's key. If v2 began with
  // A and B, and B then left without a new version, v2 is marked although it is current. The
  // lookup at the end finds an entry for every kept link's version.
  for (auto& entry : entries) {
    auto* link = std::get_if<TeamKeyLink>(&entry);
    if (!link ||
        std::ranges::includes(head.members, link->members, {}, &ChainMember::userId, &ChainMember::userId))
      continue;
    std::ranges::find(key_versions, link->tekVersion, &KeyVersionEntry::version)->known_outside = true;
  }
}

}  // namespace

std::unexpected<Error> refuse_chain(std::string_view reason) {
  return fail(fmt::format("Team key chain refused: {}", reason));
}

const ChainMember* VerifiedChain::member(std::string_view user_id) const {
  auto found = std::ranges::find(members, user_id, &ChainMember::userId);
  return found == members.end() ? nullptr : &*found;
}

Result<VerifiedChain> verify_team_key_chain(std::string team_id, const KeyChain& entries,
                                            std::optional<ChainPin> pin) {
  if (team_id.empty()) return refuse_chain("no team id");
  if (entries.empty()) return refuse_chain("the team has no key chain");
  Walk walk(team_id);
  // A refused entry adds no hash, so the count plus one is its position in the chain.
  for (auto& entry : entries)
    if (auto taken = walk.take(entry); !taken)
      return refuse_chain(fmt::format("link {}: {}", walk.hashes().size() + 1, taken.error()));
  auto* head = walk.last();
  // Must come before the steps below: they read the last link, and the key versions have an entry
  // only if a link was kept.
  if (!head) return refuse_chain("the head of the chain was dropped");
  if (pin && !extends(walk, *pin)) {
    log.warn(
        "[KeyChain] team {} served a chain of {} links that does not extend link {} this device verified",
        team_id, entries.size(), pin->seq);
    return refuse_chain("it does not extend the chain this device verified before");
  }
  mark_known_outside(walk.key_versions(), entries, *head);
  // Read before the key versions are moved out. The walk also holds a view of `team_id`, which is
  // moved below, so it can't take further entries after this.
  auto first_kept = walk.key_versions().front().seq;
  return VerifiedChain{.team_id = std::move(team_id),
                       .head = {head->seq, walk.hashes().back()},
                       .tek_version = head->tekVersion,
                       .tek_commitment = head->tekCommitment,
                       .members = head->members,
                       .key_versions = std::move(walk.key_versions()),
                       .pin = std::move(pin),
                       .first_kept_seq = first_kept};
}

ChainVerification chain_root(const VerifiedChain& chain, bool first_use) {
  return {chain.head, chain.tek_version, chain.current_key().signer_id, first_use};
}

}  // namespace vostel::people
