/*
 * Compares the people whom the server names for a team's new key with the verified chain, and
 * stops at the first who doesn't fit.
 */
#include "people/teams/recipients.h"

#include <set>

#include "base/encoding.h"
#include "base/log.h"

namespace vostel::people {
namespace {

constexpr Log log{"vostel_lib::teams::key_chain"};

}  // namespace

std::unexpected<Error> refuse_foreign_list(std::string_view team_id, std::string_view user_id) {
  log.warn(
      "[KeyChain] team {}: the keys served for {} are not signed by the key the chain lists for them - "
      "refusing",
      team_id, user_id);
  return refuse_chain("a member's key is not signed by the signing key the chain lists for them");
}

Result<void> check_rotation_recipients(const VerifiedChain& chain, std::string_view own_id,
                                       const std::vector<KeyRecipient>& recipients) {
  std::set<std::string_view> named;
  for (auto& [user_id, exchange_key, own_keys] : recipients) {
    auto* member = chain.member(user_id);
    // The caller's own id is refused like a stranger's although the chain may list it, so it must
    // be left out of the recipients.
    if (!member || user_id == own_id) {
      log.warn(
          "[KeyChain] team {}: the rotation material names {} whom the chain does not list as a member - "
          "refusing",
          chain.team_id, user_id);
      return refuse_chain(
          "the server names somebody to receive the team's new key who is not a member in the chain");
    }
    if (!named.insert(user_id).second) return refuse_chain("the server names a member twice");
    // The chain's signing key must match the list's, and the served exchange key must match the
    // one in the list. Text that doesn't decode to 32 bytes holds no value and so equals no key.
    if (to_base64(own_keys.signing_key) != member->signingPublicKey ||
        from_base64(exchange_key).and_then(exactly<32>) != own_keys.exchange_key)
      return refuse_foreign_list(chain.team_id, user_id);
  }
  return {};
}

}  // namespace vostel::people
