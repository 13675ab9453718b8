/*
 * Registers all groups of account commands by calling their functions in turn.
 */
#include "account/commands.h"

#include "account/command_groups.h"

namespace vostel::account {

void add_commands(bridge::Commands& commands) {
  // The braces deduce one function pointer type, so all entries need the same signature.
  for (auto add : {add_registry_commands, add_active_account_commands, add_session_commands,
                   add_local_vault_commands, add_vault_password_commands, add_signed_in_commands,
                   add_session_key_commands, add_signing_commands, add_local_data_commands})
    add(commands);
}

}  // namespace vostel::account
