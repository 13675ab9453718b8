/*
 * Declares the function that adds commands to a `desk::Commands`.
 */
#pragma once

#include "desk/commands.h"

namespace vostel::sessions {

void add_commands(desk::Commands& commands);

}  // namespace vostel::sessions
