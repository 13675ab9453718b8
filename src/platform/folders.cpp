#include "platform/folders.h"

#include <glib.h>

#include <cstdlib>

namespace vostel::platform {
namespace {

fs::path special_folder(GUserDirectory which) {
  const char* folder = g_get_user_special_dir(which);
  return folder ? fs::path(folder) : home_folder();
}

}  // namespace

fs::path home_folder() {
  if (const char* home = g_get_home_dir(); home && *home) return home;
  std::error_code error;
  fs::path current = fs::current_path(error);
  return error ? "/" : current;
}

fs::path downloads_folder() { return special_folder(G_USER_DIRECTORY_DOWNLOAD); }
fs::path documents_folder() { return special_folder(G_USER_DIRECTORY_DOCUMENTS); }

Folders Folders::of(std::string_view identifier) {
  // Linux desktops don't distinguish between data that is synchronized and data that stays on the device.
  fs::path data = fs::path(g_get_user_data_dir()) / identifier;
  return {data, data, data / "logs"};
}

}  // namespace vostel::platform
