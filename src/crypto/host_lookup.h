#pragma once

#include <optional>
#include <string>

#include "crypto/key32.h"

namespace vostel::crypto {

/// The value by which a known host is looked up, so that the stored record doesn't contain its name: 64
/// hexadecimal digits. `key` is the data key, or the team's key if there is a team. The hostname isn't
/// normalized.
std::string host_lookup_hash(const Key32& key, std::string_view hostname, uint16_t port,
                             std::optional<std::string_view> team_id = {});

}  // namespace vostel::crypto
