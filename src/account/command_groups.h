/*
 * Declares the functions that register the account commands, all with one signature so that
 * add_commands can call them from a single list.
 */
#pragma once

#include "bridge/commands.h"

/// The groups of commands that account/commands.cpp adds.
namespace vostel::account {

// A new group must be named in the list of add_commands as well as here.
void add_registry_commands(bridge::Commands& commands);
void add_active_account_commands(bridge::Commands& commands);
void add_session_commands(bridge::Commands& commands);
void add_local_vault_commands(bridge::Commands& commands);
void add_vault_password_commands(bridge::Commands& commands);
void add_signed_in_commands(bridge::Commands& commands);
void add_session_key_commands(bridge::Commands& commands);
void add_signing_commands(bridge::Commands& commands);
void add_local_data_commands(bridge::Commands& commands);

}  // namespace vostel::account
