#pragma once

#include <string>
#include <vector>

#include "base/log.h"
#include "record/record.h"

namespace vostel::desk {

/// The types of a command's arguments and result.
struct CommandShape {
  std::vector<std::pair<std::string, const record::Type*>> arguments;
  const record::Type* result;
};

/// A line for the log when a command begins, succeeds or fails; see Commands::log().
///
/// Names in braces stand for values: `{sessionId}` for an argument, `{input.hostId}` for a member of one,
/// `{result.id}` for a part of what the command returned, `{error}` for why it failed, `{command}` for its
/// name. A list is printed as the number of its items, an optional value as None or Some("…"). All else about
/// the call stays out of the log.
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

}  // namespace vostel::desk
