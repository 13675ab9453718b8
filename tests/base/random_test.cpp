/*
 * Checks that random names consist of a fixed beginning and lowercase hexadecimal digits, 32 or 24
 * of them, and that they differ between calls.
 */
#include "base/random.h"

#include <gtest/gtest.h>

#include <regex>

namespace vostel {
namespace {

TEST(Random, MakesUniqueNamesThatNeedNoQuotes) {
  EXPECT_TRUE(std::regex_match(random_hex(".vostel-chmod-"), std::regex(R"(\.vostel-chmod-[0-9a-f]{32})")));
  EXPECT_TRUE(std::regex_match(random_marker("READY"), std::regex("VOSTEL_READY_[0-9a-f]{24}")));
  EXPECT_NE(random_marker("READY"), random_marker("READY"));
}

}  // namespace
}  // namespace vostel
