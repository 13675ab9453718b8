#pragma once

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/mount.h>

#include "base/file.h"

namespace vostel::test {

/// A folder that never responds, like a network share whose server is gone. Only root can create one.
class DeadFolder {
 public:
  explicit DeadFolder(fs::path path)
      : path_(std::move(path)), device_(open("/dev/fuse", O_RDWR | O_CLOEXEC)) {
    auto options = fmt::format("fd={},rootmode=40000,user_id=0,group_id=0", device_);
    fs::create_directory(path_);
    is_there = mount("dead", path_.c_str(), "fuse", 0, options.c_str()) == 0;
  }
  ~DeadFolder() {
    close(device_);  // pending accesses to the folder fail
    if (is_there) umount2(path_.c_str(), MNT_DETACH);
  }
  bool is_there;

 private:
  fs::path path_;
  int device_;
};

}  // namespace vostel::test
