/*
 * Works out where downloads and manifests are kept, checks paths, makes file names and clears old
 * downloads. Path checks compare normalised text and don't touch the disk. Pruning enters only the
 * folders that lead to the path it keeps, so that path has to be spelled like the folder's own
 * entries, as ensure_inside_update_dir returns it.
 */
#include "update/folder.h"

#include <algorithm>

#include "base/log.h"

namespace vostel::update {
namespace {

constexpr Log log{"vostel_lib::update::commands"};

bool contains(const fs::path& folder, const fs::path& path) {
  // Whole parts are compared, so "pending" contains "pending/a" and itself, but not "pending2".
  return std::ranges::mismatch(folder, path).in1 == folder.end();
}

void remove(const fs::path& path, std::vector<std::string>& removed) {
  std::error_code error;
  fs::remove_all(path, error);  // doesn't follow links
  if (error)
    log.warn("Failed to prune update artifact {}: {}", path.native(), error.message());
  else
    removed.push_back(path.native());
}

Result<void> prune(const fs::path& folder, const std::optional<fs::path>& keep,
                   std::vector<std::string>& removed) {
  std::error_code error;
  fs::directory_iterator entry(folder, error);
  if (error) return fail("Failed to read the update directory: " + error.message());
  std::vector<fs::directory_entry> entries;
  // The list is complete before anything is deleted, since deleting during the walk could change
  // what it yields. A failed increment ends the loop, so the error is looked at afterwards.
  for (; entry != fs::directory_iterator(); entry.increment(error)) entries.push_back(*entry);
  if (error) return fail("Failed to read an update entry: " + error.message());
  for (auto& each : entries) {
    if (keep && *keep == each.path()) continue;
    // symlink_status describes a link itself, so a link to a folder is removed, not entered.
    if (keep && contains(each.path(), *keep) && fs::is_directory(each.symlink_status(error)))
      TRY(prune(each.path(), keep, removed));
    else
      remove(each.path(), removed);
  }
  return {};
}

}  // namespace

fs::path downloads_folder(const fs::path& data_folder) { return data_folder / "updates" / "pending"; }

fs::path manifest_file(const fs::path& data_folder, std::string_view version) {
  return data_folder / "updates" / "manifests" / (std::string(version) + ".json");
}

Result<fs::path> ensure_inside_update_dir(const fs::path& data_folder, std::string_view path) {
  auto plain = fs::path(path).lexically_normal();
  if (!plain.has_filename()) plain = plain.parent_path();  // "folder/" is "folder"
  if (!contains(downloads_folder(data_folder).lexically_normal(), plain))
    return fail("Download path is outside the managed update directory");
  return plain;
}

std::string safe_file_name(std::string_view name, std::string_view fallback) {
  std::string safe;
  for (char c : name) {
    bool stays =
        (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '.';
    bool continues_a_character = (c & 0xc0) == 0x80;
    // In UTF-8 each further byte of a character is 10xxxxxx and adds nothing, so one character
    // gives one underscore: "é b.deb" becomes "__b.deb" here and "b.deb" after trimming.
    if (!continues_a_character) safe += stays ? c : '_';
  }
  for (char edge : {'_', '.'}) {
    safe.erase(0, safe.find_first_not_of(edge));
    // If the text had only edge characters, it is empty by now and npos + 1 wraps to 0, so ".."
    // ends as the fallback.
    safe.resize(safe.find_last_not_of(edge) + 1);
  }
  return safe.empty() ? std::string(fallback) : safe;
}

Result<std::vector<std::string>> prune_update_dir(const fs::path& data_folder,
                                                  const std::optional<fs::path>& keep) {
  std::vector<std::string> removed;
  auto folder = downloads_folder(data_folder).lexically_normal();
  std::error_code absent;
  if (!fs::exists(folder, absent)) return removed;
  TRY(prune(folder, keep, removed));
  return removed;
}

}  // namespace vostel::update
