#include "platform/single_instance.h"

#include <gtest/gtest.h>

#include <future>

#include "base/encoding.h"
#include "base/random.h"

namespace vostel::platform {
namespace {

TEST(SingleInstance, PassesItsStartToTheFirstInstance) {
  std::string identifier = "vostel-test-" + to_hex(random_array<6>());
  std::promise<SingleInstance::Start> heard;
  auto first = SingleInstance::claim(identifier, {}, [&](auto start) { heard.set_value(std::move(start)); });
  ASSERT_TRUE(first);
  // Each claim opens the lock file separately, so a second claim in the same process behaves like one of
  // another process.
  EXPECT_FALSE(SingleInstance::claim(identifier, {{"a b", ""}, "terminal_TIME7"}, {}));
  auto start = heard.get_future().get();
  EXPECT_EQ(start.arguments, (std::vector<std::string>{"a b", ""}));
  EXPECT_EQ(start.startup_id, "terminal_TIME7");
  first.reset();
  EXPECT_TRUE(SingleInstance::claim(identifier, {}, {}));
}

}  // namespace
}  // namespace vostel::platform
