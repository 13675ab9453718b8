#include <gmock/gmock.h>

#include "agents/rules/command_rule.h"
#include "agents/rules/decision.h"
#include "agents/rules/visible_text.h"

namespace vostel::agents {
namespace {

using testing::HasSubstr;

Levels levels(CommandLevel commands, FileAccess files = FileAccess::none, bool as_root = false,
              std::vector<std::string> rules = {}) {
  Levels share;
  share.commands.value = commands;
  share.files.value = files;
  share.filesAsRoot.value = as_root;
  share.rules = std::move(rules);
  return share;
}

TEST(CommandRule, IsNormalizedOrRejectedWithAReason) {
  struct Case {
    std::string_view rule, normal, error = {};
  };
  constexpr std::string_view syntax = "shell syntax";
  for (auto [rule, normal, error] : std::initializer_list<Case>{
           {"git status", "git status"},
           {"  git   status\t* ", "git status *"},
           {"*", "", "full access"},
           {"", "", "names a command."},
           {" \u2003", "", syntax},  // an unusual space is rejected, not treated as a separator
           {"   ", "", "names a command."},
           {"git * log", "", "Only the last word"},
           {"git log*", "", "stands alone"},
           {"ls*", "", "stands alone"},
           {"ls; rm x", "", syntax},
           {"echo $HOME", "", syntax},
           {"a|b", "", syntax},
           {"echo {a,b}", "", syntax},
           {"echo `id`", "", syntax},
           {"ls\u200b", "", syntax},
           {"ls\nid", "", syntax},
           {"ls\x7f", "", syntax},
       }) {
    auto result = validate_command_rule(rule);
    EXPECT_EQ(result.value_or(""), normal) << rule;
    if (!error.empty()) EXPECT_THAT(result.error().text, HasSubstr(error)) << rule;
  }
}

std::string told(const Decision& decision) {
  if (std::holds_alternative<Allow>(decision)) return "allow";
  if (auto* refused = std::get_if<Refuse>(&decision)) return refused->text;
  auto& ask = std::get<Ask>(decision);
  return "ask" + (ask.suggested_rule ? ": " + *ask.suggested_rule : "") +
         (ask.reason ? " (" + std::string(record::to_json(*ask.reason).as_string()) + ")" : "");
}

TEST(Decision, AllowsCommandsByLevelAndRules) {
  using enum CommandLevel;
  struct Case {
    Levels share;
    std::string command, decision;
  };
  auto with = [](std::vector<std::string> rules, FileAccess files = FileAccess::none) {
    return levels(allowlist, files, false, std::move(rules));
  };
  for (auto& [share, command, decision] : std::vector<Case>{
           {levels(full), "rm -rf /", "allow"},
           {levels(ask), "uptime", "ask"},
           {with({}), "uptime", "ask: uptime"},
           {with({}), "  df   -h ", "ask: df -h"},
           {with({}), "cat a; rm b", "ask (filesNotShared)"},
           {with({}, FileAccess::read), "cat a; rm b", "ask"},
           {with({}), "find . -name *", "ask"},
           {with({}), "find . -name *.log", "ask"},  // commands that no rule can express get no suggestion
           {with({"git status *"}), "git status", "allow"},
           {with({"git status *"}), "git status -s .", "allow"},
           {with({"git status *"}), "git statuses", "ask: git statuses"},
           {with({"git status *"}), "git", "ask: git"},
           {with({"git status"}), "git  status", "allow"},
           {with({"git status"}), "git status -s", "ask: git status -s"},
           {with({"ls *"}), "ls -la", "ask (filesNotShared)"},
           {with({"ls *"}), "/bin/cat x", "ask (filesNotShared)"},
           {with({"ls *"}, FileAccess::read), "ls -la", "allow"},
           {with({"cat *"}, FileAccess::read), "cat /dev/pts/4", "ask (mayReadTyping)"},
           {with({"cat /proc/1/environ"}, FileAccess::read), "cat /proc/1/environ", "allow"},
           {with({"wc *"}, FileAccess::read), "wc " + std::string(9997, 'x'), "allow"},
           {with({"wc *"}, FileAccess::read), "wc " + std::string(9998, 'x'), "ask (tooLongToLog)"},
           {with({"* *", "* x", "*"}), "id x", "ask: id x"},  // invalid, but a file may contain them
           {with(std::vector<std::string>(most_rules, "id")), "uptime", "ask"},
       })
    EXPECT_EQ(told(decide(share, action::Command{command})), decision) << command;
}

TEST(Decision, AllowsFilesAndTerminalsAsShared) {
  using enum CommandLevel;
  using enum FileAccess;
  const std::string none_shared = "Files on this server are not shared with AI agents.";
  const std::string reading_only =
      "Files on this server are shared for reading only; writing is not allowed.";
  const std::string no_root =
      "Files on this server are not shared as root; leave as_root out to work as the user vostel signs in "
      "as.";
  struct Case {
    Levels share;
    AgentAction action;
    std::string decision;
  };
  for (auto& [share, action, decision] : std::vector<Case>{
           {levels(full), action::ReadFiles{false}, none_shared},
           {levels(ask, read), action::ReadFiles{false}, "allow"},
           {levels(ask, read), action::ReadFiles{true}, no_root},
           {levels(ask, read, true), action::ReadFiles{true}, "allow"},
           {levels(full), action::WriteFiles{false}, none_shared},
           {levels(full, read, true), action::WriteFiles{true}, reading_only},
           {levels(full, readWrite), action::WriteFiles{false}, "allow"},
           {levels(allowlist, readWrite), action::WriteFiles{false}, "ask"},
           {levels(full, readWrite), action::WriteFiles{true}, no_root},
           {levels(full, readWrite, true), action::WriteFiles{true}, "ask"},
           {levels(ask), action::OpenTerminal{}, "allow"},
           {levels(full), action::TerminalInput{"rm\r"}, "allow"},
           {levels(allowlist), action::TerminalInput{"\x03"}, "allow"},
           {levels(allowlist), action::TerminalInput{"\x03\r"}, "ask"},
           {levels(ask), action::TerminalInput{"\x03"}, "ask"},
       })
    EXPECT_EQ(told(decide(share, action)), decision);
}

TEST(Decision, IsRestrictedButNeverExtendedByTeamLimits) {
  using enum CommandLevel;
  using enum FileAccess;
  auto share = levels(full, readWrite, true, {"id"});
  auto lowered = share;
  limit(lowered, {full, readWrite, {true}});
  EXPECT_EQ(lowered, share);
  limit(lowered, {allowlist, read, {false}});
  EXPECT_EQ(lowered, levels(allowlist, read, false, {"id"}));
  limit(lowered, {full, readWrite, {true}});
  EXPECT_EQ(lowered, levels(allowlist, read, false, {"id"}));

  EXPECT_TRUE(is_lower(lowered, share));
  EXPECT_FALSE(is_lower(share, lowered));
  EXPECT_TRUE(is_lower(levels(full, read, false), levels(ask, read, true)));
  EXPECT_FALSE(is_lower(levels(ask), levels(ask, none, true)));  // as root requires file access
}

TEST(VisibleText, NamesInvisibleCharacters) {
  struct Case {
    std::string_view text, shown;
  };
  for (auto [text, shown] : std::initializer_list<Case>{
           {"ls -la", "ls -la"},
           {"ls\u200b -la", "ls⟨U+200B⟩ -la"},
           {"\u200b\u200b\u200b\u200b\u200b", "⟨U+200B ×5⟩"},
           {"\u200b\u200c\u200d\u2060", "⟨4 invisible characters⟩"},
           {"\U000E0041", "⟨U+E0041⟩"},
           {"a\n\nb", "a\n\nb"},
           {"a\n  \nb", "a\n\nb"},
           {"a\n\n\n\nb", "a\n⟨3 blank lines⟩\nb"},
           {"a\n\n\nb", "a\n⟨2 blank lines⟩\nb"},
           {"x\r\n", "x⟨U+000D⟩\n"},
           {"e\u0301", "e\u0301"},
           {"e\u0301\u0301\u0301\u0301\u0301", "e⟨5 combining marks⟩"},
           {"safe \u202e]lrep[", "safe ⟨U+202E⟩]lrep["},  // would be displayed from right to left
           {"\tx \x1b[2Jy", "\tx ⟨U+001B⟩[2Jy"},
           {"", ""},
       })
    EXPECT_EQ(visible_text(text), shown);
  for (auto [input, shown] : std::initializer_list<Case>{
           {"ls\r", "ls⏎"},
           {"\x03", "^C"},
           {"\x1b[A", "^[[A"},
           {"a\tb\x7f", "a⇥b⌫"},
           {"a\nb", "a^Jb"},
           {"e\u0301\u0301\u0301\u0301\u0301", "e⟨5 combining marks⟩"},
           {"a\u0090\u200b", "a⟨U+0090⟩⟨U+200B⟩"},
       })
    EXPECT_EQ(visible_input(input).text, shown);
}

TEST(VisibleText, TellsKeysFromTheirSymbols) {
  // The emoji has two UTF-16 units. The gap is replaced by a shorter text.
  auto shown = visible_input("\U0001F600^U\x15" + std::string(40, ' ') + "⏎\r");
  EXPECT_EQ(shown.text, "\U0001F600^U^U⟨U+0020 ×40⟩⏎⏎");
  EXPECT_THAT(shown.keys, testing::ElementsAre(4, 19));
  EXPECT_TRUE(visible_input("^C\u0085").keys.empty());
}

TEST(VisibleText, NamesGapsThatPushTextOutOfSight) {
  std::string gap(300, ' ');
  EXPECT_EQ(visible_text("/etc/x" + gap + "y"), "/etc/x⟨U+0020 ×300⟩y");
  EXPECT_EQ(visible_text("/etc/x" + gap), "/etc/x⟨U+0020 ×300⟩");
  EXPECT_EQ(visible_text("a\t\t\t\t b"), "a⟨5 invisible characters⟩b");
  EXPECT_EQ(visible_input("ls\r" + gap + "rm x\r").text, "ls⏎⟨U+0020 ×300⟩rm x⏎");
  EXPECT_EQ(visible_input("\x1b\t\t\t\t\t").text, "^[⇥⇥⇥⇥⇥");
  std::string script = "if x; then\n" + gap + "a                      # a table\n\tb\t\t\t# of words\nfi";
  EXPECT_EQ(visible_text(script), script);
}

}  // namespace
}  // namespace vostel::agents
