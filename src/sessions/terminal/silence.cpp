#include "sessions/terminal/silence.h"

namespace vostel::sessions {
namespace {

/// How long a host may take to respond before its tab says so.
constexpr std::chrono::seconds patience{2};

}  // namespace

Task<> watch_silence(std::function<Task<>()> doubts, std::function<wire::ssh::Connection*()> connection,
                     std::function<void(bool silent)> tell) {
  // Doesn't keep the connection, as its last user disconnects from the host.
  auto is_silent = [&]() -> Task<bool> {
    auto* host = connection();
    co_return host && !co_await host->responds(patience);
  };
  for (;;) {
    co_await doubts();
    if (!co_await is_silent()) continue;
    tell(true);
    while (co_await is_silent());
    tell(false);
  }
}

}  // namespace vostel::sessions
