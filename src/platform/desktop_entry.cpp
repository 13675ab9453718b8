/*
 * Writes a desktop entry for the running executable into the user's applications folder, then has
 * GIO load that file and make it the default for the scheme's links. The file must therefore be in
 * place before GIO is asked.
 */
#include "platform/desktop_entry.h"

#include <gio/gdesktopappinfo.h>

#include "base/file.h"

namespace vostel::platform {

Result<void> register_program(const std::string& identifier, const std::string& scheme,
                              const fs::path& icon) {
  std::error_code error;
  fs::path program = fs::read_symlink("/proc/self/exe", error);
  if (error) return fail(error.message());

  fs::path folder = fs::path(g_get_user_data_dir()) / "applications";
  fs::create_directories(folder, error);
  // The scheme is part of the name, so a second scheme gets its own entry instead of replacing the
  // first.
  fs::path file = folder / (identifier + "." + scheme + ".desktop");
  std::string type = "x-scheme-handler/" + scheme;
  // TryExec takes the entry out of the menu once the program has been deleted.
  auto entry = fmt::format(
      "[Desktop Entry]\nType=Application\nName=vostel\nGenericName=SSH client\nIcon={}\n"
      "Categories=Network;RemoteAccess;\nStartupNotify=true\nStartupWMClass=vostel\nTryExec={}\n"
      "Exec=\"{}\" %u\nMimeType={};\n",
      icon.native(), program.native(), program.native(), type);
  // The entry contains the program's path, so a moved program leads to a new text and is written
  // again. An unreadable file counts as different.
  if (auto present = read_file(file); !present || *present != to_bytes(entry))
    TRY(write_file(file, as_bytes(entry), 0644));

  GDesktopAppInfo* info = g_desktop_app_info_new_from_filename(file.c_str());
  if (!info) return fail("the desktop did not accept the entry");
  GError* failure = nullptr;
  g_app_info_set_as_default_for_type(G_APP_INFO(info), type.c_str(), &failure);
  g_object_unref(info);
  if (!failure) return {};
  auto reason = fail(failure->message);
  g_error_free(failure);
  return reason;
}

}  // namespace vostel::platform
