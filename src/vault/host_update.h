#pragma once

#include "vault/host.h"

namespace vostel::vault {

/// Applies a page's changes. Members that aren't named, or whose new value is unusable, stay as they are.
void apply_host_updates(SshHost& host, const json::object& updates);

}  // namespace vostel::vault
