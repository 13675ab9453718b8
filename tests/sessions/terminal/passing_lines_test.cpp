/*
 * Checks which part of the output PassingLines reports as whole lines that just scroll by, and
 * which sequences Switched keeps from such lines. Anything that moves the cursor, asks something
 * or limits scrolling to a part of the screen has to stay out of that part.
 */
#include "sessions/terminal/passing_lines.h"

#include <gtest/gtest.h>

namespace vostel::sessions {
namespace {

TEST(PassingLines, AreOnlyCompleteLinesThatScrollTheScreen) {
  // Positions count bytes of `output` alone, without `before`. In "a cursor that moves", the line
  // in which the cursor goes up ends at byte 19, "four\r\n" ends at 25 and "fi" is incomplete,
  // which gives {19, 25, 1}. Where no line passes, begin and end are both the length of `output`.
  struct {
    std::string_view what, before, output;
    PassingLines::Row row;
  } cases[] = {
      {"text", "", "one\r\ntwo\r\nthr", {0, 10, 2}},
      {"a line that began before", "on", "e\r\ntwo\r\n", {0, 8, 2}},
      {"line feeds alone keep the column", "", "one\ntwo\r\nthree\n", {0, 9, 1}},
      {"a line that is printed twice", "", "50%\r100%\x1b[K\r\n", {0, 13, 1}},
      {"colours, tabs and other letters", "", "\x1b[01;31mé\x1b[0m\t\x1b(B日本\xc2\xa0\r\n", {0, 28, 1}},
      {"a colour in two pieces", "\x1b[3", "1mred\r\n", {0, 7, 1}},
      {"half a letter", "\xc2", "\xa0\r\n", {0, 3, 1}},
      {"a cursor that moves", "", "one\r\ntwo\x1b[2Athree\r\nfour\r\nfi", {19, 25, 1}},
      {"a question", "one\r\n", "\x1b[6n", {4, 4, 0}},
      {"a title", "", "\x1b]0;a b\aone\r\ntwo\r\n", {13, 18, 1}},
      {"a title with a control in it", "", "\x1b]0;\xc2\x9c\aone\r\ntwo\r\n", {17, 17, 0}},
      {"a picture", "\x1bPq", "one\r\ntwo\r\n\x1b\\three\r\nfour\r\n", {19, 25, 1}},
      {"a control of two bytes",
       "",
       "one\r\n\xc2\x9b"
       "2A\r\ntwo\r\n",
       {16, 16, 0}},
      {"half a colour", "", "\x1b[31\x1b[0mone\r\ntwo\r\n", {13, 18, 1}},
      {"a backspace", "", "one\b\r\ntwo\r\n", {6, 11, 1}},
      {"a second screen", "\x1b[?1049;25h", "one\r\ntwo\r\n", {10, 10, 0}},
      {"it has gone", "\x1b[?1049h\x1b[2;3r\x1b[?1049l", "one\r\ntwo\r\n", {5, 10, 1}},
      {"a part of the screen", "\x1b[1;23r", "one\r\ntwo\r\n", {10, 10, 0}},
      {"its lower part", "\x1b[2r", "one\r\ntwo\r\n", {10, 10, 0}},
      {"all of it", "\x1b[1;23r\x1b[1;24r", "one\r\ntwo\r\n", {5, 10, 1}},
      {"all of it again", "\x1b[1;23r\x1b[r", "one\r\ntwo\r\n", {5, 10, 1}},
  };
  for (auto& [what, before, output, row] : cases) {
    PassingLines lines;
    // With 24 rows, the region 1;23 is a part of the screen and 1;24 is all of it.
    lines.set_rows(24);
    lines.read(as_bytes(before));
    auto [begin, end, count] = lines.read(as_bytes(output));
    EXPECT_EQ(begin, row.begin) << what;
    EXPECT_EQ(end, row.end) << what;
    EXPECT_EQ(count, row.count) << what;
  }
}

TEST(Switched, KeepsOnlySequencesThatStillHaveAnEffect) {
  // Erasing has no effect on later lines. In the last case, "\x1b[0m" cancels the colour and the
  // bold before it, but not the character set, and the underline after it stays.
  std::pair<std::string_view, std::string_view> cases[] = {
      {"one\r\n", ""},
      {"\x1b[31mone\x1b[K\x1b[39m\r\n\x1b[31mtwo\x1b[39m\r\n", "\x1b[31m\x1b[39m"},
      {"\x1b(0\x1b[31m\x1b[1mone\x1b[0m\x1b[4m\r\n", "\x1b(0\x1b[0m\x1b[4m"},
  };
  for (auto& [lines, kept] : cases) {
    Switched switched;
    switched.read(as_bytes(lines));
    EXPECT_EQ(as_text(switched.take()), kept);
    EXPECT_TRUE(switched.empty());
  }
}

}  // namespace
}  // namespace vostel::sessions
