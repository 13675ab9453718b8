#pragma once

#include "hosts/payload.h"

namespace vostel::hosts {

/// Applies what a page changed. Members that aren't named stay as they are, and so does whatever an unusable
/// value was meant for.
void apply_host_updates(SshHost& host, const json::object& updates);

}  // namespace vostel::hosts
