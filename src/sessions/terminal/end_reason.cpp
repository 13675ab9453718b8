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

}  // namespace vostel::sessions
