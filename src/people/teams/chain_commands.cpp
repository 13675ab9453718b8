/*
 * Runs the commands that pin, forget and extend a team's key chain, and the one that records an
 * approved directory fill. A command that signs first verifies the chain it was sent, then takes
 * hold of the account to load its signing key, and returns the new link to the caller without
 * sending it anywhere itself. Chains sent by the caller are moved into verification, so later
 * steps work on the verified result. Loaded team keys are compared with that result before a chain
 * is pinned or an admin link is signed.
 */
#include "base/encoding.h"
#include "base/log.h"
#include "cache/metadata.h"
#include "people/teams/command_groups.h"
#include "people/teams/new_link.h"
#include "people/teams/person_check.h"
#include "rt/threads.h"

namespace vostel::people {
namespace {

constexpr Log log{"vostel_lib::teams::commands"};

struct SignTeamAdminLinkInput {
  std::string teamId;
  KeyChain keyChain;
  MemberChange change;
  std::string expectedUserId;
  std::optional<crypto::SignedKeyList> granteeSignedKeyList;
  std::optional<KeyTransparencyLookup> granteeKeyTransparency;
};
BOOST_DESCRIBE_STRUCT(SignTeamAdminLinkInput, (),
                      (teamId, keyChain, change, expectedUserId, granteeSignedKeyList,
                       granteeKeyTransparency))

struct SignOwnChainRevokeInput {
  std::string teamId;
  KeyChain keyChain;
  std::string expectedUserId;
};
BOOST_DESCRIBE_STRUCT(SignOwnChainRevokeInput, (), (teamId, keyChain, expectedUserId))

Task<Result<ChainVerification>> tm_pin_team_chain(account::Scope& scope, TeamKeyManagerState& teams,
                                                  TeamChains& chains, std::string teamId, KeyChain keyChain,
                                                  std::string expectedUserId) {
  CO_TRY(co_await scope.require_user(expectedUserId));
  auto chain = CO_TRY(co_await chains.verify(expectedUserId, teamId, std::move(keyChain)));
  // Verification may suspend this coroutine, so the scope has to be asked again before the loaded
  // keys are read.
  CO_TRY(scope.require_open());
  CO_TRY(teams.check_loaded_key_chain(chain));
  // The result of find() is used without a null check, so check_loaded_key_chain must fail for a
  // team that isn't loaded. Nothing suspends between the two, so the team can't be unloaded in
  // between by other work on this thread.
  auto verification = chain_root(chain, teams.find(teamId)->first_use);
  co_await chains.pin(std::move(expectedUserId), std::move(teamId), verification);
  co_return verification;
}

Task<Result<void>> tm_forget_team_chain_pin(account::Scope& scope, TeamChains& chains, std::string teamId,
                                            std::string expectedUserId) {
  CO_TRY(co_await scope.require_user(expectedUserId));
  co_return co_await chains.forget(std::move(expectedUserId), std::move(teamId));
}

Task<Result<void>> tm_approve_directory_fill(account::Scope& scope, cache::Cache& cache, std::string teamId,
                                             std::string expectedUserId) {
  CO_TRY(co_await scope.require_user(expectedUserId));
  co_return co_await cache.use([user = std::move(expectedUserId),
                                team = std::move(teamId)](cache::Database& db) {
    // The key names both account and team, so one account's approval doesn't count for another:
    // user "u1" and team "t1" give "team_directory_fill_approved:u1:t1".
    return cache::put_cache_metadata(db, fmt::format("team_directory_fill_approved:{}:{}", user, team), "1");
  });
}

/// Checks that a key belongs to the person, before they become a member or a member's key is changed.
Task<Result<void>> confirm_grantee(PersonCheck& people, SignTeamAdminLinkInput& input, const Grant& grant) {
  auto list = CO_TRY(require_key_list(input.granteeSignedKeyList, grant.userId));
  // The chain stores keys as base64 text, so the list's key is encoded before the two are
  // compared.
  if (to_base64(list.signing_key) != grant.signingPublicKey) {
    log.warn("[Teams] the signing key served for {} is not the one their signed key list holds - refusing",
             grant.userId);
    co_return fail("This person's signing key is not the one their signed key list holds");
  }
  // This moves the key list and the lookup out of `input`, so the caller can't use them
  // afterwards. `grant` points into input.change, which stays intact.
  CO_TRY(co_await people.confirm(
      input.expectedUserId,
      {grant.userId, std::move(input.granteeSignedKeyList), std::move(input.granteeKeyTransparency)},
      {ServedKey::Kind::signing, grant.signingPublicKey}));
  co_return Result<void>();
}

Task<Result<TeamKeyLink>> tm_sign_team_admin_link(account::Scope& scope, TeamKeyManagerState& teams,
                                                  TeamChains& chains, PersonCheck& people,
                                                  SignTeamAdminLinkInput input) {
  CO_TRY(co_await scope.require_user(input.expectedUserId));
  auto chain = CO_TRY(co_await chains.verify(input.expectedUserId, input.teamId, std::move(input.keyChain)));
  // A Revoke skips this block, since it brings no new key into the chain. A Grant skips the check
  // when the chain already lists the person with the same signing key, for example when only their
  // admin flag changes. A new person, or a known one with another key, has to be confirmed.
  if (auto* grant = std::get_if<Grant>(&input.change)) {
    auto* listed = chain.member(grant->userId);
    if (!listed || listed->signingPublicKey != grant->signingPublicKey)
      CO_TRY(co_await confirm_grantee(people, input, *grant));
  }
  // The hold is taken after the person check, so it doesn't last through that wait. From here on
  // nothing suspends, so the loaded keys are compared and the link is signed against one state.
  auto held = CO_TRY(co_await scope.hold());
  auto signing_key = CO_TRY(held->load_signing_key(input.expectedUserId));
  CO_TRY(teams.check_loaded_key_chain(chain));
  auto link = CO_TRY(sign_team_link(chain, {input.expectedUserId, signing_key}, input.change));
  teams.note_members(input.teamId, link.members);
  log.info("[Teams] tm_sign_team_admin_link: team {} link {} by {}", input.teamId, link.seq,
           input.expectedUserId);
  co_return link;
}

// Stubs don't name a signer, so this looks only at links that are present in full.
bool has_signed(const std::string& user_id, const KeyChain& chain) {
  return std::ranges::any_of(chain, [&](auto& entry) {
    auto* link = std::get_if<TeamKeyLink>(&entry);
    return link && link->signerUserId == user_id;
  });
}

/// Declines an invitation: removes the account from a team that it never joined.
Task<Result<TeamKeyLink>> tm_sign_own_chain_revoke(account::Scope& scope, TeamKeyManagerState& teams,
                                                   SignOwnChainRevokeInput input) {
  // Has to run before the next statement, which moves the chain out of `input`.
  bool is_member = has_signed(input.expectedUserId, input.keyChain);
  // Calls verify_team_key_chain directly on the blocking pool, where tm_pin_team_chain and
  // tm_sign_team_admin_link go through TeamChains. The team id is copied because it is needed
  // again below.
  auto chain = CO_TRY(co_await rt::run_blocking([team = input.teamId, served = std::move(input.keyChain)] {
    return verify_team_key_chain(team, served, {});
  }));
  auto held = CO_TRY(co_await scope.hold());
  auto signing_key = CO_TRY(held->load_signing_key(input.expectedUserId));
  // Either sign is enough to refuse: the account has signed a link of this chain, or the team's
  // key is loaded. The loaded keys are looked up after the last suspension, so the answer is
  // current.
  if (is_member || teams.find(input.teamId))
    co_return fail(
        "This account is a member of the team; it leaves the team instead of declining an invitation.");
  // The signer and the person removed are the same account.
  auto link =
      CO_TRY(sign_team_link(chain, {input.expectedUserId, signing_key}, Revoke{input.expectedUserId}));
  log.info("[Teams] tm_sign_own_chain_revoke: team {} link {} by {}", input.teamId, link.seq,
           input.expectedUserId);
  co_return link;
}

}  // namespace

// The strings name the arguments that the caller passes, in the order of the function's
// parameters. Shared state such as the scope, which comes first in the signatures, isn't listed.
// The two signing commands take a single struct, so they list just "input".
void add_chain_commands(bridge::Commands& commands) {
  commands.add("tm_pin_team_chain", bridge::main_window, tm_pin_team_chain,
               {"teamId", "keyChain", "expectedUserId"});
  commands.add("tm_forget_team_chain_pin", bridge::main_window, tm_forget_team_chain_pin,
               {"teamId", "expectedUserId"});
  commands.add("tm_approve_directory_fill", bridge::main_window, tm_approve_directory_fill,
               {"teamId", "expectedUserId"});
  commands.add("tm_sign_team_admin_link", bridge::main_window, tm_sign_team_admin_link, {"input"});
  commands.add("tm_sign_own_chain_revoke", bridge::main_window, tm_sign_own_chain_revoke, {"input"});

  commands.add_error_log(log, "[Teams] {command}: {error}",
                         {"tm_pin_team_chain", "tm_forget_team_chain_pin", "tm_approve_directory_fill",
                          "tm_sign_team_admin_link", "tm_sign_own_chain_revoke"});
}

}  // namespace vostel::people
