#include "ssh/commands.h"

#include "ssh/fido2_commands.h"
#include "ssh/terminal_commands.h"

namespace vostel::ssh {

void add_commands(desk::Commands& commands) {
  add_connection_commands(commands);
  add_certificate_commands(commands);
  add_terminal_commands(commands);
  add_fido2_commands(commands);
}

}  // namespace vostel::ssh
