/*
 * Checks how Prompt tells from input and output whether a typed line is still running. It is told
 * what was typed and what the host printed, in that order, and judges by the end of the last line.
 */
#include "sessions/terminal/prompt.h"

#include <gtest/gtest.h>

namespace vostel::sessions {
namespace {

TEST(Prompt, IsAwaitedWhileALineRuns) {
  struct {
    std::string_view end;  ///< what the host prints after a line
    bool awaited;
  } cases[] = {
      {"[alice@db ~]$ ", false},
      {"\x1b]0;alice@db: ~\a\x1b[01;32malice@db\x1b[00m:~$ ", false},
      {"\x1b(B\x1b[m# \x1b(B\x1b[m\x1b[K", false},
      {"MariaDB [shop]> ", false},
      {"switch(config)#", false},
      {"Username: ", false},
      {"[GE0/0/1]", false},
      {"[=====>    ]", true},
      {"[45%]", true},
      {"", true},
      {"copied 3000 rows\r\n", true},
      {" --More-- ", true},
      {"45%", true},
      {"Updating ########", true},
  };
  for (auto& [end, awaited] : cases) {
    Prompt prompt;
    prompt.printed(as_bytes("$ "));
    prompt.typed("m");
    prompt.typed("\r");
    prompt.printed(as_bytes("m\r\n"));
    EXPECT_TRUE(prompt.is_awaited());
    // Single bytes show that neither a sequence nor a letter has to arrive whole.
    for (char sign : end) prompt.printed(as_bytes(std::string_view(&sign, 1)));
    EXPECT_EQ(prompt.is_awaited(), awaited) << end;
  }
}

TEST(Prompt, IsKnownByTheSignAtTheEndOfTheFirstOne) {
  // The first prompt teaches which sign ends a prompt, so "]" and "❯" are accepted later. A letter
  // isn't learnt: "continue" and "while" both end in "e", yet the prompt is still awaited.
  struct {
    std::string_view first, end;
    bool awaited;
  } cases[] = {
      {"[root@esxi:~] ", "[root@esxi:/vmfs/my volumes] ", false},
      {"~ ❯ ", "/srv ❯ ", false},
      {"~ ❯ ", "Copying… ", true},
      {"Press any key to continue", "Please wait while", true},
      {"switch#", "Updating ########", true},
  };
  for (auto& [first, end, awaited] : cases) {
    Prompt prompt;
    prompt.printed(as_bytes(first));
    for (std::string_view key : {"m", "\r"}) {
      prompt.typed(key);
      prompt.printed(as_bytes(key == "\r" ? "\r\n" : key));
    }
    prompt.printed(as_bytes(end));
    EXPECT_EQ(prompt.is_awaited(), awaited) << end;
  }
}

TEST(Prompt, IsntAwaitedWhileACommandIsTyped) {
  Prompt prompt;
  prompt.printed(as_bytes("Welcome\r\n"));
  EXPECT_FALSE(prompt.is_awaited()) << "nothing has been typed";
  prompt.typed("\r");
  prompt.printed(as_bytes("\r\n$ "));
  prompt.typed("ls");
  prompt.printed(as_bytes("ls"));
  // The host's echo of typed letters is not the output of a command.
  EXPECT_FALSE(prompt.is_awaited());
}

TEST(Prompt, TellsWhetherATransactionIsOpen) {
  Prompt prompt;
  prompt.typed("begin;\r");
  // The asterisk in the prompt marks an open transaction. A letter typed after the prompt must not
  // hide it.
  prompt.printed(as_bytes("BEGIN\r\n\x1b[?2004hshop=*# "));
  prompt.typed("x");
  prompt.printed(as_bytes("x"));
  EXPECT_TRUE(prompt.in_transaction());
  prompt.typed("\r");
  prompt.printed(as_bytes("COMMIT\r\nshop=# "));
  EXPECT_FALSE(prompt.in_transaction());
}

TEST(Prompt, IsStillAwaitedIfOutputOnlyLookedLikeIt) {
  Prompt prompt;
  prompt.typed("mysql < changes.sql\r");
  // This ends like a prompt such as "Username: ", until more output on the same line shows that it
  // was none.
  prompt.printed(as_bytes("Query 17: "));
  prompt.printed(as_bytes("done\r\n"));
  EXPECT_TRUE(prompt.is_awaited());
}

}  // namespace
}  // namespace vostel::sessions
