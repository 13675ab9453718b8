#include "desk/process_limits.h"

#include <sys/resource.h>

#include <algorithm>
#include <optional>

namespace vostel::desk {
namespace {

struct Limit {
  __rlimit_resource resource;
  std::optional<rlimit> before = {};

  void set(rlim_t wanted) {
    rlimit limit;
    if (::getrlimit(resource, &limit) != 0 || limit.rlim_max == 0) return;
    before = limit;
    limit.rlim_cur = std::min(wanted, limit.rlim_max);
    ::setrlimit(resource, &limit);
  }
};

Limit core_dumps{RLIMIT_CORE}, open_files{RLIMIT_NOFILE};

}  // namespace

void set_process_limits() {
  // With 0, the system would still pass the memory to a program that collects dumps.
  core_dumps.set(1);
  // Not without limit: some programs try to close every file that they might have.
  open_files.set(65536);
}

void restore_process_limits(pid_t process) {
  for (auto* limit : {&core_dumps, &open_files})
    if (limit->before) ::prlimit(process, limit->resource, &*limit->before, nullptr);
}

}  // namespace vostel::desk
