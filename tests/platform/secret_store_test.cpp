#include "platform/secret_store.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "support/secret_service.h"
#include "support/temp_folder.h"

namespace vostel::platform {
namespace {

/// Without an address, the desktop's own bus might be found.
void leave_bus() { setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere", 1); }

class NoSecretService : public testing::Test {
 protected:
  void SetUp() override { leave_bus(); }
  test::TempFolder folder_;
};

TEST_F(NoSecretService, StoresSecretsInFilesOnlyTheOwnerCanRead) {
  auto path = folder_ / "secrets";
  auto store = open_secret_store(path);
  EXPECT_EQ(store->read("a").value(), std::nullopt);
  ASSERT_TRUE(store->write("a", SecureString("text")));
  EXPECT_EQ(open_secret_store(path)->read("a").value()->view(), "text");
  EXPECT_EQ(fs::status(path / "a").permissions(), fs::perms::owner_read | fs::perms::owner_write);
  ASSERT_TRUE(store->remove("a"));
  // The file is already gone here: removing a missing secret counts as success.
  ASSERT_TRUE(store->remove("a"));
  EXPECT_EQ(store->read("a").value(), std::nullopt);
}

TEST_F(NoSecretService, NamesAFileThatCannotBeRead) {
  // A folder in the place of the file makes the read fail for another reason than a missing file,
  // so it must not come back as nullopt.
  fs::create_directories(folder_ / "secrets/a");
  EXPECT_EQ(open_secret_store(folder_ / "secrets")->read("a").error().reason,
            (folder_ / "secrets/a").native() + ": Is a directory");
}

TEST_F(NoSecretService, FailsToReadSecretsThatAreInTheService) {
  // The mere presence of this file, even empty, tells the store that its secrets went to the
  // service.
  ASSERT_TRUE(write_file(folder_ / "in-secret-service", {}));
  auto read = open_secret_store(folder_.path())->read("a");
  ASSERT_FALSE(read);
  EXPECT_EQ(read.error().kind, SecretStoreError::Kind::unavailable);
}

TEST(SecretService, KeepsTextsForTheNextStart) {
  test::TempFolder folder;
  auto path = folder / "secrets";
  {
    test::SecretService service;
    // Without a keyring, the first write has to get one created.
    service.has_collection = false;
    EXPECT_EQ(open_secret_store(path)->read("a").value(), std::nullopt);
    EXPECT_FALSE(fs::exists(path)) << "the service holds nothing yet";
    ASSERT_TRUE(open_secret_store(path)->write("a", SecureString("text")));
    EXPECT_EQ(open_secret_store(path)->read("a").value()->view(), "text");
  }
  leave_bus();
  auto read = open_secret_store(path)->read("a");
  ASSERT_FALSE(read) << "the service is missing, not the text";
  EXPECT_EQ(read.error().kind, SecretStoreError::Kind::unavailable);
}

TEST(SecretService, KeepsTheTextsAfterAFirstStartThatWasKilled) {
  test::TempFolder folder;  // an empty one is all that such a start may leave
  test::SecretService service;
  ASSERT_TRUE(open_secret_store(folder.path())->write("a", SecureString("text")));
  // An existing folder alone must not be taken as a sign that secrets are kept in files.
  EXPECT_FALSE(fs::exists(folder / "a"));
}

TEST(SecretService, IsNeitherEmptyNorOverwrittenWhileLocked) {
  for (bool hides : {false, true}) {
    SCOPED_TRACE(hides);
    test::TempFolder folder;
    test::SecretService service;
    auto store = open_secret_store(folder / "secrets");
    ASSERT_TRUE(store->write("a", SecureString("old")));
    service.hides = hides;
    service.locked = service.declines = true;
    auto read = store->read("a");
    ASSERT_FALSE(read);
    EXPECT_EQ(read.error().kind, SecretStoreError::Kind::unavailable);
    EXPECT_FALSE(store->write("a", SecureString("new")));
    service.declines = false;
    // The keyring is still locked, so this read must get it unlocked first. Finding "old" shows
    // that the refused write changed nothing.
    EXPECT_EQ(store->read("a").value()->view(), "old");
  }
}

TEST(SecretService, LeavesTheTextsToFilesWhenTheUserCannotUnlockAKeyringWithoutAny) {
  test::TempFolder folder;
  auto path = folder / "secrets";
  test::SecretService service;
  service.locked = service.declines = true;
  auto store = open_secret_store(path);
  EXPECT_EQ(store->read("a").value(), std::nullopt);
  ASSERT_TRUE(store->write("a", SecureString("text")));
  service.locked = false;
  EXPECT_EQ(open_secret_store(path)->read("a").value()->view(), "text");
}

TEST(SecretService, LeavesTheTextsToFilesWhenTheUserDeclinesAFirstKeyring) {
  test::TempFolder folder;
  auto path = folder / "secrets";
  test::SecretService service;
  service.has_collection = false;
  service.declines = true;
  auto written = open_secret_store(path)->write("a", SecureString("text"));
  ASSERT_TRUE(written) << written.error().reason;
  EXPECT_EQ(as_text(read_file(path / "a").value()), "text");
  // A keyring that turns up later must not hide the text already written to a file.
  service.has_collection = true;
  EXPECT_EQ(open_secret_store(path)->read("a").value()->view(), "text");
}

}  // namespace
}  // namespace vostel::platform
