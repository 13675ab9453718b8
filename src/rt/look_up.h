#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <expected>
#include <string>
#include <vector>

#include "rt/task.h"

namespace vostel::rt {

using Endpoints = std::expected<std::vector<asio::ip::tcp::endpoint>, boost::system::error_code>;

/// Where to reach a host that is given by its name or its address, in the order in which to try.
///
/// A look-up can't be interrupted, and takes long when the name server is silent. So each has a thread of its
/// own and holds up nobody else, and whoever gives up (see race.h) goes on at once.
Task<Endpoints> look_up(std::string host, uint16_t port);

}  // namespace vostel::rt
