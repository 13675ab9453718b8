#pragma once

#include <optional>
#include <string>

#include "crypto/key32.h"

namespace vostel::crypto {

/// The value under which a known host is filed, so that the stored record doesn't name it: 64 hexadecimal
/// digits. `key` is the data key, or the team's key when there is a team. The hostname is taken as it stands.
std::string host_lookup_hash(const Key32& key, std::string_view hostname, uint16_t port,
                             std::optional<std::string_view> team_id = {});

}  // namespace vostel::crypto
