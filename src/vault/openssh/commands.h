#pragma once

#include "desk/commands.h"

namespace vostel::vault::openssh {

/// The commands that take an OpenSSH client configuration over into the vault, and give one back.
void add_commands(desk::Commands& commands);

}  // namespace vostel::vault::openssh
