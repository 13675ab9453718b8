#pragma once

#include "base/file.h"

namespace vostel::app {

/// Makes the folder that holds all of the program's data, unless it's there. Fails when it belongs to
/// somebody else, as after one start as root with the user's home. So does root, who would take it away from
/// its owner. The error is a text for the user.
Result<void> open_data_folder(const fs::path& folder);

}  // namespace vostel::app
