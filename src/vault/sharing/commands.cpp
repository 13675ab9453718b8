/*
 * Registers the three groups of sharing commands, and holds what they share: a copy of the owner's
 * keys and one common refusal for keys that can't be confirmed.
 */
#include "vault/sharing/commands.h"

#include "base/encoding.h"
#include "vault/sharing/command_groups.h"

namespace vostel::vault {

std::string OwnerKeys::public_key() const { return to_base64(signing_key.public_key()); }

Task<Result<OwnerKeys>> load_owner_keys(account::Scope& scope, std::string user_id) {
  // `held` lives until the function returns, so the user check and both copies are made under the
  // same hold.
  auto held = CO_TRY(co_await scope.hold());
  auto* session = CO_TRY(held->require_user(user_id));
  if (!session->signing_key) co_return fail("Signing key not loaded");
  co_return OwnerKeys{session->data_key.clone(), CO_TRY(held->load_signing_key(user_id))};
}

std::unexpected<Error> not_confirmed() {
  return fail(
      "vostel could not confirm this person's keys in the server's key transparency log, so nothing was done "
      "with them. Try again later; if it keeps happening, ask them to open vostel once.");
}

void add_sharing_commands(bridge::Commands& commands) {
  for (auto add : {add_team_entry_commands, add_owner_commands, add_recipient_commands}) add(commands);
}

}  // namespace vostel::vault
