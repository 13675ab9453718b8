/*
 * Checks that Backlog shortens a terminal's output without changing the screen it ends in. Printer
 * makes random output from a seed; the first test sends it through a Backlog in random pieces,
 * then gives the original and the shortened bytes to a Node script that compares them. The other
 * tests use fixed input to check when there is room and when lines can be dropped.
 */
#include "sessions/terminal/backlog.h"

#include <gtest/gtest.h>

#include <random>

#include "base/encoding.h"
#include "base/file.h"
#include "record/record.h"
#include "support/must.h"
#include "support/sshd.h"
#include "support/temp_folder.h"

namespace vostel::sessions {
namespace {

// Small, so that lines wrap and scroll soon: "a line that is too long" has 23 characters for 20
// columns.
constexpr uint32_t columns = 20, rows = 6;
constexpr size_t scroll_back = 30;

/// Prints like real programs: many lines, and sometimes other control sequences.
class Printer {
 public:
  explicit Printer(unsigned seed) : random_(seed) {}

  // Gives 0 to limit - 1. `limit` must not be 0, as limit - 1 would wrap around to the largest
  // size_t.
  size_t below(size_t limit) { return std::uniform_int_distribution<size_t>(0, limit - 1)(random_); }

  // Each of the six rounds prints up to 5 control sequences and then up to 249 lines. A round's
  // lines use only four picks from `words`, so they resemble each other, and what one round leaves
  // switched on can affect the next.
  std::string output() {
    std::string text;
    for (size_t i = 0; i < 6; ++i) {
      for (size_t count = below(6); count > 0; --count) text += one_of(others);
      std::vector<std::string_view> few;
      while (few.size() < 4) few.push_back(one_of(words));
      for (size_t count = below(250); count > 0; --count) text += line(few);
    }
    return text + "end";
  }

 private:
  // Besides text and colors there is a wide pair of characters, an "e" with a combining accent,
  // and "\xe6\x97", a character whose last byte is missing.
  static constexpr std::string_view words[] = {"a",         "word",
                                               " ",         "日本",
                                               "e\xcc\x81", "\t",
                                               "50%\r",     "\xc2\xa0",
                                               "\xe6\x97",  "a line that is too long",
                                               "\n",        "\x1b[K",
                                               "\x1b[31m",  "\x1b[1;44m",
                                               "\x1b[39m",  "\x1b[0m",
                                               "\x1b[m",    "\x1b[38;5;200m",
                                               "\x1b(0",    "\x1b(B"};
  // Some entries are unfinished, such as "\x1b[31", "\x1b_" and "\xc2", so what they do depends on
  // the text that happens to follow. Literals like "\x1b" "7" are split because a hex escape takes
  // in every hex digit after it: "\x1b7" would be read as one number that is too large.
  static constexpr std::string_view others[] = {"\x1b[H",
                                                "\x1b[3A",
                                                "\x1b[2J",
                                                "\x1b[J",
                                                "\x1b[2L",
                                                "\x1b[5;3H",
                                                "\x1b"
                                                "7",
                                                "\x1b"
                                                "8",
                                                "\x1bM",
                                                "\b\b",
                                                "\x1b[2;4r",
                                                "\x1b[1;4r",
                                                "\x1b[1;6r",
                                                "\x1b[r",
                                                "\x1b[?1049h",
                                                "\x1b[?1049l",
                                                "\x1b[?47h",
                                                "\x1b[?47l",
                                                "\x1b]0;title\a",
                                                "\x1b]0;\xc2\xb7\a",
                                                "\x1bPq#0\x1b\\",
                                                "\x1b_",
                                                "\x1b\\",
                                                "\x18",
                                                "\x1b[?7l",
                                                "\x1b[?7h",
                                                "\x1b[4h",
                                                "\x1b[4l",
                                                "\xc2\x9b"
                                                "3A",
                                                "\xc2\x90",
                                                "\xc2\x85",
                                                "\x1b[31",
                                                "\x1b",
                                                "\x1b"
                                                "c",
                                                "\x0e",
                                                "\x0f",
                                                "\x1b)0",
                                                "\x1b[3g",
                                                "\x1bH",
                                                "\x1b[4b",
                                                "\x1b[!p",
                                                "\x1b[?6h",
                                                "\x1b[?6l",
                                                "\x1b[3S",
                                                "\xc2",
                                                "\r"};

  template <size_t N>
  std::string_view one_of(const std::string_view (&texts)[N]) {
    return texts[below(N)];
  }
  std::string line(const std::vector<std::string_view>& words) {
    std::string text;
    for (size_t count = below(5); count > 0; --count) text += words[below(words.size())];
    return text + "\r\n";
  }

  // The test draws its piece sizes from this too, so a seed settles both the text and how it's
  // cut. An additional call changes everything drawn after it.
  std::minstd_rand random_;
};

// Compares the final screens with the library that draws terminals in pages.
TEST(Backlog, DropsOnlyLinesThatDontAffectTheFinalScreen) {
  json::array outputs;
  size_t printed = 0, drawn = 0;
  for (unsigned seed = 1; seed <= 100; ++seed) {
    Printer printer(seed);
    auto output = printer.output();
    // Room for 30 + 2 * 6 = 42 lines, more than the screen and its scroll-back show together.
    Backlog backlog(scroll_back + 2 * rows);
    backlog.set_rows(rows);
    Bytes taken;
    for (ByteView rest = as_bytes(output); !rest.empty();) {
      // Pieces of 1 to 200 bytes can end in the middle of a control sequence or a character.
      auto piece = rest.first(std::min(rest.size(), 1 + printer.below(200)));
      rest = rest.subspan(piece.size());
      // Output may go past the backlog only while nothing waits in it, or it would overtake older
      // bytes. pass() still shows the piece to the backlog, and the test adds it to `taken`
      // itself.
      if (backlog.empty() && printer.below(2)) {
        backlog.pass(piece);
        append(taken, piece);
      } else {
        backlog.push(piece);
      }
      // Happens after about one piece in 40, so some 4,000 bytes arrive between two calls and
      // there are old lines to drop.
      if (printer.below(40) == 0) append(taken, backlog.take(printer.below(2000)));
    }
    append(taken, backlog.take(SIZE_MAX));
    printed += output.size();
    drawn += taken.size();
    // In base64, because the output contains invalid UTF-8, which a JSON string can't carry.
    outputs.push_back({columns, rows, scroll_back, to_base64(as_bytes(output)), to_base64(taken)});
  }
  // Without this, a Backlog that drops nothing would pass, as its screens would be equal too. At
  // least a quarter must go, summed over all seeds.
  EXPECT_LT(drawn, printed * 3 / 4);

  test::TempFolder folder;
  auto file = folder.path() / "outputs";
  test::must(write_file(file, as_bytes(json::serialize(outputs))));
  EXPECT_EQ(test::run_program({"node", VOSTEL_SOURCE_DIR "/tests/sessions/terminal/screens.mjs", file}), "");
}

TEST(Backlog, HasRoomWhileOldLinesCanBeDropped) {
  Backlog lines, letters;
  std::string line = std::string(100, 'x') + "\r\n", many(200'000, 'x');
  // 50,000 lines of 102 bytes are 5,100,000 bytes, so more than 3,100,000 of them have to be
  // dropped to pass the check below.
  for (size_t i = 0; i < 50'000; ++i) lines.push(as_bytes(line));
  EXPECT_TRUE(lines.has_room());
  EXPECT_LT(lines.take(SIZE_MAX).size(), 2'000'000u);
  letters.push(as_bytes(many));
  EXPECT_TRUE(letters.has_room());
  // Without line breaks nothing can be dropped: there is room after 200,000 bytes but not after
  // 400,000, and all of them come out again.
  letters.push(as_bytes(many));
  EXPECT_FALSE(letters.has_room());
  EXPECT_EQ(letters.take(SIZE_MAX).size(), 400'000u);
  EXPECT_TRUE(letters.empty());
}

TEST(Backlog, CanDropLinesFromTheFirstOutputOn) {
  Backlog backlog;
  // The text starts in the middle of a line, and neither set_rows() nor pass() was called before.
  backlog.push(as_bytes("the end of a line\r\nline\r\n"));
  EXPECT_TRUE(backlog.may_shrink());
}

}  // namespace
}  // namespace vostel::sessions
