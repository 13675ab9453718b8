/*
 * Feeds output to TerminalModes and checks whether a program seems to run and which sequences
 * would restore the modes.
 */
#include "sessions/terminal/modes.h"

#include <gtest/gtest.h>

namespace vostel::sessions {
namespace {

TEST(TerminalModes, TellWhetherAProgramRuns) {
  // Switching off mode 2004 tells that a command has begun; a shell that doesn't use it gives no
  // such sign. Restored modes have an order of their own: 1049 comes after the editor's other
  // modes although it was switched on first.
  struct {
    std::string_view what, output, restored;
    bool runs;
  } cases[] = {
      {"a shell without brackets", "$ ls\r\nfile\r\n$ ", "", false},
      {"a prompt", "\x1b[?2004h$ ", "\x1b[?2004h", false},
      {"a command under way", "\x1b[?2004h$ make\r\n\x1b[?2004l\rcc", "\x1b[?2004l", true},
      {"an editor", "\x1b[?1049h\x1b[1;1H\x1b[?1;1000;1006h", "\x1b[?1h\x1b[?1000h\x1b[?1006h\x1b[?1049h",
       true},
      {"it has left", "\x1b[?1049h~\x1b[?1049l\x1b[?2004h$ ", "\x1b[?1049l\x1b[?2004h", false},
      {"a reset",
       "\x1b[?1049h\x1b"
       "c$ ",
       "", false},
      {"no mode of a terminal", "\x1b[1049h\x1b[?12$p\x1b[?4242h\x1b]0;[?1049h\a[?1049h", "", false},
  };
  for (auto& [what, output, restored, runs] : cases) {
    TerminalModes whole, in_bytes, again;
    whole.read(as_bytes(output));
    // Output may be split anywhere, even inside a sequence.
    for (char sign : output) in_bytes.read(as_bytes(std::string_view(&sign, 1)));
    EXPECT_EQ(whole.program_runs(), runs) << what;
    EXPECT_EQ(whole.sequences(), restored) << what;
    EXPECT_TRUE(whole == in_bytes) << what;
    again.read(as_bytes(whole.sequences()));
    EXPECT_TRUE(whole == again) << what;
  }
}

}  // namespace
}  // namespace vostel::sessions
