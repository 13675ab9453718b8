#pragma once

#include "desk/commands.h"

namespace vostel::connect {

/// The commands for security keys. They require platform::HidWorker and SecurityKeyPrompts.
void add_fido2_commands(desk::Commands& commands);

}  // namespace vostel::connect
