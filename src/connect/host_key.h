#pragma once

#include "connect/asker.h"
#include "settings/settings.h"

namespace vostel::connect {

/// The error for a server whose key isn't known, under the policy that refuses these.
std::unexpected<Error> unknown_key_refused(const vault::SshHost& host, std::string_view fingerprint);

/// Whether the user must have confirmed a server's key on this device before signing in there.
bool must_be_confirmed(settings::HostKeyPolicy policy, const HostKeyTarget& target);

/// The policy as the log names it.
std::string_view log_text(settings::HostKeyPolicy policy);

}  // namespace vostel::connect
