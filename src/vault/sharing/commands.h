#pragma once

#include "bridge/commands.h"

namespace vostel::vault {

/// The commands on entries that belong to teams, and on those that one account shares with another. They ask
/// a people::PersonCheck about other people's keys.
void add_sharing_commands(bridge::Commands& commands);

}  // namespace vostel::vault
