#include <gtest/gtest.h>

#include <regex>

#include "base/file.h"

namespace vostel {
namespace {

// src/floors.txt lists all folders in the order of their dependencies. Each may include files from itself and
// from the folders above it in the list.
TEST(Floors, FoldersIncludeOnlyFromThoseAboveThem) {
  const fs::path root = fs::path(VOSTEL_SOURCE_DIR) / "src";
  std::map<std::string, size_t> floors{{"front", 0}};  // the built pages include nothing
  std::istringstream names{std::string(as_text(read_file(root / "floors.txt").value()))};
  for (std::string name; std::getline(names, name);) floors.emplace(name, floors.size());

  const std::regex include(R"re(#include "([^"]+)/[^/"]+")re");
  for (auto& entry : fs::recursive_directory_iterator(root)) {
    auto extension = entry.path().extension();
    if (extension != ".h" && extension != ".cpp") continue;
    auto folder = entry.path().parent_path().lexically_relative(root).string();
    ASSERT_TRUE(floors.contains(folder)) << folder << " is missing in floors.txt";
    std::string text(as_text(read_file(entry.path()).value()));
    for (std::sregex_iterator match(text.begin(), text.end(), include), end; match != end; ++match) {
      auto from = match->str(1);
      if (!floors.contains(from)) {
        ADD_FAILURE() << entry.path() << " includes from " << from << ", which is no floor";
      } else {
        EXPECT_LE(floors[from], floors[folder]) << entry.path() << " includes from " << from;
      }
    }
  }
}

}  // namespace
}  // namespace vostel
