#pragma once

#include <chrono>

#include "wire/ssh/connection.h"

namespace vostel::sessions {

/// A value as one word for a POSIX shell. Fails for one with a NUL, which no shell can hold.
Result<std::string> posix_quote(std::string_view value);

struct ScriptLimits {
  size_t output = 64 * 1024;
  std::chrono::seconds time{30};
};

/// Runs a shell script on a host, as the user who is signed in there, and gives what it printed, errors
/// included. What the user's own shell prints before is left out, and the script is in no command line that
/// others on the host could read. The connection outlives the task.
Task<Result<std::string>> run_script(wire::ssh::Connection& connection, std::string script,
                                     ScriptLimits limits = {});

/// What a program printed, in one short line: its first and its last words.
std::string summarize_program_output(std::string_view output);

}  // namespace vostel::sessions
