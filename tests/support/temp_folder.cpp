#include "support/temp_folder.h"

#include <sys/stat.h>

#include <cstdlib>
#include <stdexcept>

namespace vostel::test {

TempFolder::TempFolder() {
  umask(022);  // tests expect the usual one, and some let another account into the folder
  std::string name = std::filesystem::temp_directory_path() / "vostel-test-XXXXXX";
  if (!mkdtemp(name.data())) throw std::runtime_error("no folder for the test");
  path_ = name;
}

TempFolder::~TempFolder() {
  std::error_code ignored;
  std::filesystem::remove_all(path_, ignored);
}

}  // namespace vostel::test
