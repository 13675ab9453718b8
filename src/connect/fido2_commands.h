#pragma once

#include "bridge/commands.h"

namespace vostel::connect {

/// The commands for security keys. They require platform::HidWorker and SecurityKeyPrompts.
void add_fido2_commands(bridge::Commands& commands);

}  // namespace vostel::connect
