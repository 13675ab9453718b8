#include "desk/core_dumps.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include "support/process_stream.h"

namespace vostel::desk {
namespace {

rlim_t limit_of(pid_t process) {
  rlimit limit{};
  EXPECT_EQ(::prlimit(process, RLIMIT_CORE, nullptr, &limit), 0);
  return limit.rlim_cur;
}

TEST(CoreDumps, AreAllowedOnlyForTheUsersPrograms) {
  rlimit before, users{1 << 20, 1 << 20};
  ::getrlimit(RLIMIT_CORE, &before);
  if (::setrlimit(RLIMIT_CORE, &users) != 0) GTEST_SKIP() << "this shell allows no core dumps";
  forbid_core_dumps();
  test::ProcessStream child({"cat"});
  // 1 prevents dumps like 0 does, and also keeps them from a program that collects dumps.
  EXPECT_EQ(limit_of(::getpid()), 1);
  EXPECT_EQ(limit_of(child.process()), 1);
  allow_core_dumps(child.process());
  EXPECT_EQ(limit_of(child.process()), 1 << 20);
  ::setrlimit(RLIMIT_CORE, &before);
}

}  // namespace
}  // namespace vostel::desk
