#include "desk/core_dumps.h"

#include <sys/resource.h>

#include <optional>

namespace vostel::desk {
namespace {

std::optional<rlimit> users;

}  // namespace

void forbid_core_dumps() {
  rlimit limit;
  if (::getrlimit(RLIMIT_CORE, &limit) != 0 || limit.rlim_max == 0) return;
  users = limit;
  // With 0, the system would still pass the memory to a program that collects dumps.
  limit.rlim_cur = 1;
  ::setrlimit(RLIMIT_CORE, &limit);
}

void allow_core_dumps(pid_t process) {
  if (users) ::prlimit(process, RLIMIT_CORE, &*users, nullptr);
}

}  // namespace vostel::desk
