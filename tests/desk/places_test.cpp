#include "desk/places.h"

#include <gtest/gtest.h>

#include "support/temp_folder.h"

namespace vostel::desk {
namespace {

TEST(Places, AreSavedAndLoadedAgain) {
  test::TempFolder folder;
  auto file = folder / ".window-state.json";
  {
    Places places(file);
    EXPECT_FALSE(places.find("main"));
    places["main"] = {.x = -10, .y = 20, .width = 900, .height = 600, .maximised = true};
    places.save();
  }
  auto place = Places(file).find("main");
  ASSERT_TRUE(place);
  EXPECT_EQ(record::to_text(*place),
            R"({"x":-10,"y":20,"width":900,"height":600,"maximised":true,"fullscreen":false})");

  ASSERT_TRUE(write_file(file, as_bytes("{ broken")));
  EXPECT_FALSE(Places(file).find("main"));
}

}  // namespace
}  // namespace vostel::desk
