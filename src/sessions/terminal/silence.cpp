#include "sessions/terminal/silence.h"

namespace vostel::sessions {
namespace {

/// How long a host may take to respond before its tab says so.
constexpr std::chrono::seconds patience{2};

}  // namespace

Task<> watch_silence(std::function<Task<>()> doubts,
                     std::function<std::shared_ptr<connect::Connection>()> connection,
                     std::function<void(bool silent)> tell) {
  auto is_silent = [&]() -> Task<bool> {
    auto host = connection();
    if (!host || !host->ssh().is_open()) co_return false;
    auto response = host->ssh().responds(patience);
    host.reset();  // the last one who uses it disconnects from the host
    co_return !co_await std::move(response);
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
