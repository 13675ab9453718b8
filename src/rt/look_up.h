#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <expected>
#include <string>
#include <vector>

#include "rt/task.h"

namespace vostel::rt {

using Endpoints = std::expected<std::vector<asio::ip::tcp::endpoint>, boost::system::error_code>;

/// Returns the endpoints of a host name or address, in the order in which to try them.
///
/// A look-up can't be interrupted, and takes long when the name server is silent. So each one has a thread of
/// its own and doesn't delay others, and a caller that cancels it (see race.h) continues immediately.
Task<Endpoints> look_up(std::string host, uint16_t port);

}  // namespace vostel::rt
