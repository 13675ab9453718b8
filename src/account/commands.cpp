#include "accounts/commands.h"

#include "accounts/command_groups.h"

namespace vostel::accounts {

void add_commands(desk::Commands& commands) {
  for (auto add :
       {add_registry_commands, add_active_account_commands, add_session_commands, add_local_vault_commands,
        add_vault_password_commands, add_upgrade_commands, add_attestation_commands})
    add(commands);
}

}  // namespace vostel::accounts
