#pragma once

#include "settings/settings.h"
#include "vault/host.h"

namespace vostel::connect {

/// The error for a server whose key isn't known, under the policy that refuses these.
std::unexpected<Error> unknown_key_refused(const vault::SshHost& host, std::string_view fingerprint);

/// The policy as the log names it.
std::string_view log_text(settings::HostKeyPolicy policy);

}  // namespace vostel::connect
