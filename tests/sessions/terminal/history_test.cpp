#include <gmock/gmock.h>
#include "sessions/terminal/terminal.h"

namespace vostel::sessions {
namespace {

using testing::ElementsAre;

TEST(OutputHistory, KeepsTheNewest) {
  OutputHistory history;
  for (size_t i = 0; i <= OutputHistory::most_chunks; ++i) history.push({uint8_t(i)});
  EXPECT_EQ(history.chunks().size(), OutputHistory::most_chunks);
  EXPECT_EQ(history.chunks().front(), Bytes{1});
  history.push(Bytes(OutputHistory::most_bytes + 1));
  EXPECT_EQ(history.chunks().size(), 1);
  history.push({7});
  EXPECT_THAT(history.chunks(), ElementsAre(Bytes{7}));
}

}  // namespace
}  // namespace vostel::sessions
