#pragma once

#include <string_view>

#include "base/file.h"

namespace vostel::platform {

fs::path home_folder();  ///< else the current folder, else "/"
// As the desktop names them, else the home folder.
fs::path downloads_folder();
fs::path documents_folder();

/// Where one build of the program keeps its things; builds with another identifier have others.
struct Folders {
  fs::path data;        ///< what belongs to the user: settings, the updates
  fs::path local_data;  ///< what belongs to the user on this device: databases, sealed files
  fs::path logs;

  static Folders of(std::string_view identifier);
};

}  // namespace vostel::platform
