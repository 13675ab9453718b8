/*
 * Adds the key commands by calling the five group functions in turn on the same Commands object.
 */
#include "keys/commands.h"

#include "keys/command_groups.h"

namespace vostel::keys {

void add_commands(desk::Commands& commands) {
  for (auto add : {add_sign_in_commands, add_session_commands, add_recovery_commands, add_signing_commands,
                   add_entry_commands})
    add(commands);
}

}  // namespace vostel::keys
