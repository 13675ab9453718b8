#pragma once

#include <optional>

#include "crypto/key32.h"

/// The newest revision up to which an account has audited its own history. It is synchronized in the
/// account's settings, sealed so that no server can forge it.
namespace vostel::people {

std::string kt_progress_seal(const crypto::Key32& data_key, std::string_view account, uint32_t revision);

/// Returns nothing for a token that belongs to another account or was modified.
std::optional<uint32_t> kt_progress_open(const crypto::Key32& data_key, std::string_view account,
                                         std::string_view token);

}  // namespace vostel::people
