#pragma once

#include <sys/resource.h>

#include <csignal>
#include <cstdint>

namespace vostel::test {

/// While this exists, this process can't write beyond the first bytes of any file, as on a full disk. That
/// includes a test's own output.
class FullDisk {
 public:
  explicit FullDisk(uint64_t free_bytes = 0) {
    std::signal(SIGXFSZ, SIG_IGN);
    ::getrlimit(RLIMIT_FSIZE, &before_);
    rlimit limited{free_bytes, before_.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &limited);
  }
  FullDisk(const FullDisk&) = delete;
  ~FullDisk() { ::setrlimit(RLIMIT_FSIZE, &before_); }

 private:
  rlimit before_;
};

}  // namespace vostel::test
