/*
 * Fills one command table with the server-account commands by running four group functions on it
 * in turn.
 */
#include "account/server/commands.h"

#include "account/server/command_groups.h"

namespace vostel::account {

void add_server_commands(bridge::Commands& commands) {
  for (auto add :
       {add_upgrade_commands, add_attestation_commands, add_sign_in_commands, add_recovery_commands})
    add(commands);
}

}  // namespace vostel::account
