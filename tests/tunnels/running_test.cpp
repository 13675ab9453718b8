/*
 * Checks the two functions that move forwards out of the list of running ones and return them, one
 * by id and the other by the sessions that are left.
 */
#include "tunnels/running.h"

#include <gtest/gtest.h>

#include <memory>
#include <optional>
#include <set>
#include <string>

namespace vostel::tunnels {
namespace {

TEST(Running, TakesOneIdAndKeepsTheOrderOfTheRest) {
  struct Forward {
    std::string id;
    // A unique_ptr can't be copied, so the function under test has to move the elements.
    std::unique_ptr<int> port;
  };
  std::vector<Forward> running;
  for (auto [id, port] : {std::pair{"a", 1}, {"b", 2}, {"a", 3}, {"c", 4}})
    running.push_back({id, std::make_unique<int>(port)});
  auto ports = [](const std::vector<Forward>& forwards) {
    std::vector<int> ports;
    for (auto& forward : forwards) ports.push_back(*forward.port);
    return ports;
  };
  EXPECT_TRUE(take_forwards_by_id(running, "x").empty());
  EXPECT_EQ(ports(take_forwards_by_id(running, "a")), (std::vector{1, 3}));
  EXPECT_EQ(ports(running), (std::vector{2, 4}));
}

TEST(Running, ReleasesForwardsWithTheirLastSession) {
  struct Forward {
    int port;
    std::optional<std::set<std::string>> sessions;
  };
  // Without a set, a forward belongs to no session and stays; with "s" it is still in use. Only
  // the set that exists but is empty releases its forward.
  std::vector<Forward> running{{1, {}}, {2, {{"s"}}}, {3, std::set<std::string>()}};
  auto released = split_released_forwards(running);
  ASSERT_EQ(released.size(), 1);
  EXPECT_EQ(released[0].port, 3);
  EXPECT_EQ(running.size(), 2);
  EXPECT_EQ(running[0].port, 1);
}

}  // namespace
}  // namespace vostel::tunnels
