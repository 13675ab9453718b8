#pragma once

#include "desk/commands.h"
#include "vault/parked_copies.h"

namespace vostel::hosts {

/// The commands on hosts, folders and fingerprints. They work on the HostManagerState, the
/// FingerprintManagerState, the account's keys and its teams'.
void add_commands(desk::Commands& commands);

/// Makes kept copies of hosts, folders and fingerprints readable.
void add_parked_copies(vault::ParkedCopies& copies);

}  // namespace vostel::hosts
