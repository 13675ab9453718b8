#include "vault/icon_update.h"

#include <gtest/gtest.h>

namespace vostel::vault {
namespace {

TEST(IconUpdate, AcceptsOnlyWellFormedIds) {
  std::string longest(64, 'a');
  struct Case {
    json::value icon;
    IconUpdate update;
  };
  for (auto& [icon, update] : std::vector<Case>{
           {"server-01.linux", "server-01.linux"},
           {json::string(longest), longest},
           {json::string(longest + "a"), KeepIcon{}},
           {"Server", KeepIcon{}},
           {"a/b", KeepIcon{}},
           {1, KeepIcon{}},
           {"", ClearIcon{}},
           {nullptr, ClearIcon{}},
       })
    EXPECT_EQ(read_icon_update({{"icon", icon}}), update) << icon;
  EXPECT_EQ(read_icon_update({}), IconUpdate(KeepIcon{}));
}

}  // namespace
}  // namespace vostel::vault
