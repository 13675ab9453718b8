#pragma once

#include <boost/asio/ip/tcp.hpp>

#include "wire/ssh/channel.h"

namespace vostel::sessions {

/// Carries everything between a local connection and the one that a server has made for it, each direction to
/// its own end. Both are closed when this ends: when the server's side is, or with the first failure. Runs on
/// the channel's executor, which must be the socket's too: so nothing that goes through changes threads.
Task<> carry(rt::asio::ip::tcp::socket local, std::unique_ptr<wire::ssh::Channel> remote);

}  // namespace vostel::sessions
