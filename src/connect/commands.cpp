/*
 * Registers the module's commands with the bridge by calling two narrower registration functions.
 */
#include "connect/commands.h"

#include "connect/fido2_commands.h"

namespace vostel::connect {

void add_commands(bridge::Commands& commands) {
  add_connection_commands(commands);
  add_fido2_commands(commands);
}

}  // namespace vostel::connect
