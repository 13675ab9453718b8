#pragma once

#include "bridge/commands.h"

namespace vostel::vault {

/// The commands on the vault's entries: hosts, folders, SSH keys, identities and fingerprints. They work on
/// the states with the open ones, and on the keys of the account and its teams.
void add_commands(bridge::Commands& commands);

}  // namespace vostel::vault
