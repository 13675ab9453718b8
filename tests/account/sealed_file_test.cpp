/*
 * Checks that a sealed file opens only for its own account, that damaged contents are set aside
 * when new ones are saved, and that contents which couldn't be read aren't overwritten. Each
 * `open` makes a new object over the same folder and keys. This separates what is on disk from
 * what one object remembers of its loads.
 */
#include "account/sealed_file.h"

#include <gtest/gtest.h>

#include "crypto/hash.h"
#include "support/must.h"
#include "support/temp_folder.h"

namespace vostel::account {
namespace {

using test::must;

class SealedFiles : public testing::Test {
 protected:
  SealedFile open(std::string user_id = "u1") {
    return {account_file(folder, user_id, ".bin"), crypto::known_hosts_document, keys.known_hosts, user_id};
  }
  std::vector<fs::path> files() {
    std::vector<fs::path> found;
    for (auto& entry : fs::directory_iterator(folder)) found.push_back(entry.path());
    return found;
  }

  test::TempFolder temp;
  fs::path folder = temp / "known-hosts";
  crypto::DeviceKeys keys = crypto::derive_device_keys(crypto::Key32::random());
};

TEST_F(SealedFiles, OpenOnlyForTheirOwnAccount) {
  auto file = open();
  EXPECT_FALSE(must(file.load<std::string>()));
  must(file.save(std::string("pins")));
  EXPECT_EQ(must(open().load<std::string>()), "pins");
  EXPECT_FALSE(must(open("u2").load<std::string>()));

  auto path_of = [&](std::string_view user) {
    return folder / (crypto::sha256_hex(as_bytes(user)) + ".bin");
  };
  // The name depends only on the user id, so the copy is found as u2's file, and it must fail to
  // open instead of yielding u1's pins.
  fs::copy_file(path_of("u1"), path_of("u2"));
  EXPECT_FALSE(open("u2").load<std::string>());
}

TEST_F(SealedFiles, AreKeptWhenDamaged) {
  must(open().save(std::string("pins")));
  auto path = files().front();

  struct {
    std::string what;
    std::function<void()> spoil;
    bool load_first;
  } cases[] = {
      {"another device's", [&] { must(write_file(path, to_bytes("something else, as long as a seal"))); },
       true},
      {"saved without a look", [&] { must(write_file(path, to_bytes("short"))); }, false},
  };
  // Each damaged file stays beside its replacement: 2 files after the first case, 3 after the
  // second, where `save` has to notice the damage without a load.
  size_t kept = 1;
  for (auto& [what, spoil, load_first] : cases) {
    SCOPED_TRACE(what);
    spoil();
    auto file = open();
    if (load_first) {
      EXPECT_FALSE(file.load<std::string>());
    }
    must(file.save(std::string("new")));
    EXPECT_EQ(must(open().load<std::string>()), "new");
    EXPECT_EQ(files().size(), ++kept);
  }
}

TEST_F(SealedFiles, AreReplacedOnlyAfterTheyWereRead) {
  must(open().save(std::string("pins")));
  auto path = files().front();
  auto file = open();
  fs::rename(path, temp / "away");
  fs::create_directory(path);  // exists, but can't be read
  EXPECT_FALSE(file.load<std::string>());
  EXPECT_FALSE(open().save(std::string("new")));
  fs::remove(path);
  fs::rename(temp / "away", path);
  // It's readable again, but what is saved now lacks its contents.
  EXPECT_FALSE(file.save(std::string("new")));
  // A successful load through the same object is what permits the next save.
  EXPECT_EQ(must(file.load<std::string>()), "pins");
  must(file.save(std::string("new")));
  EXPECT_EQ(files().size(), 1);
}

}  // namespace
}  // namespace vostel::account
