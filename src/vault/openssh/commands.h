#pragma once

#include "bridge/commands.h"

namespace vostel::vault::openssh {

/// Adds the commands that import an OpenSSH client configuration into the vault and export one from it.
void add_commands(bridge::Commands& commands);

}  // namespace vostel::vault::openssh
