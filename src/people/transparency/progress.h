#pragma once

#include <optional>

#include "crypto/key32.h"

/// How far an account has audited its own history goes from device to device in the account's settings,
/// sealed so that no server can make one up.
namespace vostel::people {

std::string kt_progress_seal(const crypto::Key32& data_key, std::string_view account, uint32_t revision);

/// Nothing for a token of another account, and for one that was changed.
std::optional<uint32_t> kt_progress_open(const crypto::Key32& data_key, std::string_view account,
                                         std::string_view token);

}  // namespace vostel::people
