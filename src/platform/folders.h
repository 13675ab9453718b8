#pragma once

#include <string_view>

#include "base/file.h"

namespace vostel::platform {

fs::path home_folder();  ///< if unknown, the current folder, or else "/"
// The folders that the desktop has configured, or else the home folder.
fs::path downloads_folder();
fs::path documents_folder();

/// The folders of a build of the program. Builds with another identifier have others.
struct Folders {
  fs::path data;        ///< the user's settings, and updates
  fs::path local_data;  ///< the user's data for this device: databases, encrypted files
  fs::path logs;

  static Folders of(std::string_view identifier);
};

}  // namespace vostel::platform
