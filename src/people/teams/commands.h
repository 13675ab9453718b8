#pragma once

#include "bridge/commands.h"

namespace vostel::people {

/// The commands on teams: their keys, their key chains, and who is invited. They work on the scope's
/// TeamKeyManagerState and TeamChains, and ask a PersonCheck about other people's keys.
void add_team_commands(bridge::Commands& commands);

}  // namespace vostel::people
