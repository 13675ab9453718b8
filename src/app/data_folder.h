#pragma once

#include "base/file.h"

namespace vostel::app {

/// Creates the folder for all of the program's data, unless it exists. Fails if it belongs to another user,
/// for example because vostel was once started as root with the user's home folder. To prevent that, also
/// fails for root in another user's folder. Without file locks, or on a read-only disk, it fails because the
/// vaults couldn't be opened. The error is for the user.
Result<void> open_data_folder(const fs::path& folder);

/// Removes what interrupted runs were writing. Leaves folders alone in which users have files of their own.
/// Call it only while no other process uses the data.
void remove_unfinished_data(const fs::path& folder);

}  // namespace vostel::app
