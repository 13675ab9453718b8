#pragma once

#include <boost/asio/ip/tcp.hpp>

#include "wire/ssh/channel.h"

namespace vostel::sessions {

/// Copies data between a local connection and a server's channel, and ends each direction separately.
/// Returns, and closes both, when the server closes the channel or after a failure. Runs on the channel's
/// executor, which must be the socket's too, so that no data changes threads.
Task<> carry(rt::asio::ip::tcp::socket local, std::unique_ptr<wire::ssh::Channel> remote);

}  // namespace vostel::sessions
