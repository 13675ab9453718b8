/*
 * Turns a typed path into a real one with all links resolved, or into an error text for the user.
 */
#include "sessions/files/local_paths.h"

#include "platform/folders.h"

namespace vostel::sessions {

Result<std::string> canonicalize(const std::string& path) {
  fs::path full = path;
  // "~/docs" loses two characters and "~" just one, as substr() can't start beyond the end.
  if (path == "~" || path.starts_with("~/"))
    full = platform::home_folder() / path.substr(std::min<size_t>(2, path.size()));
  std::error_code error;
  fs::path canonical = fs::canonical(full.lexically_normal(), error);
  if (!error) return canonical.string();
  if (error == std::errc::no_such_file_or_directory) return fail("Path not found: " + path);
  if (error == std::errc::permission_denied) return fail("Permission denied: " + path);
  return fail("Failed to resolve path: " + error.message());
}

}  // namespace vostel::sessions
