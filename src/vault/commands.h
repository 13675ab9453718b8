#pragma once

#include "desk/commands.h"

namespace vostel::vault {

/// The commands on SSH keys and identities, and on kept copies of all entries. They work on the
/// VaultManagerState, the ParkedCopies, the account's keys and its teams'.
void add_commands(desk::Commands& commands);

}  // namespace vostel::vault
