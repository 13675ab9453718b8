/*
 * Checks reading, replacing and setting aside files, and making private folders, each in a
 * temporary folder of its own.
 */
#include "base/file.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "support/temp_folder.h"

namespace vostel {
namespace {

TEST(File, IsReplacedCompletelyAndOnlyReadableByItsOwner) {
  test::TempFolder folder;
  auto path = folder / "store";
  ASSERT_TRUE(write_file(path, as_bytes("old, and longer")));
  // The new content is shorter than the old, so any rest of the old would show.
  ASSERT_TRUE(write_file(path, as_bytes("new")));
  EXPECT_EQ(read_file(path), to_bytes("new"));
  struct stat status;
  ASSERT_EQ(::stat(path.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1) << "something was left beside it";
}

TEST(File, ReportsWhetherItIsAbsentOrUnusable) {
  test::TempFolder folder;
  EXPECT_EQ(read_file(folder / "none").error().kind, FileError::Kind::absent);
  EXPECT_EQ(read_file(folder.path()).error().kind, FileError::Kind::other);
  ASSERT_TRUE(write_file(folder / "big", Bytes(11)));
  // The limit is inclusive: 11 bytes are too many for 10 but fit 11.
  EXPECT_EQ(read_file(folder / "big", 10).error().kind, FileError::Kind::too_large);
  EXPECT_EQ(read_file(folder / "big", 11)->size(), 11u);
  EXPECT_FALSE(write_file(folder / "none" / "file", {}));
}

TEST(File, IsSetAsideWithoutOverwritingEarlierOnes) {
  test::TempFolder folder;
  auto path = folder / "store";
  // The second round needs a new name, because the first file set aside still has
  // "store.broken-1". The check after the loop shows that it kept its content.
  for (auto content : {"first", "second"}) {
    ASSERT_TRUE(write_file(path, as_bytes(content)));
    auto aside = set_aside(path);
    ASSERT_TRUE(aside);
    EXPECT_EQ(read_file(*aside), to_bytes(content));
  }
  EXPECT_EQ(read_file(folder / "store.broken-1"), to_bytes("first"));
}

TEST(File, RejectsPrivateFoldersThatOthersCanWriteTo) {
  test::TempFolder folder;
  auto path = folder / "a/b";
  ASSERT_TRUE(make_private_folder(path));
  ASSERT_TRUE(make_private_folder(path)) << "again";
  // Undoes the privacy of an existing folder: it must be refused, not just accepted because it is
  // there.
  fs::permissions(path, fs::perms::all);
  EXPECT_FALSE(make_private_folder(path));
  // A link is refused even though it leads to a folder.
  fs::create_symlink(folder / "a", folder / "link");
  EXPECT_FALSE(make_private_folder(folder / "link"));
}

}  // namespace
}  // namespace vostel
