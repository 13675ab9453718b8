#pragma once

#include "bridge/commands.h"

/// The groups of commands that account/server/commands.cpp adds.
namespace vostel::account {

void add_upgrade_commands(bridge::Commands& commands);
void add_attestation_commands(bridge::Commands& commands);
void add_sign_in_commands(bridge::Commands& commands);
void add_recovery_commands(bridge::Commands& commands);

}  // namespace vostel::account
