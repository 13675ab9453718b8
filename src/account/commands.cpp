#include "account/commands.h"

#include "account/command_groups.h"

namespace vostel::account {

void add_commands(desk::Commands& commands) {
  for (auto add :
       {add_registry_commands, add_active_account_commands, add_session_commands, add_local_vault_commands,
        add_vault_password_commands, add_upgrade_commands, add_attestation_commands, add_sign_in_commands,
        add_session_key_commands, add_recovery_commands, add_signing_commands, add_local_data_commands})
    add(commands);
}

}  // namespace vostel::account
