#pragma once

#include "desk/commands.h"

namespace vostel::local_fs {

void add_commands(desk::Commands& commands);

}  // namespace vostel::local_fs
