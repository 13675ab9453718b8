/*
 * Checks how OutputHistory drops old output beyond its byte limit, for one large piece and for
 * many small ones, and what then precedes the rest.
 */
#include <gmock/gmock.h>

#include "sessions/terminal/terminal.h"

namespace vostel::sessions {
namespace {

size_t size_of(const OutputHistory& history) { return history.whole().size(); }

TEST(OutputHistory, KeepsTheNewestOutput) {
  OutputHistory history;
  // A newest piece that exceeds the limit by itself stays whole until the next one arrives.
  history.push(Bytes(OutputHistory::most_bytes + 1));
  EXPECT_EQ(size_of(history), OutputHistory::most_bytes + 1);
  history.push(Bytes{7});
  EXPECT_EQ(history.whole(), Bytes{7});
}

// Some programs print a few bytes at a time.
TEST(OutputHistory, KeepsTheSameAmountOfOutputInSmallPieces) {
  OutputHistory history;
  history.push(to_bytes("\x1b[?1049h\x1b[?1000h"));
  Bytes piece(100, 'x');
  for (size_t i = 0; i <= OutputHistory::most_bytes / piece.size(); i++) history.push(piece);
  EXPECT_TRUE(history.is_cut());
  EXPECT_GT(size_of(history), OutputHistory::most_bytes * 99 / 100);
  // The modes switched on by the dropped first piece are put in front again, with 1049 last.
  EXPECT_TRUE(as_text(history.whole()).starts_with("\x1b[?1000h\x1b[?1049hxx"));
}

}  // namespace
}  // namespace vostel::sessions
