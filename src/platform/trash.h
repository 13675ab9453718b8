#pragma once

#include "base/file.h"
#include "base/result.h"

/// The desktop's trash. These functions block.
namespace vostel::platform {

/// Whether a file can be moved there. Some drives have none.
bool has_trash(const fs::path& file);

/// Moves a file there, a folder with all that is in it, or a link without its target.
Result<void> move_to_trash(const fs::path& file);

}  // namespace vostel::platform
