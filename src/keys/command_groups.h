/*
 * Declares one function per group of key commands, so that add_commands can call each group
 * without including the code behind it.
 */
#pragma once

#include "desk/commands.h"

/// What keys/commands.cpp puts together.
namespace vostel::keys {

void add_sign_in_commands(desk::Commands& commands);
void add_session_commands(desk::Commands& commands);
void add_recovery_commands(desk::Commands& commands);
void add_signing_commands(desk::Commands& commands);
void add_entry_commands(desk::Commands& commands);

}  // namespace vostel::keys
