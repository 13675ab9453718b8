#pragma once

#include <string>

#include "base/result.h"

namespace vostel::sharing {

/// Under which name the sequence number of a list of shares is kept. Ids are letters, digits and "-", at most
/// 128.
Result<std::string> share_sequence_key(std::string_view first_id, std::string_view second_id);

}  // namespace vostel::sharing
