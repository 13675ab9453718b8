#include "agents/rules/shares.h"

#include <gmock/gmock.h>

#include "support/must.h"

namespace vostel::agents {
namespace {

using test::must;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

template <class T>
T read(std::string_view text) {
  return must(record::from_json<T>(json::parse(text)));
}

/// Folders a > b > c, and d of a team inside a; a host in each, and one at the top.
const auto tree = read<Tree>(R"({
  "folders": {"a": {"name": "A"}, "b": {"name": "B", "parentId": "a"}, "c": {"name": "C", "parentId": "b"},
              "d": {"name": "D", "parentId": "a", "teamId": "t"}, "e": {"name": "E", "parentId": "d", "teamId": "t"},
              "round": {"name": "R", "parentId": "trip"}, "trip": {"name": "T", "parentId": "round"}},
  "hosts": {"in-a": {"folderId": "a", "label": {"name": "in-a", "hostname": "a", "port": 22}},
            "in-b": {"folderId": "b", "label": {"name": "in-b", "hostname": "b", "port": 22}},
            "in-c": {"folderId": "c", "label": {"name": "in-c", "hostname": "c", "port": 22}},
            "in-e": {"folderId": "e", "label": {"name": "in-e", "hostname": "e", "port": 22, "teamId": "t"}},
            "in-round": {"folderId": "round", "label": {"name": "r", "hostname": "r", "port": 22}},
            "top": {"label": {"name": "top", "hostname": "t", "port": 22}}}})");

FolderGrant grant(CommandLevel commands, bool blocked = false) {
  FolderGrant grant;
  grant.commands.value = commands;
  grant.blocked.value = blocked;
  return grant;
}

class SharingTest : public testing::Test {
 protected:
  AgentAccess access;
  AgentGrants grants;

  /// Describes each host's share in a few words.
  std::map<std::string, std::string> all(const Tree* known = &tree) {
    std::map<std::string, std::string> told;
    for (auto& [host, share] : Sharing{access, grants, known}.all())
      told[host] = std::string(boost::describe::enum_to_string(share.commands.value, "")) +
                   (share.folder ? " by " + *share.folder : "") + (share.unacknowledged ? ", new" : "");
    return told;
  }
};
using Told = std::map<std::string, std::string>;

TEST_F(SharingTest, UsesTheGrantOfTheNearestFolder) {
  set_folder_grant(grants, &tree, "a", grant(CommandLevel::full));
  EXPECT_EQ(all(), (Told{{"in-a", "full by a"}, {"in-b", "full by a"}, {"in-c", "full by a"}}));
  set_folder_grant(grants, &tree, "b", grant(CommandLevel::ask));
  EXPECT_EQ(all(), (Told{{"in-a", "full by a"}, {"in-b", "ask by b"}, {"in-c", "ask by b"}}));
  set_folder_grant(grants, &tree, "b", grant(CommandLevel::ask, true));
  EXPECT_EQ(all(), (Told{{"in-a", "full by a"}}));

  // A host's own share takes precedence, and a blocked host is never shared.
  access.hosts["in-b"].commands.value = CommandLevel::allowlist;
  EXPECT_EQ(all(), (Told{{"in-a", "full by a"}, {"in-b", "allowlist"}}));
  grants.blockedHosts = Ids{"in-a", "in-b"};
  EXPECT_EQ(all(), Told());
}

TEST_F(SharingTest, SharesNoFoldersUntilTheTreeIsKnown) {
  set_folder_grant(grants, nullptr, "a", grant(CommandLevel::full));
  EXPECT_EQ(all(nullptr), Told());
  EXPECT_EQ(all()["in-a"], "full by a, new");  // the user hasn't seen yet which hosts are in the folder
}

TEST_F(SharingTest, AppliesAGrantOnlyWithinItsTeam) {
  set_folder_grant(grants, &tree, "a", grant(CommandLevel::full));
  EXPECT_FALSE(all().contains("in-e"));
  set_folder_grant(grants, &tree, "d", grant(CommandLevel::ask));
  EXPECT_EQ(all()["in-e"], "ask by d");
  set_folder_grant(grants, &tree, "trip", grant(CommandLevel::ask));
  EXPECT_EQ(all()["in-round"], "ask by trip");
}

TEST_F(SharingTest, RestrictsNewHostsUntilTheyAreAcknowledged) {
  set_folder_grant(grants, &tree, "a", grant(CommandLevel::full));
  auto later = tree;
  later.hosts["joined"] = {"b", {"joined", "j", 22, {}, {}, {}}};
  EXPECT_EQ(all(&later)["joined"], "full by a, new");
  auto share = TeamPolicies().in_force(*Sharing{access, grants, &later}.share_of("joined"));
  EXPECT_EQ(share.commands.value, CommandLevel::ask);

  EXPECT_THAT(acknowledge(grants, access, &later, {"joined", "in-a", "top", "nobody"}),
              ElementsAre("joined"));
  EXPECT_THAT(acknowledge(grants, access, &later, {"joined"}), IsEmpty());
  EXPECT_EQ(all(&later)["joined"], "full by a");

  // Changing the levels keeps acknowledged hosts; blocking forgets them.
  set_folder_grant(grants, &tree, "a", grant(CommandLevel::ask));
  EXPECT_EQ(all(&later)["joined"], "ask by a");
  set_folder_grant(grants, &tree, "a", grant(CommandLevel::ask, true));
  set_folder_grant(grants, &tree, "a", grant(CommandLevel::ask));
  EXPECT_EQ(all(&later)["joined"], "ask by a, new");
}

TEST_F(SharingTest, KeepsHostsAcknowledgedWhenAParentsGrantApplies) {
  set_folder_grant(grants, &tree, "b", grant(CommandLevel::ask));
  set_folder_grant(grants, nullptr, "a", grant(CommandLevel::full));
  set_folder_grant(grants, &tree, "b", {});
  EXPECT_EQ(all(), (Told{{"in-a", "full by a, new"}, {"in-b", "full by a"}, {"in-c", "full by a"}}));
}

TEST_F(SharingTest, RestrictsHostsThatLeaveTheGrantOfAnInnerFolder) {
  auto deleted = tree;
  deleted.folders.erase("b");
  deleted.folders["c"].parentId = "a";
  deleted.hosts["in-b"].folderId = "a";
  auto moved = tree;
  moved.hosts["in-b"].folderId = moved.hosts["in-c"].folderId = "a";
  for (auto& later : {deleted, moved})
    for (bool blocked : {false, true})
      for (bool outer_first : {false, true}) {
        SCOPED_TRACE(testing::Message() << "blocked: " << blocked << ", outer first: " << outer_first);
        grants = {};
        if (outer_first) set_folder_grant(grants, &tree, "a", grant(CommandLevel::full));
        set_folder_grant(grants, &tree, "b", grant(CommandLevel::ask, blocked));
        if (!outer_first) set_folder_grant(grants, &tree, "a", grant(CommandLevel::full));
        follow_tree(grants, later);
        EXPECT_EQ(all(&later),
                  (Told{{"in-a", "full by a"}, {"in-b", "full by a, new"}, {"in-c", "full by a, new"}}));
      }
}

TEST_F(SharingTest, RestrictsHostsThatEarlierVersionsLeftAcknowledged) {
  set_folder_grant(grants, &tree, "a", grant(CommandLevel::full));
  grants.folders["b"] =
      grant(CommandLevel::ask, true);  // as stored, with its hosts still acknowledged for "a"
  follow_tree(grants, tree);
  auto moved = tree;
  moved.hosts["in-b"].folderId = "a";
  follow_tree(grants, moved);
  EXPECT_EQ(all(&moved), (Told{{"in-a", "full by a"}, {"in-b", "full by a, new"}}));
}

TEST_F(SharingTest, FollowsChangesOfTheTree) {
  set_folder_grant(grants, &tree, "b", grant(CommandLevel::full));
  auto moved = tree;
  moved.hosts["in-c"].folderId = "a";
  moved.hosts.erase("in-b");
  moved.folders["b"].name = "New name";
  follow_tree(grants, moved);
  EXPECT_EQ(grants.folders["b"].label.name, "New name");
  EXPECT_EQ(all(), (Told{{"in-b", "full by b"}, {"in-c", "full by b, new"}}));
}

TEST_F(SharingTest, RestrictsHostsWithANewAddress) {
  auto former = tree;
  former.hosts["in-a"].label.way = "";
  set_folder_grant(grants, &former, "a", grant(CommandLevel::full));
  auto edited = former;
  edited.hosts["in-b"].label.name = "New name";
  edited.hosts["in-c"].label.port = 2222;
  edited.hosts["in-a"].label.way = "10.0.0.1:22";
  follow_tree(grants, Tree());  // the vault was damaged until an older copy took its place
  follow_tree(grants, edited);
  EXPECT_EQ(all(&edited),
            (Told{{"in-a", "full by a, new"}, {"in-b", "full by a"}, {"in-c", "full by a, new"}}));
}

TEST(Sharing, ValidatesSharesFromPages) {
  auto input = [](std::string more) {
    return read<HostShareInput>(R"({"commands":"allowlist","files":"none","filesAsRoot":true,)" + more +
                                R"("label":{"name":"n","hostname":"h","port":22}})");
  };
  auto share = must(validate_shared_server(input(R"("rules":["df  *"," df *","id"],)")));
  EXPECT_THAT(share.rules, ElementsAre("df *", "id"));
  EXPECT_FALSE(share.filesAsRoot);
  EXPECT_THAT(validate_shared_server(input(R"("rules":[" ls*"],)")).error().text,
              HasSubstr("\"ls*\": * stands"));

  auto many = input("");
  for (int i = 0; i < 200; ++i) many.rules.push_back("run " + std::to_string(i));
  many.rules.push_back("run  7");
  EXPECT_EQ(must(validate_shared_server(many)).rules.size(), 200);
  many.rules.push_back("one more");
  EXPECT_EQ(validate_shared_server(many).error().text, "A server holds at most 200 rules.");

  many.label.hostname = "  ";
  EXPECT_EQ(validate_shared_server(many).error().text, "A shared server needs its name and address.");
  EXPECT_EQ(validate_shared_folder(read<FolderGrantInput>(R"({"label":{"name":" "}})")).error().text,
            "A shared folder needs its name.");
}

TEST(Sharing, KeepsAgentsOutOfTeamsWithoutAPolicy) {
  TeamPolicies policies({{"open", {}}, {"strict", Limits{CommandLevel::ask, FileAccess::read, {}}}});
  auto label = [](std::optional<std::string> team) { return HostLabel{"n", "h", 22, {}, team, {}}; };
  EXPECT_TRUE(policies.admits(label({})));
  EXPECT_TRUE(policies.admits(label("open")));
  EXPECT_FALSE(policies.admits(label("other")));

  EffectiveShare share;
  share.commands.value = CommandLevel::full;
  share.label = label("strict");
  EXPECT_EQ(policies.in_force(share).commands.value, CommandLevel::ask);
  TeamPolicies changed({{"open", {}}, {"strict", {}}, {"new", {}}});
  EXPECT_THAT(policies.difference(changed), ElementsAre("new", "strict"));
}

// Files of earlier versions contain these texts.
TEST(Records, KeepTheirStoredFormat) {
  auto access = read<AgentAccess>("{}");
  EXPECT_FALSE(access.enabled);
  EXPECT_EQ(access.port, 47823);
  constexpr auto text =
      R"({"enabled":true,"port":1024,"keys":[{"id":"i","name":"n","tokenHash":"h","createdAt":1}],)"
      R"("hosts":{"x":{"commands":"allowlist","files":"readWrite","rules":["id"],"filesAsRoot":true,)"
      R"("label":{"name":"n","hostname":"h","port":22,"teamId":"t"}}}})";
  EXPECT_EQ(record::to_text(read<AgentAccess>(text)), text);
  constexpr auto grants =
      R"({"folders":{"f":{"blocked":false,"commands":"ask","files":"none","rules":[],"filesAsRoot":false,)"
      R"("label":{"name":"F"}}},"blockedHosts":["a","b"],"acknowledged":{"f":["x"]},)"
      R"("servers":{"x":{"name":"n","hostname":"h","port":22}}})";
  EXPECT_EQ(record::to_text(read<AgentGrants>(grants)), grants);
  EXPECT_FALSE(record::from_json<HostShare>(json::parse(R"({"commands":"rules"})")));
  EXPECT_FALSE(record::from_json<AgentAccess>(json::parse(R"({"port":70000})")));
}

/// Shares as an earlier release reads and writes them.
struct EarlierShare : Levels {
  OrDefault<HostLabel> label;
};
BOOST_DESCRIBE_STRUCT(EarlierShare, (Levels), (label))

TEST(Records, AllowNothingUnconfirmedAfterAnEarlierReleaseHasWrittenThem) {
  auto share =
      read<HostShare>(R"({"commands":"full","files":"readWrite","rules":["id"],"filesAsRoot":true})");
  auto allowed = share;
  restrict_moved(share);
  restrict_moved(share);
  auto stored = record::to_text(share);
  auto returned = read<HostShare>(record::to_text(read<EarlierShare>(stored)));
  EXPECT_EQ(returned.commands, CommandLevel::ask);
  EXPECT_EQ(returned.files, FileAccess::none);
  EXPECT_FALSE(returned.filesAsRoot);
  EXPECT_FALSE(confirm_moved(returned));

  // The earlier release may also have left the file as it was.
  auto kept = read<HostShare>(stored);
  EXPECT_TRUE(confirm_moved(kept));
  EXPECT_EQ(kept, allowed);
}

}  // namespace
}  // namespace vostel::agents
