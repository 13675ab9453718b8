#pragma once

#include <optional>
#include <string_view>

#include "wire/keys/armor.h"
#include "wire/keys/private_key.h"

namespace vostel::wire {

/// Reads a PEM key of the kind "RSA PRIVATE KEY" or "EC PRIVATE KEY", as older OpenSSH and OpenSSL wrote
/// them.
Result<PrivateKey, KeyError> read_pem_key(const Armor& armor, std::optional<std::string_view> passphrase);

}  // namespace vostel::wire
