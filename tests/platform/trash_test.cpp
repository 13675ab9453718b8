/*
 * Lets eight threads move folders to the trash of a freshly emptied drive at the same moment, so
 * that they compete to create its trash folder.
 */
#include "platform/trash.h"

#include <gtest/gtest.h>
#include <sys/mount.h>

#include <barrier>
#include <thread>

#include "support/temp_folder.h"

namespace vostel::platform {
namespace {

TEST(Trash, TakesSeveralFilesAtOnceOnADriveWithoutATrashFolder) {
  test::TempFolder drive;
  if (mount("stick", drive.path().c_str(), "ramfs", 0, nullptr) != 0)
    GTEST_SKIP() << "requires root, to mount a drive";
  constexpr int count = 8;
  for (int round = 0; round < 100; ++round) {
    for (auto& entry : fs::directory_iterator(drive.path())) fs::remove_all(entry);
    std::barrier all(count);
    // Declared after the barrier and joined at the end of the round, before the barrier goes and
    // the next round empties the drive.
    std::vector<std::jthread> threads;
    for (int i = 0; i < count; ++i)
      threads.emplace_back([&, folder = drive / std::to_string(i)] {
        fs::create_directory(folder);
        all.arrive_and_wait();
        auto moved = move_to_trash(folder);
        EXPECT_TRUE(moved) << moved.error().text;
      });
  }
  umount2(drive.path().c_str(), MNT_DETACH);
}

}  // namespace
}  // namespace vostel::platform
