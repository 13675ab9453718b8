#pragma once

#include "rt/look_up.h"

namespace vostel::rt {

using Connected = std::expected<asio::ip::tcp::socket, boost::system::error_code>;

/// Connects to a server that has these addresses, for at most `limit`, and takes the first that connects.
/// Tries the next one when those before have failed or haven't responded for 250 ms, because some networks
/// drop all packets to IPv6 or IPv4 addresses. The error is that of the last address: `timed_out` if it
/// didn't respond.
Task<Connected> connect(std::vector<asio::ip::tcp::endpoint> addresses, std::chrono::milliseconds limit);

}  // namespace vostel::rt
