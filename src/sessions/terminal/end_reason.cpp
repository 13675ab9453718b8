#include "sessions/terminal/end_reason.h"

#include "connect/host_words.h"

namespace vostel::sessions {

EndReason classify_end_reason(const wire::ssh::Error& error) {
  using enum wire::ssh::Error::Kind;
  switch (error.kind) {
    case disconnected:
      return ClosedByHost{connect::host_words(error.peer_text, 200)};
    case timed_out:
      return TimedOut();
    case unreachable:
      return Unreachable();
    case reset:
      return Reset();
    case closed:
      return Ended();
    default:
      return Other();
  }
}

std::string why_lost(const wire::ssh::Error& error) {
  using enum wire::ssh::Error::Kind;
  switch (error.kind) {
    case disconnected:
      return "The host closed the connection: " + connect::host_words(error.peer_text, 200);
    case timed_out:
      return "The host stopped responding.";
    case unreachable:
      return "The host is no longer reachable.";
    case reset:
      return "The connection was reset.";
    case closed:
      return "The connection ended.";
    default:
      return "The connection was lost.";
  }
}

}  // namespace vostel::sessions
