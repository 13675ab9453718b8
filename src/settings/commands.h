#pragma once

#include "bridge/commands.h"
#include "settings/store_file.h"

namespace vostel::settings {

/// The files in which pages store the user's settings. Pages can't access any others.
struct StoreFiles {
  explicit StoreFiles(const fs::path& folder);
  std::map<std::string, StoreFile, std::less<>> by_name;

  StoreFile& settings() { return by_name.at("settings.local.json"); }
};

void add_commands(bridge::Commands& commands);

}  // namespace vostel::settings
