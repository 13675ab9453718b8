#pragma once

#include <string>
#include <vector>

#include "base/file.h"

namespace vostel::vault::openssh {

struct ConfigLine;
using ConfigLines = std::vector<ConfigLine>;

/// A line of an OpenSSH client configuration, unless it is blank or a comment.
struct ConfigLine {
  std::string text;     ///< as it was written: `IdentityFile "~/.ssh/my key" # for work`
  std::string name;     ///< "IdentityFile"
  std::string keyword;  ///< the same in lower case
  std::vector<std::string> words;
  std::vector<ConfigLines> files;  ///< the contents of the files that an Include line names
};

struct ConfigFile {
  ConfigLines lines;
  std::vector<std::string> warnings;  ///< of lines and included files that can't be read
};

/// Reads a configuration with all files that it includes. `home` is the user's home folder, which replaces
/// "~".
Result<ConfigFile> read_config(const fs::path& file, const fs::path& home);

}  // namespace vostel::vault::openssh
