/*
 * Feeds terminal output to a model of the screen, a converter to plain text and a mirror that
 * keeps output for readers. Several screen tests use 4 rows and 10 columns, so that wrapping and
 * scrolling come soon, and compare the text, the identity of the cursor's line or what is typed
 * around the cursor. The mirror tests run in coroutines, as a reader there waits for another task.
 */
#include "agents/mirror/terminal_mirror.h"

#include <gmock/gmock.h>

#include "base/file.h"
#include "rt/threads.h"

namespace vostel::agents {
namespace {

using namespace std::chrono_literals;

std::string drawn(std::string_view output, size_t rows = 24, size_t columns = 80) {
  Screen screen;
  screen.resize(rows, columns);
  screen.write(as_bytes(output));
  return screen.text();
}

// The expected screens of 24 by 80 were drawn by an independent terminal emulator.
TEST(Screen, ShowsWhatRealProgramsDraw) {
  for (std::string program : {"vim", "less", "nano"}) {
    fs::path folder = fs::path(VOSTEL_SOURCE_DIR) / "tests/agents/mirror/recorded";
    auto output = read_file(folder / (program + ".output")).value();
    auto expected = std::string(as_text(read_file(folder / (program + ".screen")).value()));
    // Once as a whole and once byte by byte: a sequence or character cut in two must be continued
    // by the next write.
    for (size_t piece : {output.size(), size_t{1}}) {
      Screen screen;
      for (size_t at = 0; at < output.size(); at += piece) screen.write(ByteView(output).subspan(at, piece));
      auto [row, column] = screen.cursor();
      auto text = screen.text();
      // text() leaves out the empty rows at the bottom. A text with one line break gets 23 more,
      // so that there are 24 as in the recorded screens.
      text.append(24 - static_cast<size_t>(std::ranges::count(text, '\n')), '\n');
      EXPECT_EQ(text + fmt::format("@{},{}\n", row, column), expected) << program;
    }
  }
}

TEST(Screen, AppliesCursorAndEditingSequences) {
  struct Case {
    std::string_view output, text;
  };
  // With 9999 repetitions asked for, the letter and ten more make 11, so one lands on the second
  // row. After "[2;3r" only rows 2 and 3 scroll: the line break on row 3 pushes out "2", moves "3"
  // up and leaves "1" in place.
  for (auto [output, text] : std::initializer_list<Case>{
           {"ab\r\ncd", "ab\ncd"},
           {"abcdefghijkl", "abcdefghij\nkl"},
           {"abcdefghij\rX", "Xbcdefghij"},   // the last column wraps only when another character follows
           {"123456789漢", "123456789\n漢"},  // a wide character isn't split
           {"e\u0301x", "e\u0301x"},
           {"abc\x1b[2D\x1b[K", "a"},
           {"abc\x1b[D\x1b[1K", "   "},
           {"abc\r\x1b[2@", "  abc"},
           {"abcd\r\x1b[2P", "cd"},
           {"a\x1b[3b", "aaaa"},
           {"a\x1b[9999b", "aaaaaaaaaa\na"},  // repeats at most one row
           {"\x1b]0;never ended\nx", "\nx"},
           {"1\r\n2\r\n3\r\n4\r\n5", "2\n3\n4\n5"},
           {"1\r\n2\r\n3\x1b[2;3r\x1b[3;1H\n4", "1\n3\n4"},
           {"1\r\n2\r\n3\x1b[H\x1bM0", "0\n1\n2\n3"},
           {"shell\x1b[?1049h\x1b[Hvim\x1b[?1049l$", "shell$"},
           {"\x1b(0lqk\x1b(B x", "┌─┐ x"},
           {"a\x1b]0;title\x07 b\x1bP+q\x1b\\c", "a bc"},
       }) {
    auto shown = drawn(output, 4, 10);
    if (text == "   ") text = "";
    EXPECT_EQ(shown, text) << testing::PrintToString(output);
  }
}

TEST(Screen, TellsEachLineFromTheNextWithTheSameText) {
  // A file may have drawn the shell's next prompt before the shell does.
  for (std::string_view output :
       {"\r\n$ ", "\r\n\n\n\n$ ", "\r\n\x1b[H\x1b[2J$ ", "\r\x1b[Knotes: ", "\r", "\r\x1b[?2004h$ "}) {
    for (std::string_view before : {"$ ", "\n\n\n$ ", "\x1b[?2004h$ "}) {
      Screen screen;
      screen.resize(4, 10);
      screen.write(as_bytes(before));
      auto line = screen.cursor_line();
      // After "\n\n\n$ " the line is the fourth row, so shrinking to two rows must move it. It
      // still counts as the same line, whereas even a lone "\r" from the host must make it a new
      // one.
      screen.resize(2, 10);
      screen.resize(4, 12);
      EXPECT_EQ(screen.cursor_line(), line);
      screen.write(as_bytes(output));
      EXPECT_NE(screen.cursor_line(), line) << testing::PrintToString(output);
    }
  }
}

TEST(Screen, ShowsWhatIsTypedAroundTheCursor) {
  struct Case {
    std::string_view output, before, after;
  };
  // At 10 columns, "$ rm -rf /srv/shop" breaks after the first slash. Moving up from column 8 of
  // the second row leaves eight characters before the cursor, and the rest is joined across the
  // break. A full row joins the next even after "\r\n", but not once "\x1b[K" followed it or on
  // the alternate screen.
  for (auto [output, before, after] : std::initializer_list<Case>{
           {"old\r\n$ ", "$ ", ""},
           {"old\r\n$ rm x\x1b[D", "$ rm ", "x"},
           {"old\r\n$ rm -rf /srv/shop", "$ rm -rf /srv/shop", ""},
           {"old\r\n$ rm -rf /srv/shop\x1b[A", "$ rm -rf", " /srv/shop"},
           {"old\r\n$ rm -rf ", "$ rm -rf ", ""},      // the next character begins a new row
           {"old\r\n$ rm -rf漢x", "$ rm -rf漢x", ""},  // the wide character begins one
           {"old\x1b[3;5H", "    ", ""},
           {"$ rm -rf  \r\n/srv/shop", "$ rm -rf  /srv/shop", ""},  // some shells begin the row themselves
           {"1234567890\x1b[K\r\n1234567890\x1b[K\r\nq", "q", ""},  // `top`
           {"\x1b[?1049h\x1b[H1234567890\r\n1234567890\r\nq", "q", ""},
       }) {
    Screen screen;
    screen.resize(4, 10);
    screen.write(as_bytes(output));
    auto typed = screen.typed();
    EXPECT_EQ(typed.before, before) << testing::PrintToString(output);
    EXPECT_EQ(typed.after, after) << testing::PrintToString(output);
  }
}

// A malicious server tries to use up memory or time, or to crash the program.
TEST(Screen, LimitsItsSizeWhateverTheHostSends) {
  Screen screen;
  screen.resize(65'535, 65'535);
  screen.write(
      as_bytes("\x1b[b\x1b[99999999b\x1b[9999;9999Hx\x1b[9999L\x1b[9999M\x1b[9999@\x1b[9999P\x1b[9999S"));
  EXPECT_EQ(screen.cursor().row + 1, Screen::most_rows);
  EXPECT_EQ(screen.cursor().column + 1, Screen::most_columns);
  // Asks for 999,900 repetitions in all, each sequence being cut to one row.
  std::string repeated = "a";
  for (int i = 0; i < 100; ++i) repeated += "\x1b[9999b";
  screen.write(as_bytes(repeated));
  screen.resize(1, 1);
  screen.write(as_bytes("漢字\tab\x1b[5;5H\x1bM\x1b#8\x1b[?1049h\x1b[2;1r\x1b[Z"));
  screen.resize(0, 0);
  // Room for 24 rows of 80 cells and a line break, at four bytes each: 7,776.
  EXPECT_EQ(screen.text().size() <= 81 * 24 * 4, true);
}

TEST(PlainOutput, RemovesControlSequencesAndKeepsText) {
  struct Case {
    std::string_view output, text;
  };
  for (auto [output, text] : std::initializer_list<Case>{
           {"a\r\nb\rc", "a\nbc"},
           {"\x1b[31mred\x1b[0m\tx", "red\tx"},
           {"\x1b]0;title\x07x\x1b]8;;u\x1b\\link", "xlink"},
           {"\x1bPa\x1bxb\x1b\\c", "c"},
           {"\x1b(Ba\x1b=b\x1b", "ab"},
           {"a\x1b]0;never ended\nb\x1bPc\x1b\nd", "a\nb\nd"},
           {"\x01\x7f\u0085x\xff", "x\ufffd"},
           {"\xe6\xbc\xa2\xe6\xbc", "漢"},
       }) {
    EXPECT_EQ(PlainOutput().convert(as_bytes(output)), text);
    PlainOutput in_pieces;
    std::string joined;
    // State must carry over between calls, down to the single bytes of a character.
    for (char byte : output) joined += in_pieces.convert(as_bytes({&byte, 1}));
    EXPECT_EQ(joined, text);
  }
}

TEST(TerminalMirror, KeepsTheNewestOutputAndCountsDroppedBytes) {
  rt::run([]() -> Task<> {
    TerminalMirror mirror(co_await rt::asio::this_coro::executor);
    mirror.replay(as_bytes("before"));
    EXPECT_EQ(mirror.read(true).output, "");
    mirror.feed(Bytes(300'000, 'x'));
    auto reading = mirror.read(false);
    EXPECT_EQ(reading.output.size(), 262'144);
    // 300,000 - 262,144 = 37,856, as the newest 256 KiB are kept. Reading resets the count, as the
    // last check shows.
    EXPECT_EQ(reading.dropped, 37'856);
    EXPECT_EQ(reading.screen, std::nullopt);
    EXPECT_EQ(mirror.read(false).dropped, 0);
  }());
}

TEST(TerminalMirror, WakesReadersOnOutputAndAtTheEnd) {
  rt::run([]() -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    TerminalMirrors mirrors;
    auto mirror = std::make_shared<TerminalMirror>(executor);
    mirrors.attach("s", mirror);
    auto later = [](TerminalMirrors& mirrors) -> Task<> {
      co_await rt::sleep_for(5ms);
      mirrors.printed("s", as_bytes("out"));
      // Nothing is attached under this name, so the first reading must still hold just one "out".
      mirrors.printed("other", as_bytes("out"));
      co_await rt::sleep_for(5ms);
      mirrors.ended("s");
    };
    rt::spawn(executor, later(mirrors));
    auto begun = std::chrono::steady_clock::now();
    co_await mirror->wait_for_news(10s);
    EXPECT_EQ(mirror->read(false).output, "out");
    EXPECT_FALSE(mirror->read_to_end());
    co_await mirror->wait_for_news(10s);
    EXPECT_TRUE(mirror->read(false).ended);
    EXPECT_TRUE(mirror->read_to_end());
    // Both waits must have been woken, after about 5 and 10 ms, since either would take 10 s to
    // run out.
    EXPECT_LT(std::chrono::steady_clock::now() - begun, 5s);
  }());
}

}  // namespace
}  // namespace vostel::agents
