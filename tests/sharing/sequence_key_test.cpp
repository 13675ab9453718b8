#include "sharing/sequence_key.h"

#include <gtest/gtest.h>

namespace vostel::sharing {
namespace {

TEST(ShareSequenceKey, TakesPlainIdsOnly) {
  EXPECT_EQ(share_sequence_key("a-1", std::string(128, 'B')), "share_seq:a-1:" + std::string(128, 'B'));
  for (auto& bad : {std::string(), std::string("a_b"), std::string("a:b"), std::string(129, 'a')}) {
    EXPECT_EQ(share_sequence_key(bad, "a").error().text, "Not a plain id");
    EXPECT_EQ(share_sequence_key("a", bad).error().text, "Not a plain id");
  }
}

}  // namespace
}  // namespace vostel::sharing
