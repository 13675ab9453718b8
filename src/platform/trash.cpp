#include "platform/trash.h"

#include <gio/gio.h>

#include "platform/gobject.h"

namespace vostel::platform {
namespace {

/// Without the desktop's service for network drives, which may not respond.
GObjectRef<GFile> local_file(const fs::path& path) {
  return GObjectRef<GFile>(g_vfs_get_file_for_path(g_vfs_get_local(), path.c_str()));
}

}  // namespace

bool has_trash(const fs::path& file) {
  constexpr auto* wanted = G_FILE_ATTRIBUTE_ACCESS_CAN_TRASH;
  GObjectRef<GFileInfo> found(g_file_query_info(local_file(file).get(), wanted,
                                                G_FILE_QUERY_INFO_NOFOLLOW_SYMLINKS, nullptr, nullptr));
  return found && g_file_info_get_attribute_boolean(found.get(), wanted);
}

Result<void> move_to_trash(const fs::path& file) {
  auto move = [&](GError** error) { return g_file_trash(local_file(file).get(), nullptr, error); };
  // When several files go to a drive that has no trash folder yet, each tries to create it, and only one can.
  if (move(nullptr)) return {};
  GError* error = nullptr;
  if (move(&error)) return {};
  auto failed = fail(std::string("Failed to move to the trash: ") + error->message);
  g_error_free(error);
  return failed;
}

}  // namespace vostel::platform
