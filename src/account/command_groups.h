#pragma once

#include "desk/commands.h"

/// What accounts/commands.cpp puts together.
namespace vostel::accounts {

void add_registry_commands(desk::Commands& commands);
void add_active_account_commands(desk::Commands& commands);
void add_session_commands(desk::Commands& commands);
void add_local_vault_commands(desk::Commands& commands);
void add_vault_password_commands(desk::Commands& commands);
void add_upgrade_commands(desk::Commands& commands);
void add_attestation_commands(desk::Commands& commands);

}  // namespace vostel::accounts
