/*
 * Checks that each name gets its smallest counter less one: 7 and 3 give 2, while no counters, or
 * a 0, give 0 without wrapping around.
 */
#include "transparency/promises.h"

#include <gtest/gtest.h>

namespace vostel::transparency {
namespace {

TEST(Promises, FloorIsTheSmallestCounterLessOne) {
  struct Promise {
    uint32_t counter;
  };
  using Rows = std::vector<std::pair<std::string, uint32_t>>;
  EXPECT_EQ(promise_floor_counts<Promise>({{"a", {{7}, {3}}}, {"b", {}}, {"c", {{0}, {9}}}}),
            (Rows{{"a", 2}, {"b", 0}, {"c", 0}}));
}

}  // namespace
}  // namespace vostel::transparency
