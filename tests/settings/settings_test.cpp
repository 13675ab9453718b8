#include "settings/settings.h"

#include "settings/commands.h"

#include <gtest/gtest.h>

#include "rt/threads.h"
#include "support/temp_folder.h"

namespace vostel::settings {
namespace {

using namespace std::chrono_literals;

TEST(StoreFile, SavesChanges) {
  test::TempFolder folder;
  auto path = folder / "new/settings.local.json";
  rt::run([](fs::path path) -> Task<> {
    StoreFile store(path);
    EXPECT_TRUE(co_await store.change({{"theme", "dark"}, {"old", 1}}));
    EXPECT_TRUE(co_await store.change({{"old", nullptr}}));
    StoreFile again(path);
    EXPECT_EQ(again.find("theme")->get_string(), "dark");
    EXPECT_EQ(again.find("old"), nullptr);
  }(path));
}

TEST(StoreFile, RevertsChangesThatCouldNotBeSaved) {
  test::TempFolder folder;
  rt::run([](fs::path path) -> Task<> {
    StoreFile store(path);
    EXPECT_TRUE(co_await store.change({{"theme", "dark"}, {"size", 12}}));
    fs::remove(path);
    fs::create_directories(path / "in the way");
    EXPECT_FALSE(co_await store.change({{"theme", "light"}, {"size", nullptr}}));
    EXPECT_EQ(store.find("theme")->get_string(), "dark");
    EXPECT_NE(store.find("size"), nullptr);
  }(folder / "settings.local.json"));
}

TEST(StoreFile, SetsADamagedFileAsideBeforeSaving) {
  test::TempFolder folder;
  auto path = folder / "settings.local.json";
  for (auto broken : {"{\"theme\":", "[]", "{\"a\":1,\"a\":2}"}) {
    ASSERT_TRUE(write_file(path, as_bytes(broken)));
    rt::run([](fs::path path) -> Task<> {
      StoreFile store(path);
      EXPECT_TRUE(co_await store.change({{"theme", "dark"}}));
    }(path));
  }
  EXPECT_EQ(read_file(folder / "settings.local.json.broken-1"), to_bytes("{\"theme\":"));
  EXPECT_TRUE(fs::exists(folder / "settings.local.json.broken-3"));
  EXPECT_EQ(read_file(path), to_bytes("{\"theme\":\"dark\"}"));
}

TEST(StoreFile, KeepsAFileThatCouldNotBeRead) {
  test::TempFolder folder;
  auto path = folder / "settings.local.json";
  ASSERT_TRUE(write_file(folder / "away", as_bytes(R"({"sshHostKeyPolicy":"refuse"})")));
  rt::run([](fs::path path) -> Task<> {
    fs::create_directory(path);
    StoreFile store(path, {{"sshHostKeyPolicy", "always"}});
    EXPECT_EQ(Settings(store).host_key_policy(), HostKeyPolicy::always);
    EXPECT_FALSE(co_await store.change({{"theme", "dark"}}));
    fs::remove(path);
    fs::rename(path.parent_path() / "away", path);
    EXPECT_TRUE(co_await store.change({{"theme", "dark"}}));
    EXPECT_EQ(Settings(store).host_key_policy(), HostKeyPolicy::refuse);
  }(path));
  EXPECT_EQ(read_file(path), to_bytes(R"({"sshHostKeyPolicy":"refuse","theme":"dark"})"));
}

TEST(StoreFile, ReloadsAnotherProgramsChanges) {
  test::TempFolder folder;
  auto path = folder / "settings.local.json";
  rt::run([](fs::path path) -> Task<> {
    StoreFile store(path);
    EXPECT_TRUE(co_await store.change({{"theme", "dark"}}));
    EXPECT_TRUE(write_file(path, as_bytes(R"({"theme":"light"})")));
    EXPECT_TRUE(co_await store.reload());
    EXPECT_EQ(store.find("theme")->get_string(), "light");
    EXPECT_TRUE(write_file(path, as_bytes(R"({"theme":)")));
    EXPECT_FALSE(co_await store.reload());
    EXPECT_EQ(store.find("theme")->get_string(), "light");
  }(path));
}

TEST(StoreCommands, ListAndRemoveMembers) {
  test::TempFolder folder;
  StoreFiles files(folder.path());
  bridge::Commands commands;
  commands.share(files);
  add_commands(commands);
  auto call = [&](std::string name, json::object arguments = {}) {
    arguments.emplace("file", "shortcuts.local.json");
    auto answer = rt::run(commands.call({"main"}, "store." + name, std::move(arguments)));
    return answer ? *answer : answer.error().text;
  };
  call("set", {{"values", {{"a", 1}, {"b", "2"}}}});
  EXPECT_EQ(call("entries"), R"({"a":1,"b":"2"})");
  EXPECT_EQ(call("keys"), R"(["a","b"])");
  EXPECT_EQ(call("values"), R"([1,"2"])");
  EXPECT_EQ(call("delete", {{"key", "a"}}), "true");
  EXPECT_EQ(call("delete", {{"key", "a"}}), "false");
  EXPECT_EQ(call("has", {{"key", "a"}}), "false");
  EXPECT_EQ(call("length"), "1");
  EXPECT_EQ(call("clear"), "null");
  EXPECT_EQ(read_file(folder / "shortcuts.local.json"), to_bytes("{}"));
}

/// A user who had chosen to confirm new host keys must still be asked, even after the next start.
TEST(StoreFiles, AlwaysConfirmNewHostKeysWhenTheSettingsWereDamaged) {
  test::TempFolder folder;
  auto policy = [&] {
    StoreFiles files(folder.path());
    return Settings(files.settings()).host_key_policy();
  };
  EXPECT_EQ(policy(), HostKeyPolicy::password) << "there were none";
  ASSERT_TRUE(write_file(folder / "settings.local.json", as_bytes("{\"sshHostKeyPolicy\":\"alw")));
  EXPECT_EQ(policy(), HostKeyPolicy::always);
  EXPECT_EQ(policy(), HostKeyPolicy::always);
}

TEST(Settings, UseDefaultsForInvalidValues) {
  test::TempFolder folder;
  auto read = [&](std::string_view text) {
    auto path = folder / "settings.local.json";
    EXPECT_TRUE(write_file(path, as_bytes(text)));
    return StoreFile(path);
  };
  for (std::string_view text :
       {"{}", R"({"sshKeepalive":"45s","sshHostKeyPolicy":"Always","sessionLogsByUser":{"u":"yes"}})"}) {
    auto file = read(text);
    Settings settings(file);
    EXPECT_EQ(settings.host_key_policy(), text == "{}" ? HostKeyPolicy::password : HostKeyPolicy::always);
    EXPECT_EQ(settings.keepalive(), 30s);
    EXPECT_FALSE(settings.session_log("u"));
    EXPECT_EQ(settings.self_hosted_url(), std::nullopt);
  }
  auto file = read(
      R"({"sshKeepalive":"off","sshHostKeyPolicy":"refuse","sessionLogsByUser":{"u":true},"selfHostedUrl":""})");
  Settings settings(file);
  EXPECT_EQ(settings.host_key_policy(), HostKeyPolicy::refuse);
  EXPECT_EQ(settings.keepalive(), std::nullopt);
  EXPECT_TRUE(settings.session_log("u"));
  EXPECT_EQ(settings.self_hosted_url(), "");
}

}  // namespace
}  // namespace vostel::settings
