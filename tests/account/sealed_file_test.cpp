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
  SealedFile open(std::string_view user_id = "u1") { return known_hosts_file(folder, user_id, keys); }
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
  fs::copy_file(path_of("u1"), path_of("u2"));
  EXPECT_FALSE(open("u2").load<std::string>());
}

TEST_F(SealedFiles, AreNeverOverwrittenWhenUnreadable) {
  must(open().save(std::string("pins")));
  auto path = files().front();
  auto sealed = must(read_file(path));

  struct {
    std::string what;
    std::function<void()> spoil;
    bool load_first;
  } cases[] = {
      {"another device's", [&] { must(write_file(path, to_bytes("something else, as long as a seal"))); },
       true},
      {"saved without a look", [&] { must(write_file(path, to_bytes("short"))); }, false},
      {"not to be read now", [&] { fs::remove(path), fs::create_directory(path); }, true},
  };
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

  // The file is readable again before the save. It must still be set aside, as its contents weren't loaded.
  fs::rename(path, folder / "away");
  fs::create_directory(path);
  auto file = open();
  EXPECT_FALSE(file.load<std::string>());
  fs::remove(path);
  must(write_file(path, sealed));
  must(file.save(std::string("new")));
  EXPECT_EQ(files().size(), kept + 2);
}

}  // namespace
}  // namespace vostel::account
