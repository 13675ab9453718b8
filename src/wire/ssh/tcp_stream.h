#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "wire/ssh/stream.h"

namespace vostel::wire {

/// Connects to a host by name or address: each of its addresses in turn, for at most `limit` each, and as
/// long for the name. The error is that of the last address. The stream's work runs on the executor on which
/// this was awaited.
Task<Result<std::unique_ptr<ByteStream>, StreamError>> connect_tcp(
    std::string host, uint16_t port, std::chrono::seconds limit = std::chrono::seconds(30));

}  // namespace vostel::wire
