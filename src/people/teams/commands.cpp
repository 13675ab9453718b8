/*
 * Adds the three groups of team commands, and provides signed_in(), which they use to get the
 * account's id and data key.
 */
#include "people/teams/commands.h"

#include "people/teams/command_groups.h"

namespace vostel::people {

Task<Result<SignedIn>> signed_in(account::Scope& scope, std::string otherwise) {
  auto held = CO_TRY(co_await scope.hold());
  auto* session = held->session();
  if (!session) co_return fail(std::move(otherwise));
  // The key is cloned because `held` ends with this coroutine, while the caller goes on using the
  // key.
  co_return SignedIn{session->user_id, session->data_key.clone()};
}

void add_team_commands(bridge::Commands& commands) {
  for (auto add : {add_key_commands, add_chain_commands, add_invite_commands}) add(commands);
}

}  // namespace vostel::people
