#pragma once

#include <chrono>
#include <initializer_list>
#include <utility>

#include "base/secret.h"
#include "wire/ssh/connection.h"

namespace vostel::connect {

/// Quotes a value as one word for a POSIX shell. Fails for a value with a NUL, which a command line can't
/// contain.
Result<std::string> posix_quote(std::string_view value);

/// Puts variables in front of a script, as quoted assignments: with `{{"target", path}}`, it can use
/// "$target".
Result<std::string> with_values(std::string_view script,
                                std::initializer_list<std::pair<std::string_view, std::string_view>> values);

/// Why running a program on a host failed.
struct RemoteFailure {
  enum class Kind {
    no_channel,
    refused,  ///< the host didn't start it
    lost,     ///< the connection ended while it was running
    timed_out,
    too_much_output,
    password_wanted,  ///< it asked for a password, and none was given
    password_refused,
    other_account,  ///< it asked for the password of `account`, and got none
    asked_more,     ///< it asked again without refusing the password, as for a one-time code
    ended_early,    ///< before the script started: the launcher didn't run it
    silent,         ///< the script didn't start in time
  };
  Kind kind;
  std::string text;      ///< a sentence; for the last two kinds the program's output, which may be empty
  bool no_room = false;  ///< the server's limit of programs on this connection is reached
  std::string account = {};
  operator Error() const { return {text, {}}; }
};

/// Shortens a program's output to one line for the user. Omits `leave_out` and what precedes it on its line.
std::string summarize_output(std::string_view printed, std::string_view leave_out = {});

/// Removes the positions in the script that a shell prints before its error messages, such as "sh: 146: eval:
/// ", from the output of run_script().
std::string without_script_places(std::string_view printed);

/// How a program ended. Both are empty if the host didn't report it.
struct RemoteExit {
  std::optional<uint32_t> status;
  std::optional<std::string> signal;  ///< without "SIG": "TERM"
};

/// The answer to sudo, which asks for a password on standard error.
struct PasswordPrompt {
  std::string marker;  ///< from random_marker()
  SecureString password;
  std::string account = {};  ///< whose password it is; if this is empty, it's sent for any account

  /// For sudo's option -p. It replaces "%p" by the name of the account whose password it requires.
  std::string format() const { return marker + "%p" + marker; }
};

/// A running program on a host, without a terminal:
///
///     auto program = CO_TRY(co_await RemoteProgram::start(connection, "uname -a"));
///     while (auto output = CO_TRY(co_await program.read())) …
///     if (program.exit().status == 0) …
///
/// Destroying it only closes its channel. Call stop() first if the program must not continue.
class RemoteProgram {
 public:
  /// Starts a program. Returns once the host has accepted the command line, which the user's login shell
  /// interprets.
  static Task<Result<RemoteProgram, RemoteFailure>> start(wire::ssh::Connection& connection,
                                                          std::string command);

  /// Answers this prompt, once. For programs that get a password before anything else.
  void answer(PasswordPrompt prompt);
  bool has_answered() const { return answered_; }

  /// Waits for the program's next output, standard output or standard error. Returns nothing once it has
  /// ended. Can be cancelled and called again.
  Task<Result<std::optional<wire::ssh::Output>, RemoteFailure>> read();

  /// The channel, for writing to standard input. Output that is read from it directly is missing in read().
  wire::ssh::Channel& channel() { return *channel_; }

  const RemoteExit& exit() const { return exit_; }
  /// The last output on standard error, as a line for the user.
  std::string last_words() const { return summarize_output(errors_, prompt_.marker); }

  /// Sends a signal to the program if it is still running, and closes the channel.
  Task<> stop(std::string signal = "INT");

 private:
  explicit RemoteProgram(std::unique_ptr<wire::ssh::Channel> channel) : channel_(std::move(channel)) {}
  Task<Result<void, RemoteFailure>> look_for_prompts(std::string_view printed);
  Task<Result<void, RemoteFailure>> answer_prompt(std::string account, bool was_refused);

  std::unique_ptr<wire::ssh::Channel> channel_;
  RemoteExit exit_;
  std::string errors_;  ///< the end of standard error

  PasswordPrompt prompt_;
  std::string unread_;  ///< what followed the last prompt on standard error
  bool answered_ = false;
};

struct ScriptLimits {
  size_t output;  ///< in bytes; more is a failure
  std::chrono::seconds time;
  bool stops_when_cancelled = false;  ///< otherwise, it continues on the host
};

/// The command that runs a script as another user, such as "'/usr/bin/sudo' -n --". Must be quoted already.
struct Launcher {
  std::string words;
  std::optional<PasswordPrompt> prompt = {};
};

struct ScriptResult {
  std::string output;  ///< standard output and standard error, in the order of their arrival
  RemoteExit exit;
};

/// Runs a script in a POSIX shell on a host. The script is sent over standard input, so other users of the
/// host can't see it, and its length isn't limited. The output of start-up files is ignored. The connection
/// must outlive the task.
Task<Result<ScriptResult, RemoteFailure>> run_script(wire::ssh::Connection& connection, std::string script,
                                                     ScriptLimits limits, Launcher launcher = {});
/// The same for a script that isn't known yet. Waits for it once the shell has started.
Task<Result<ScriptResult, RemoteFailure>> run_script(wire::ssh::Connection& connection,
                                                     Task<std::string> script, ScriptLimits limits,
                                                     Launcher launcher = {});

}  // namespace vostel::connect
