/*
 * Checks how texts that come from hosts and files are turned into records and into words fit for
 * display. The tables pair raw input with the expected JSON or text, so every field is compared at
 * once. The first tests need only parsers; the last one runs the detection over a real SSH
 * connection and compares it with the local os-release file.
 */
#include "connect/host_words.h"
#include "connect/programs/os_detect.h"
#include "sessions/terminal/end_reason.h"
#include "support/road.h"

namespace vostel::connect {
namespace {

using namespace sessions;

// Reads texts of hosts and files into records.

TEST(EndReasons, DescribeWhyAConnectionEnded) {
  using Kind = wire::ssh::Error::Kind;
  struct Case {
    Kind kind;
    std::string words, expected;
  };
  // Only 200 of these 300 letters are expected back. As they are all alike, the row checks the
  // length and not which end is kept.
  std::string long_words(300, 'x');
  // Only a disconnect with words yields a message. Blanks around it, the line break and the escape
  // character go, while 0xff, which is not valid UTF-8, becomes U+FFFD.
  for (auto& [kind, words, expected] : std::initializer_list<Case>{
           {Kind::timed_out, "", R"({"kind":"timedOut"})"},
           {Kind::unreachable, "", R"({"kind":"unreachable"})"},
           {Kind::reset, "", R"({"kind":"reset"})"},
           {Kind::closed, "", R"({"kind":"ended"})"},
           {Kind::refused, "", R"({"kind":"other"})"},
           {Kind::disconnected, " bye\n\x1b\xff ", "{\"kind\":\"closedByHost\",\"message\":\"bye\uFFFD\"}"},
           {Kind::disconnected, long_words,
            R"({"kind":"closedByHost","message":")" + long_words.substr(100) + "\"}"},
       })
    EXPECT_EQ(record::to_text(classify_end_reason({kind, "", nullptr, 2, words})), expected);
}

TEST(HostWords, AreSafeToDisplayAndKeepTheirEnd) {
  // The limit counts characters after cleaning: "Logged", a blank and the Hebrew letter make 8,
  // though they take 9 bytes.
  EXPECT_EQ(host_words(" Log\u202Eged\x1b \u05D0\u2069 in", 8), "Logged \u05D0");
  EXPECT_EQ(host_quote("Two\n lines"), "Two lines");
  // Straight and curly double quotes become single ones, and the run of characters that look blank
  // shrinks to one space.
  EXPECT_EQ(host_quote("Bye.”\u2003\u200B\u2800 \u3164“Don’t \"go\""), "Bye.' 'Don't 'go'");
  std::string rules;
  for (int i = 0; i < 100; ++i) rules += "Nür für Befugte. ";
  auto quote = host_quote(rules + "Locked until 18:00.");
  EXPECT_THAT(quote, testing::StartsWith("Nür für"));
  EXPECT_THAT(quote, testing::EndsWith(" Locked until 18:00."));
  // About 1900 bytes go in. The start and the last sentence both survive, so the cut falls in
  // between.
  EXPECT_LT(quote.size(), 350);
}

TEST(OsDetection, RecognizesSystemsByTheirOutput) {
  // Covers bare, single-quoted and double-quoted values with an escaped dollar sign. The commented
  // ID must not count, the indented VERSION_ID must.
  std::string debian =
      "ID=debian\nNAME='Debian GNU/Linux'\n# ID=x\nPRETTY_NAME=\"Debian \\$12\"\n VERSION_ID=\"12\"\n";
  struct Case {
    std::string output, expected;
  };
  auto uname = [](std::string text) { return "\n__VOSTEL_UNAME__\n" + text + "\n"; };
  // The kernel's name can overrule the file: "-PVE" turns debian into proxmox and moves debian to
  // idLike. Without a file, uname alone decides, and an unknown system such as Plan9 gives
  // nothing.
  for (
      auto& [output, expected] : std::initializer_list<Case>{
          {debian + uname("Linux 6.1.0-9-amd64"),
           R"({"id":"debian","name":"Debian GNU/Linux","version":"12","prettyName":"Debian $12"})"},
          {debian + uname("Linux 6.8.4-2-PVE"),
           R"-({"id":"proxmox","idLike":"debian","name":"Proxmox VE","prettyName":"Proxmox VE (Debian $12)"})-"},
          {"ID=Arch\nID_LIKE=", R"({"id":"arch"})"},
          {"ID='two words'" + uname("Linux 6.1-unraid"),
           R"({"id":"unraid","idLike":"linux","name":"Unraid","prettyName":"Unraid"})"},
          {uname("Linux 6.1"), R"({"id":"linux","name":"Linux","prettyName":"Linux"})"},
          {uname("FreeBSD 14.0-RELEASE"),
           R"({"id":"freebsd","name":"FreeBSD","version":"14.0-RELEASE","prettyName":"FreeBSD"})"},
          {uname("MINGW64_NT-10.0 3.4"),
           R"({"id":"windows","name":"Windows","version":"3.4","prettyName":"Windows"})"},
          {uname("Plan9 4"), "null"},
          {"", "null"},
      }) {
    auto found = parse_os_release(output);
    EXPECT_EQ(found ? record::to_text(*found) : "null", expected);
  }
  EXPECT_EQ(record::to_text(*parse_windows_ver("\r\nMicrosoft Windows [Version 10.0.1]\r\n")),
            R"({"id":"windows","name":"Windows","version":"10.0.1","prettyName":"Windows 10.0.1"})");
  EXPECT_EQ(parse_windows_ver("ver: not found"), std::nullopt);
}

TEST_F(Road, DetectsAHostsOperatingSystem) {
  Sshd server({.authorized_keys = user_key()});
  add(host("box", server.port()));
  auto connected = must(run(connect(to("box"))));
  auto found = must(run(detect_os(connected->ssh(), "s1")));
  ASSERT_TRUE(found);
  EXPECT_EQ(found->prettyName, parse_os_release(read_text("/etc/os-release"))->prettyName);
}

}  // namespace
}  // namespace vostel::connect
