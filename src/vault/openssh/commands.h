#pragma once

#include "desk/commands.h"

namespace vostel::vault::openssh {

/// Adds the commands that import an OpenSSH client configuration into the vault and export one from it.
void add_commands(desk::Commands& commands);

}  // namespace vostel::vault::openssh
