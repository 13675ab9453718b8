#pragma once

#include "vault/host.h"

namespace vostel::vault {

/// The keys that a host is signed in to with, by the ids of their entries, in the order in which they are
/// tried. A host that was imported with several keys has them all until another than the first is chosen for
/// it.
std::vector<std::string> sign_in_key_ids(const SshHost& host);

}  // namespace vostel::vault
