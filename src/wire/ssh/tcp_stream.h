#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "wire/ssh/stream.h"

namespace vostel::wire {

/// Connects to a host by name or address: see rt::connect(). Looking up the name may also take up to `limit`.
/// The stream runs on the executor on which this was awaited.
Task<Result<std::unique_ptr<ByteStream>, StreamError>> connect_tcp(
    std::string host, uint16_t port, std::chrono::seconds limit = std::chrono::seconds(30));

}  // namespace vostel::wire
