/*
 * Runs shell scripts on a test server over SSH and checks what comes back: the output, the exit
 * status or a `RemoteFailure`. Most tests pass a coroutine to `with_connection`, which provides
 * the connection and the server, and prepare the server by writing files into its home directory.
 * A script can also be run through another program, given as a command prefix and possibly a
 * password prompt to answer. The last two tests clean up shell messages and output as plain text,
 * without a connection.
 */
#include "connect/programs/remote_command.h"

#include <fstream>

#include "../../wire/ssh/connecting.h"
#include "base/random.h"
#include "rt/threads.h"

namespace vostel::connect {
namespace {

using wire::ssh::Connection;
using wire::ssh::with_connection;
using namespace std::chrono_literals;
using test::must;
using test::Sshd;
using testing::HasSubstr;
using Kind = RemoteFailure::Kind;

// 1 MiB and 20 seconds, which the scripts that should succeed don't come near.
constexpr ScriptLimits plenty{1 << 20, 20s};

TEST(RemoteCommand, PassesValuesToAScriptUnchanged) {
  with_connection({}, [](Connection& connection, Sshd&) -> Task<> {
    // Each value would change if the shell interpreted it: quotes, substitutions, a line break, or
    // "-n", which looks like an option.
    for (std::string value :
         {"", "plain", "it's", "'; touch evil; '", "$(id) `id` \\", "two\nlines", "-n", "Ä ★"}) {
      auto script = must(with_values("printf %s \"$value\"", {{"value", value}}));
      EXPECT_EQ(must(co_await run_script(connection, script, plenty)).output, value);
    }
  });
  // No shell argument can contain a zero byte, so quoting fails instead of cutting the value off.
  // The explicit length keeps the zero byte and "b" in the view.
  EXPECT_FALSE(posix_quote(std::string_view("a\0b", 3)));
}

TEST(RemoteCommand, IgnoresTheOutputOfStartUpFiles) {
  with_connection({}, [](Connection& connection, Sshd& server) -> Task<> {
    // Bash reads this file for commands run over SSH too, so its texts would otherwise precede the
    // script's output on both streams.
    std::ofstream(server.home() / ".bashrc") << "echo welcome; echo a warning >&2\n";
    // Both streams arrive as one output, in the order of writing. A nonzero exit status is a
    // result and not a failure, so `must` passes.
    auto result = must(co_await run_script(connection, "echo out; echo err >&2; exit 3", plenty));
    EXPECT_EQ(result.output, "out\nerr\n");
    EXPECT_EQ(result.exit.status, 3);
  });
}

TEST(RemoteCommand, GetsMessagesInEnglish) {
  with_connection({}, [](Connection& connection, Sshd& server) -> Task<> {
    std::ofstream(server.home() / ".bashrc") << "export LC_ALL=de_DE.UTF-8\n";
    // Prints "C" only if one of the variables is empty and the other is "C". If the start-up file
    // had its way, the line would begin with "de_DE.UTF-8".
    EXPECT_EQ(must(co_await run_script(connection, "echo $LC_ALL$LC_MESSAGES", plenty)).output, "C\n");
  });
}

TEST(RemoteCommand, StopsScriptsThatExceedTheirLimits) {
  with_connection({}, [](Connection& connection, Sshd&) -> Task<> {
    // "yes" never ends by itself, so only the limit can stop it. 2048 bytes appear as 2 KiB in the
    // message.
    auto endless = co_await run_script(connection, "yes", {.output = 2048, .time = 20s});
    EXPECT_EQ(endless.error().kind, Kind::too_much_output);
    EXPECT_EQ(endless.error().text, "The remote command printed more than 2 KiB and was stopped.");
    // Output that just reaches the limit is allowed: four bytes with a limit of four.
    EXPECT_EQ(must(co_await run_script(connection, "printf 1234", {.output = 4, .time = 20s})).output,
              "1234");
    auto slow = co_await run_script(connection, "sleep 20", {.output = 9, .time = 1s});
    EXPECT_EQ(slow.error().text, "The remote command did not finish within 1 seconds and was stopped.");
  });
}

/// Behaves like sudo: asks on standard error with the given prompt, at most twice, and then runs its
/// arguments.
constexpr std::string_view asker = R"(#!/bin/sh
for attempt in 1 2; do
  printf %s "$1" >&2
  read -r password
  if [ "$password" = secret ]; then shift; exec "$@"; fi
  echo 'Sorry, try again.' >&2
done
exit 1
)";

TEST(RemoteCommand, AnswersAPasswordPromptOnce) {
  with_connection({}, [](Connection& connection, Sshd& server) -> Task<> {
    // Lies in the home directory, where commands over SSH start, so "./asker" finds it.
    auto path = server.home() / "asker";
    std::ofstream(path) << asker;
    fs::permissions(path, fs::perms::owner_all);
    auto run_with = [&](std::string password, std::string account = {}) {
      // The random marker lets the prompt be told from any other output.
      PasswordPrompt prompt{random_marker("PROMPT"), SecureString(std::move(password)), std::move(account)};
      // The elements of a braced list are evaluated from left to right, so the prompt is formatted
      // before it is moved from.
      return run_script(connection, "echo done", plenty, {"./asker " + prompt.format(), std::move(prompt)});
    };
    EXPECT_EQ(must(co_await run_with("secret")).output, "done\n");
    // The program asks a second time after a wrong password. That second prompt is taken as a
    // refusal, and the same password isn't sent again.
    EXPECT_EQ((co_await run_with("wrong")).error().kind, Kind::password_refused);
    // An empty password stands for none, so the prompt is reported instead of answered.
    EXPECT_EQ((co_await run_with("")).error().kind, Kind::password_wanted);
    // This program names no account, but "%p".
    EXPECT_EQ((co_await run_with("secret", "alice")).error().account, "another account");
    // With the account that the failure reported, the same prompt is answered. The password thus
    // goes only to the account it was given for.
    EXPECT_EQ(must(co_await run_with("secret", "another account")).output, "done\n");
  });
}

TEST(RemoteCommand, ReportsWhyAProgramFailed) {
  with_connection({}, [](Connection& connection, Sshd& server) -> Task<> {
    // The prefix program ends before the script starts. Its own message becomes the text of the
    // failure.
    auto refused = co_await run_script(connection, "echo", plenty, {"sh -c 'echo not you >&2; exit 1'"});
    EXPECT_EQ(refused.error().kind, Kind::ended_early);
    EXPECT_EQ(refused.error().text, "not you");

    auto program = must(co_await RemoteProgram::start(connection, "echo begun; sleep 20"));
    EXPECT_EQ(as_text((*must(co_await program.read())).bytes), "begun\n");
    // The program is still sleeping, so the next read must report a lost connection and not an
    // orderly end.
    server.drop_connections();
    EXPECT_EQ((co_await program.read()).error().kind, Kind::lost);
  });
}

TEST(RemoteCommand, RemovesScriptPositionsFromShellErrors) {
  // Each shell words the position of an error in its own way.
  for (auto command : std::vector<std::vector<std::string>>{{"dash"}, {"bash"}, {"busybox", "sh"}}) {
    command.insert(command.begin(), {"env", "LC_ALL=C"});  // the shells would speak the developer's language
    // Running "/etc/passwd" gives an error in every shell, since it isn't executable. The blank
    // lines move it to a later line of the `eval`, the redirection puts the message on standard
    // output, and `true` makes the command end with success.
    command.insert(command.end(), {"-c", "exec 2>&1; eval '\n\n/etc/passwd'; true", "sh"});
    EXPECT_EQ(without_script_places(test::run_program(command)), "/etc/passwd: Permission denied\n");
  }
  // "sh: 9: eval: " is removed as a position, but "sh: c" has no line number and stays.
  EXPECT_EQ(without_script_places("a\nsh: 9: eval: b\nsh: c"), "a\nb\nsh: c");
  // Begins like a position but has none, and must be returned whole even at this length.
  std::string long_line = "sh: " + std::string(1'000'000, 'a');
  EXPECT_EQ(without_script_places(long_line), long_line);
}

TEST(RemoteCommand, SummarizesOutputInOneLine) {
  EXPECT_EQ(summarize_output("\n\r\n  a line \n"), "a line");
  EXPECT_EQ(summarize_output("first\nsecond"), "first second");
  // Of several lines, the first and the last remain with an ellipsis between them. The bell
  // character is dropped.
  EXPECT_EQ(summarize_output("first\nsecond\n-----\nlast\x07"), "first … last");
  // The marker is removed wherever it occurs, here twice in a row.
  EXPECT_EQ(summarize_output("VOSTEL_XVOSTEL_Xno", "VOSTEL_X"), "no");
  // Longer text is cut after 300 characters, and the ellipsis shows it.
  EXPECT_EQ(summarize_output(std::string(400, 'a')), std::string(300, 'a') + "…");
}

}  // namespace
}  // namespace vostel::connect
