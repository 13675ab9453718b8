#pragma once

#include <functional>

#include "connect/connection.h"

namespace vostel::sessions {

/// Tells when a host has stopped to respond, and when it responds again. Checks it each time that `doubts`
/// returns. `connection` returns null once the connection is closed. Runs until it's cancelled.
Task<> watch_silence(std::function<Task<>()> doubts,
                     std::function<std::shared_ptr<connect::Connection>()> connection,
                     std::function<void(bool silent)> tell);

}  // namespace vostel::sessions
