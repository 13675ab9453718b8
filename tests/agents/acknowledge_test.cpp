#include "agents/acknowledge.h"

#include <gtest/gtest.h>

namespace vostel::agents {
namespace {

using Names = std::vector<std::string>;

TEST(Acknowledge, NotesEachHostOnceUnderTheGrantThatGovernsIt) {
  std::set<std::string> shares{"own"}, blocked{"blocked"};
  std::map<std::string, bool> grants{{"parent", false}, {"child", true}};
  auto keys = [](const std::string& host) -> Names {
    if (host == "deep") return {"child", "parent"};
    if (host == "lone") return {};
    return {"other", "parent"};
  };
  AcknowledgedHosts acknowledged{{"parent", {"old"}}};
  EXPECT_EQ(acknowledge_agent_hosts({"own", "blocked", "new", "deep", "lone", "old", "new"}, shares, blocked,
                                    grants, keys, acknowledged),
            Names{"new"});
  EXPECT_EQ(acknowledged, (AcknowledgedHosts{{"parent", {"new", "old"}}}));
}

TEST(Labels, ChangeOnlyWhereAnotherOneIsNamed) {
  std::map<std::string, std::optional<std::string>> labels{{"a", "x"}, {"b", std::nullopt}};
  EXPECT_FALSE(label_changed("a", "x", labels));
  EXPECT_TRUE(label_changed("a", "X", labels));
  EXPECT_TRUE(label_changed("a", std::nullopt, labels));
  EXPECT_TRUE(label_changed("b", "x", labels));
  EXPECT_FALSE(label_changed("b", std::nullopt, labels));
  EXPECT_FALSE(label_changed("c", "x", labels));
}

}  // namespace
}  // namespace vostel::agents
