#include "platform/single_instance.h"

#include <gtest/gtest.h>

#include <future>

#include "base/encoding.h"
#include "base/random.h"

namespace vostel::platform {
namespace {

TEST(SingleInstance, HandsArgumentsToTheFirst) {
  std::string identifier = "vostel-test-" + to_hex(random_array<6>());
  std::promise<SingleInstance::Arguments> heard;
  auto first =
      SingleInstance::claim(identifier, {}, [&](auto arguments) { heard.set_value(std::move(arguments)); });
  ASSERT_TRUE(first);
  // Within one process the lock file is opened anew, so this claim is as strange to the first as another
  // program's.
  EXPECT_FALSE(SingleInstance::claim(identifier, {"a b", ""}, {}));
  EXPECT_EQ(heard.get_future().get(), (SingleInstance::Arguments{"a b", ""}));
  first.reset();
  EXPECT_TRUE(SingleInstance::claim(identifier, {}, {}));
}

}  // namespace
}  // namespace vostel::platform
