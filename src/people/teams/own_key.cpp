/*
 * Decides whether a team key fits a verified chain, and whether trust in that chain rests on first
 * use. open_team_tek() finds the link that introduced the account's key version, opens the key
 * bound to that link and then settles its first-use flag. first_use_of_chain() answers the same
 * question for an account without a key. Both depend on first_kept_seq, where 1 means that the
 * chain is complete, and on the pin of what this device verified before.
 */
#include "people/teams/own_key.h"

#include "base/log.h"

namespace vostel::people {
namespace {

constexpr Log log{"vostel_lib::teams::key_chain"};

std::unexpected<KeyRefusal> refuse_key(std::string_view reason) {
  return std::unexpected(KeyRefusal{refuse_chain(reason).error().text});
}

std::unexpected<KeyRefusal> refuse_over_dropped_links(std::string_view consequence) {
  auto refusal = refuse_key(
      fmt::format("this device saw this team before the links the server no longer keeps; {}", consequence));
  refusal.error().over_dropped_links = true;
  return refusal;
}

/// Whether this device has already verified a link that the server still has. Its earlier decision about
/// first use then still applies.
bool pinned_since(const VerifiedChain& chain) { return chain.pin && chain.pin->seq >= chain.first_kept_seq; }

// Take a chain kept from link 5. A pin at 7 decides by its own flag, whatever the wrap says. A pin
// at 3 that didn't rest on first use, with a wrap that does, is refused, since the result would be
// weaker than what this device had. Without a pin, the wrap's mark stands.
Result<bool, KeyRefusal> first_use_of_own_key(const VerifiedChain& chain, bool wrapped_on_first_use) {
  if (chain.first_kept_seq == 1) return false;
  if (pinned_since(chain)) return chain.pin->firstUse;
  if (!wrapped_on_first_use) return false;
  if (!chain.pin || chain.pin->firstUse) return true;
  log.warn(
      "[KeyChain] team {}: the links this device verified were dropped, and the key that stands in for them "
      "was taken on first use - refusing",
      chain.team_id);
  return refuse_over_dropped_links("the key offered instead rests on another device's first use");
}

}  // namespace

Result<void> verify_chain_key_commitment(const VerifiedChain& chain, int32_t version,
                                         const crypto::Key32& team_key) {
  // Tested before the commitment, so that an outdated key gets a message with both versions.
  if (version != chain.tek_version)
    return refuse_chain(fmt::format("v{} is not the team's current key (v{})", version, chain.tek_version));
  if (tek_commitment(chain.team_id, version, team_key) != chain.tek_commitment)
    return refuse_chain(fmt::format("the key is not the one the chain commits to for v{}", version));
  return {};
}

// No key of the account can stand in for the dropped links here, so a pin older than the first
// kept link is refused even if it was itself taken on first use.
Result<bool, KeyRefusal> first_use_of_chain(const VerifiedChain& chain) {
  if (chain.first_kept_seq == 1) return false;
  if (!chain.pin) return true;
  if (pinned_since(chain)) return chain.pin->firstUse;
  log.warn("[KeyChain] team {}: compacted past this device's pin, refusing to take it on first use",
           chain.team_id);
  return refuse_over_dropped_links("accepting needs this device to forget what it saw");
}

Result<UnwrappedTek, KeyRefusal> open_team_tek(const VerifiedChain& chain, const crypto::Key32& data_key,
                                               const OwnKeyWrap& own) {
  auto version = std::ranges::find(chain.key_versions, own.tekVersion, &KeyVersionEntry::version);
  if (version == chain.key_versions.end())
    return refuse_key(fmt::format("it has no key link for v{}, the key this account holds", own.tekVersion));
  auto sealed = crypto::from_text({own.encryptedTek, own.tekNonce});
  if (!sealed && sealed.error() == crypto::SealedTextFault::nonce_length)
    return std::unexpected(KeyRefusal{"Invalid TEK nonce length"});
  if (!sealed)
    return std::unexpected(KeyRefusal{fmt::format("Base64 decoding failed: {}", crypto::base64_fault)});

  // The link hash comes from the verified chain and not from the wrap, so a key that was wrapped
  // for another branch's link doesn't open.
  auto key = unwrap_tek(*sealed, data_key, {chain.team_id, version->link_hash, own.tekVersion});
  if (!key) {
    log.warn("[KeyChain] team {}: this account's own key wrap does not open under the served chain",
             chain.team_id);
    return refuse_key("this account's own key of the team does not belong to it");
  }
  key->first_use = TRY(first_use_of_own_key(chain, key->first_use));
  return std::move(*key);
}

}  // namespace vostel::people
