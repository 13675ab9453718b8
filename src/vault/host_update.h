#pragma once

#include "vault/host.h"

namespace vostel::vault {

/// Applies what a page changed. Members that aren't named stay as they are, and so does whatever an unusable
/// value was meant for.
void apply_host_updates(SshHost& host, const json::object& updates);

}  // namespace vostel::vault
