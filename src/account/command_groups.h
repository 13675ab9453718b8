#pragma once

#include "desk/commands.h"

/// The groups of commands that account/commands.cpp adds.
namespace vostel::account {

void add_registry_commands(desk::Commands& commands);
void add_active_account_commands(desk::Commands& commands);
void add_session_commands(desk::Commands& commands);
void add_local_vault_commands(desk::Commands& commands);
void add_vault_password_commands(desk::Commands& commands);
void add_upgrade_commands(desk::Commands& commands);
void add_attestation_commands(desk::Commands& commands);
void add_sign_in_commands(desk::Commands& commands);
void add_session_key_commands(desk::Commands& commands);
void add_recovery_commands(desk::Commands& commands);
void add_signing_commands(desk::Commands& commands);
void add_local_data_commands(desk::Commands& commands);

}  // namespace vostel::account
