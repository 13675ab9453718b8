#pragma once

#include <string>

#include "record/record.h"
#include "wire/ssh/error.h"

namespace vostel::sessions {

struct TimedOut {
  static constexpr std::string_view tag = "timedOut";
};
BOOST_DESCRIBE_STRUCT(TimedOut, (), ())
struct Unreachable {
  static constexpr std::string_view tag = "unreachable";
};
BOOST_DESCRIBE_STRUCT(Unreachable, (), ())
struct Reset {
  static constexpr std::string_view tag = "reset";
};
BOOST_DESCRIBE_STRUCT(Reset, (), ())
struct Ended {
  static constexpr std::string_view tag = "ended";
};
BOOST_DESCRIBE_STRUCT(Ended, (), ())
struct ClosedByHost {
  static constexpr std::string_view tag = "closedByHost";
  std::string message;  ///< the host's own text, safe to show; may be empty
};
BOOST_DESCRIBE_STRUCT(ClosedByHost, (), (message))
struct Other {
  static constexpr std::string_view tag = "other";
};
BOOST_DESCRIBE_STRUCT(Other, (), ())
enum class ShellRequest { terminal, shell };
BOOST_DESCRIBE_ENUM(ShellRequest, terminal, shell)
struct RefusedByHost {
  static constexpr std::string_view tag = "refusedByHost";
  ShellRequest request;
};
BOOST_DESCRIBE_STRUCT(RefusedByHost, (), (request))

/// Why a session ended if neither the user nor the shell ended it.
using EndReason =
    record::Tagged<"kind", TimedOut, Unreachable, Reset, Ended, ClosedByHost, Other, RefusedByHost>;

EndReason classify_end_reason(const wire::ssh::Error& error);
/// Describes the same for the user.
std::string why_lost(const wire::ssh::Error& error);

/// How a terminal session ended, for its page.
struct SessionEnd {
  record::Nullable<uint32_t> exitStatus;
  record::Nullable<EndReason> lost;
  std::optional<std::string> why;  ///< why it was lost, for the user
};
BOOST_DESCRIBE_STRUCT(SessionEnd, (), (exitStatus, lost, why))

}  // namespace vostel::sessions
