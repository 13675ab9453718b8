#include "agents/access/store.h"

#include <gmock/gmock.h>

#include "support/must.h"
#include "support/temp_folder.h"

namespace vostel::agents {
namespace {

using test::must;

class AgentStoreTest : public testing::Test {
 protected:
  AgentStore open(std::string_view user = "u1") { return {folder.path(), user, keys}; }
  /// Returns the only file with this ending.
  fs::path file(std::string_view ending) {
    for (auto& entry : fs::directory_iterator(folder / "agent-access"))
      if (entry.path().string().ends_with(ending) && !entry.path().stem().string().contains(".broken")) {
        bool is_access = ending == ".bin";
        if (!is_access || entry.path().stem().extension().empty()) return entry.path();
      }
    throw std::runtime_error("no such file");
  }

  test::TempFolder folder;
  crypto::DeviceKeys keys = crypto::derive_device_keys(crypto::Key32::random());
};

TEST_F(AgentStoreTest, KeepsSeparateSettingsForEachAccount) {
  auto nothing = must(open().load());
  EXPECT_FALSE(nothing.access.enabled);
  nothing.access.enabled = {true};
  nothing.grants.blockedHosts = Ids{"h"};
  must(open().save(nothing.access));
  must(open().save(nothing.grants));
  auto loaded = must(open().load());
  EXPECT_TRUE(loaded.access.enabled);
  EXPECT_TRUE(loaded.grants.blockedHosts.contains("h"));
  EXPECT_FALSE(must(open("u2").load()).access.enabled);
}

// The damaged file may have contained a block or a limit.
TEST_F(AgentStoreTest, TurnsAgentsOffWhenAFileIsDamaged) {
  for (std::string broken : {".grants.bin", ".bin"}) {
    Documents documents;
    documents.access.enabled = {true};
    must(open().save(documents.access));
    must(open().save(documents.grants));
    must(write_file(file(broken), to_bytes("no seal of this device at all")));
    for (int start : {1, 2}) {
      auto loaded = must(open().load());
      EXPECT_FALSE(loaded.access.enabled) << broken << start;
      EXPECT_EQ(loaded.access.settingsLost, true) << broken << start;
    }
  }
  size_t kept = 0;
  for (auto& entry : fs::directory_iterator(folder / "agent-access"))
    kept += entry.path().string().contains("broken");
  EXPECT_EQ(kept, 2);
}

TEST_F(AgentStoreTest, KeepsFilesThatCannotBeReadNow) {
  Documents documents;
  documents.access.enabled = {true};
  must(open().save(documents.access));
  must(open().save(documents.grants));
  auto grants = file(".grants.bin");
  auto away = grants;
  fs::rename(grants, away += ".away");
  fs::create_directory(grants);  // fails to open, like a file on a failing disk
  EXPECT_FALSE(open().load());
  fs::remove(grants);
  fs::rename(away, grants);
  EXPECT_TRUE(must(open().load()).access.enabled);
}

TEST(Activity, LimitsTheNumberOfEntriesAndTheirTexts) {
  ActivityList list;
  ActivityEntry entry;
  std::string letters;
  for (int i = 0; i < 10'000; ++i) letters += "ä";
  entry.at = 1;
  entry.detail = letters;
  entry.message = letters;
  list.add(entry);
  entry.detail += "x";
  list.add(entry);
  EXPECT_EQ(list.entries[0].truncated, false);
  EXPECT_EQ(list.entries[1].truncated, true);
  EXPECT_EQ(list.entries[1].detail, letters + "…");
  EXPECT_EQ(list.entries[0].message->size(), 500 * 2 + 3);
  for (int i = 2; i <= 500; ++i) {
    entry.detail = std::to_string(i);
    entry.at = i;
    list.add(entry);
  }
  EXPECT_EQ(list.entries.size(), 500);
  EXPECT_EQ(list.entries.back().detail, "500");
  ASSERT_TRUE(list.removed);
  EXPECT_EQ(list.removed->count, 1);
  EXPECT_EQ(list.removed->until, 1);
}

TEST(Activity, KeepsCommandsWhenOtherEntriesFloodTheLog) {
  using enum ActivityKind;
  using enum ActivityOutcome;
  ActivityList list;
  auto add = [&](int count, ActivityKind kind, ActivityOutcome outcome) {
    for (int i = 0; i < count; ++i) list.add({.kind = kind, .detail = std::to_string(i), .outcome = outcome});
  };
  auto count = [&](ActivityKind kind, ActivityOutcome outcome) {
    return std::ranges::count_if(list.entries,
                                 [&](auto& entry) { return entry.kind == kind && entry.outcome == outcome; });
  };
  add(1, command, allowed);
  add(1, command, denied);
  add(600, readFile, failed);
  EXPECT_EQ(count(command, allowed), 1);
  EXPECT_EQ(count(command, denied), 1);
  add(600, readFile, refused);  // refused attempts cost an agent nothing
  EXPECT_EQ(count(command, allowed), 1);

  add(600, writeFile, allowed);
  add(600, readFile, allowed);
  EXPECT_EQ(count(writeFile, allowed), 250);
  EXPECT_EQ(count(readFile, allowed), 250);  // the user must still see the latest actions
}

TEST(Activity, KeepsAnActionWhenTheSameOneFollowsAgainAndAgain) {
  ActivityList list;
  list.add({.detail = "cat .ssh/id_ed25519"});
  for (int i = 0; i < 600; ++i)
    for (std::string command : {"uptime", "id"}) list.add({.detail = command});
  EXPECT_EQ(list.entries.size(), 500);
  EXPECT_EQ(list.entries[0].detail, "cat .ssh/id_ed25519");
  EXPECT_EQ(list.removed->count, 701);
}

}  // namespace
}  // namespace vostel::agents
