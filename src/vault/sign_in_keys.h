#pragma once

#include "vault/host.h"

namespace vostel::vault {

/// The entry ids of a host's keys, in the order in which they are tried. A host that was imported with
/// several keys uses them all until the user chooses another than the first.
std::vector<std::string> sign_in_key_ids(const SshHost& host);

/// The password that a host signs in with, or null. With an identity, it's that of this identity on this host
/// alone. Any other is left from a time when the host had another way to sign in.
std::shared_ptr<const SecureString> sign_in_password(const SshHost& host);

}  // namespace vostel::vault
