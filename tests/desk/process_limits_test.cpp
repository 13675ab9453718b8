#include "desk/process_limits.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include "support/process_stream.h"

namespace vostel::desk {
namespace {

TEST(ProcessLimits, ApplyToVostelButNotToTheUsersPrograms) {
  struct {
    __rlimit_resource resource;
    rlim_t users, ours;
    rlimit before = {};
  } cases[] = {
      // 1 prevents dumps like 0 does, and also keeps them from a program that collects dumps.
      {RLIMIT_CORE, 1 << 20, 1},
      {RLIMIT_NOFILE, 512, 65536},
  };
  for (auto& [resource, users, ours, before] : cases) {
    ::getrlimit(resource, &before);
    rlimit limit{users, before.rlim_max};
    if (::setrlimit(resource, &limit) != 0) GTEST_SKIP() << "this shell allows no core dumps";
    ours = std::min(ours, before.rlim_max);
  }
  auto limit_of = [](pid_t process, __rlimit_resource resource) {
    rlimit limit{};
    EXPECT_EQ(::prlimit(process, resource, nullptr, &limit), 0);
    return limit.rlim_cur;
  };
  set_process_limits();
  test::ProcessStream child({"cat"});
  for (auto& each : cases)
    for (auto process : {::getpid(), child.process()}) EXPECT_EQ(limit_of(process, each.resource), each.ours);
  restore_process_limits(child.process());
  for (auto& each : cases) {
    EXPECT_EQ(limit_of(child.process(), each.resource), each.users);
    ::setrlimit(each.resource, &each.before);
  }
}

}  // namespace
}  // namespace vostel::desk
