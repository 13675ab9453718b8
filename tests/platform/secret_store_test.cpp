#include "platform/secret_store.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "support/temp_folder.h"

namespace vostel::platform {
namespace {

class NoSecretService : public testing::Test {
 protected:
  void SetUp() override { setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere", 1); }
  test::TempFolder folder_;
};

TEST_F(NoSecretService, OwnerOnlyFilesStandIn) {
  auto path = folder_ / "secrets";
  auto store = open_secret_store(path);
  EXPECT_EQ(store->read("a").value(), std::nullopt);
  ASSERT_TRUE(store->write("a", SecureString("text")));
  EXPECT_EQ(open_secret_store(path)->read("a").value()->view(), "text");
  EXPECT_EQ(fs::status(path / "a").permissions(), fs::perms::owner_read | fs::perms::owner_write);
  ASSERT_TRUE(store->remove("a"));
  ASSERT_TRUE(store->remove("a"));
  EXPECT_EQ(store->read("a").value(), std::nullopt);
}

TEST_F(NoSecretService, SecretsOfAServiceThatIsAwayAreNotAbsent) {
  ASSERT_TRUE(write_file(folder_ / "in-secret-service", {}));
  auto read = open_secret_store(folder_.path())->read("a");
  ASSERT_FALSE(read);
  EXPECT_EQ(read.error().kind, SecretStoreError::Kind::unavailable);
}

}  // namespace
}  // namespace vostel::platform
