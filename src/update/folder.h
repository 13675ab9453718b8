#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/file.h"

/// The folder `updates` of the data folder: downloaded releases and their manifests. Pages refer to downloads
/// by their paths, and a path is accepted only if it is inside the folder of downloads.
namespace vostel::update {

/// The folder of downloads. The first download creates it.
fs::path downloads_folder(const fs::path& data_folder);

/// The path of a release's manifest. `version` must be valid (see version.h).
fs::path manifest_file(const fs::path& data_folder, std::string_view version);

/// Returns a page's path without "." and "..". Fails unless it is the folder of downloads or inside it.
/// Doesn't follow links.
Result<fs::path> ensure_inside_update_dir(const fs::path& data_folder, std::string_view path);

/// Turns a text into the name of a file or folder; returns `fallback` if no character of it can be used.
std::string safe_file_name(std::string_view name, std::string_view fallback);

/// Removes all downloads except `keep` and the folders above it. Returns the removed paths. Skips what can't
/// be removed. Blocks.
Result<std::vector<std::string>> prune_update_dir(const fs::path& data_folder,
                                                  const std::optional<fs::path>& keep);

}  // namespace vostel::update
