#pragma once

#include <string_view>

#include "base/file.h"

namespace vostel::platform {

fs::path home_folder();  ///< if unknown, the current folder, or else "/"
// The folders that the desktop has configured, or else the home folder.
fs::path downloads_folder();
fs::path documents_folder();

/// Whether the home folder responds. If not, it's on a network drive whose server is gone, and all that reads
/// there blocks: GTK and the browser engine, too, when they open a dialog or start a page's process. Waits
/// for half a second at most. To be called on the main thread.
bool home_responds();

/// The folders of a build of the program. Builds with another identifier have others.
struct Folders {
  fs::path data;        ///< the user's settings, and updates
  fs::path local_data;  ///< the user's data for this device: databases, encrypted files
  fs::path logs;

  static Folders of(std::string_view identifier);
};

}  // namespace vostel::platform
