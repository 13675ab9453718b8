#pragma once

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <filesystem>

namespace vostel::test {

/// An account that keeps swapping an entry for a link and back, as fast as possible.
class Swapper {
 public:
  Swapper(uid_t account, const std::filesystem::path& entry, const std::filesystem::path& link) {
    process_ = fork();
    if (process_ > 0) return;
    if (setgid(account) || setuid(account)) _exit(1);
    prctl(PR_SET_PDEATHSIG, SIGKILL);  // not earlier: a change of the account clears it
    while (true) renameat2(AT_FDCWD, entry.c_str(), AT_FDCWD, link.c_str(), RENAME_EXCHANGE);
  }
  ~Swapper() {
    kill(process_, SIGKILL);
    waitpid(process_, nullptr, 0);
  }

 private:
  pid_t process_;
};

}  // namespace vostel::test
