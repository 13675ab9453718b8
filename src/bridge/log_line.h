#pragma once

#include <string>
#include <vector>

#include "base/log.h"
#include "record/record.h"

namespace vostel::bridge {

/// The types of a command's arguments and result.
struct CommandShape {
  std::vector<std::pair<std::string, const record::Type*>> arguments;
  const record::Type* result;
};

/// A line for the log when a command begins, succeeds or fails; see Commands::add_log().
///
/// Names in braces are replaced by values: `{sessionId}` by an argument, `{input.hostId}` by a member of one,
/// `{result.id}` by a part of the command's result, `{error}` by its error, `{command}` by its name. A list
/// is printed as the number of its items, an optional value as None or Some("…"). Nothing else about the call
/// is logged.
struct LogLine {
  enum When { begins, succeeds, fails };

  std::string_view command;
  When when;
  Log::Level level;
  std::string_view text;  ///< must live as long as the commands

  /// Throws if a name in braces isn't a value of this command, or is one that may be secret or has members.
  void check(const CommandShape& shape) const;
  /// `answer` is the command's result as JSON text. There is none when the command begins.
  void write(const Log& log, const CommandShape& shape, const json::value& arguments,
             const Result<std::string>* answer) const;
};

}  // namespace vostel::bridge
