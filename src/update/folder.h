#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/file.h"

/// The folder `updates` of the data folder: what the program keeps of its releases. Pages name downloads in
/// it by their paths, and such a path is taken only when it lies where downloads lie.
namespace vostel::update {

/// Where downloads lie. The first one makes it.
fs::path downloads_folder(const fs::path& data_folder);

/// One release's manifest. `version` is one (see version.h).
fs::path manifest_file(const fs::path& data_folder, std::string_view version);

/// A path of a page without "." and "..", if it is that of the folder of downloads or lies in it. Links
/// aren't followed.
Result<fs::path> ensure_inside_update_dir(const fs::path& data_folder, std::string_view path);

/// A text as the name of one file or folder; `fallback` when nothing of it can be used.
std::string safe_file_name(std::string_view name, std::string_view fallback);

/// Removes all downloads but `keep` and what leads there. Gives what went. What can't be removed stays.
/// Blocks.
Result<std::vector<std::string>> prune_update_dir(const fs::path& data_folder,
                                                  const std::optional<fs::path>& keep);

}  // namespace vostel::update
