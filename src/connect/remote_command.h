#pragma once

#include <chrono>
#include <initializer_list>
#include <utility>

#include "base/secret.h"
#include "wire/ssh/connection.h"

namespace vostel::connect {

/// A value as one word for a POSIX shell, always in quotes. Fails for a NUL, which no command line can hold.
Result<std::string> posix_quote(std::string_view value);

/// A script with values in front of it, each as a quoted assignment: `{{"target", path}}` gives it "$target".
Result<std::string> with_values(std::string_view script,
                                std::initializer_list<std::pair<std::string_view, std::string_view>> values);

/// Why a host didn't run a program to its end.
struct RemoteFailure {
  enum class Kind {
    no_channel,
    refused,  ///< the host didn't start it
    lost,     ///< the connection ended meanwhile
    timed_out,
    too_much_output,
    password_wanted,  ///< it asked for a password, and there was none
    password_refused,
    ended_early,  ///< before the script began: what stands in front of the script didn't run it
    silent,       ///< the script didn't begin in time
  };
  Kind kind;
  std::string text;      ///< a sentence; for the last two only what the program printed, which may be nothing
  bool no_room = false;  ///< the server runs no more programs on this connection
  operator Error() const { return {text, {}}; }
};

/// What a program printed, as one short line for people. Lines with `leave_out` in them are left out.
std::string summarize_output(std::string_view printed, std::string_view leave_out = {});

/// What a script of run_script() printed, without the place in the script that a shell puts before its own
/// errors: "sh: 146: eval: ".
std::string without_script_places(std::string_view printed);

/// How a program ended. Neither is known when the host didn't tell.
struct RemoteExit {
  std::optional<uint32_t> status;
  std::optional<std::string> signal;  ///< without "SIG": "TERM"
};

/// A password that a program asks for on standard error, with a text of our own choice as its prompt.
struct PasswordPrompt {
  std::string marker;  ///< of random_marker()
  SecureString password;
};

/// A program that a host runs, without a terminal:
///
///     auto program = CO_TRY(co_await RemoteProgram::start(connection, "uname -a"));
///     while (auto output = CO_TRY(co_await program.read())) …
///     if (program.exit().status == 0) …
///
/// Dropping it closes its channel; a program that should not go on without us is stopped first.
class RemoteProgram {
 public:
  /// Ends when the host has taken the command line, which the user's login shell reads.
  static Task<Result<RemoteProgram, RemoteFailure>> start(wire::ssh::Connection& connection,
                                                          std::string command);

  /// Answers this prompt, once. For programs that get a password before anything else.
  void answer(PasswordPrompt prompt);
  bool has_answered() const { return answered_; }

  /// What it prints next, on either output; nothing once it has ended. Can be cancelled and called again.
  Task<Result<std::optional<wire::ssh::Output>, RemoteFailure>> read();

  /// Its standard input. What is read from here is lost to read().
  wire::ssh::Channel& channel() { return *channel_; }

  const RemoteExit& exit() const { return exit_; }
  /// The last that it printed on standard error, for people.
  std::string last_words() const { return summarize_output(errors_, prompt_.marker); }

  /// Asks a program that still runs to end, by a signal, and closes the channel.
  Task<> stop(std::string signal = "INT");

 private:
  explicit RemoteProgram(std::unique_ptr<wire::ssh::Channel> channel) : channel_(std::move(channel)) {}
  Task<Result<void, RemoteFailure>> look_for_prompt(std::string_view printed);

  std::unique_ptr<wire::ssh::Channel> channel_;
  RemoteExit exit_;
  std::string errors_;  ///< the end of standard error

  PasswordPrompt prompt_;
  std::string before_;  ///< of a prompt that comes in pieces
  bool answered_ = false;
};

struct ScriptLimits {
  size_t output;  ///< in bytes; one more is a failure
  std::chrono::seconds time;
};

/// What runs a script in place of the login user, as "'/usr/bin/sudo' -n --". Its words are quoted already.
struct Launcher {
  std::string words;
  std::optional<PasswordPrompt> prompt = {};
};

struct ScriptResult {
  std::string output;  ///< both outputs in the order in which they came
  RemoteExit exit;
};

/// Has a POSIX shell on a host run a script. It travels over standard input: no other user of the host sees
/// it, and it may be of any length. What start-up files print doesn't count. The connection outlives the
/// task.
Task<Result<ScriptResult, RemoteFailure>> run_script(wire::ssh::Connection& connection, std::string script,
                                                     ScriptLimits limits, Launcher launcher = {});

}  // namespace vostel::connect
