/*
 * Checks that one process at a time holds an identifier. A successful claim yields an object for
 * the first instance and an empty one for a later instance, whose start has then been passed to
 * the first one's handler; an error means that the start could not be passed on. The random
 * identifiers keep parallel test runs apart.
 */
#include "platform/single_instance.h"

#include <gmock/gmock.h>

#include <future>

#include "base/encoding.h"
#include "base/random.h"
#include "support/must.h"

namespace vostel::platform {
namespace {

TEST(SingleInstance, PassesItsStartToTheFirstInstance) {
  std::string identifier = "vostel-test-" + to_hex(random_array<6>());
  std::promise<SingleInstance::Start> heard;
  auto first = test::must(
      SingleInstance::claim(identifier, {}, {":0"}, [&](auto start) { heard.set_value(std::move(start)); }));
  ASSERT_TRUE(first);
  // Each claim opens the lock file separately, so a second claim in the same process behaves like one of
  // another process.
  EXPECT_FALSE(test::must(
      SingleInstance::claim(identifier, {{"a b", ""}, "terminal_TIME7"}, {":0", "wayland-0"}, {})));
  // Waits for the handler, which may run on another thread than this one.
  auto start = heard.get_future().get();
  EXPECT_EQ(start.arguments, (std::vector<std::string>{"a b", ""}));
  EXPECT_EQ(start.startup_id, "terminal_TIME7");
  // Destroying the object gives up the identifier, so the next claim is a first one again.
  first.reset();
  EXPECT_TRUE(test::must(SingleInstance::claim(identifier, {}, {}, {})));
}

TEST(SingleInstance, PassesNothingToAnotherSessionOfTheUser) {
  std::string identifier = "vostel-test-" + to_hex(random_array<6>());
  auto first = test::must(SingleInstance::claim(identifier, {}, {":0", "wayland-0"}, {}));
  // The two lists share no display. In the test above, ":0" in both was enough.
  auto second = SingleInstance::claim(identifier, {}, {"localhost:10.0"}, {});
  ASSERT_FALSE(second);
  EXPECT_THAT(second.error().text, testing::HasSubstr("on display :0."));
}

TEST(SingleInstance, ReportsAFirstInstanceThatDoesNotRespond) {
  std::string identifier = "vostel-test-" + to_hex(random_array<6>());
  std::promise<void> go_on;
  auto first = test::must(SingleInstance::claim(
      identifier, {}, {}, [stuck = go_on.get_future().share()](auto) { stuck.wait(); }));
  auto second = SingleInstance::claim(identifier, {}, {}, {}, std::chrono::milliseconds(1));
  // Comes before the assertions, as a failed one returns at once and would leave the handler stuck
  // while `first` is destroyed.
  go_on.set_value();
  ASSERT_FALSE(second);
  EXPECT_THAT(second.error().text, testing::HasSubstr("does not respond"));
}

}  // namespace
}  // namespace vostel::platform
