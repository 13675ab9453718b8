#pragma once

#include "desk/commands.h"

namespace vostel::ssh {

void add_commands(desk::Commands& commands);

/// Answering, cancelling and asking hosts; and the certificates that go with keys.
void add_connection_commands(desk::Commands& commands);
void add_certificate_commands(desk::Commands& commands);

}  // namespace vostel::ssh
