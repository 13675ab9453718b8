#pragma once

#include <unistd.h>

#include <boost/asio/ip/tcp.hpp>
#include <optional>

namespace vostel::agents {

/// Returns the account whose program holds the client's end of a connection on this computer, or nothing if
/// the system doesn't tell or the program has already closed it. May block.
std::optional<uid_t> account_of_client(const boost::asio::ip::tcp::endpoint& client,
                                       const boost::asio::ip::tcp::endpoint& server);

/// The same for systems whose kernel can't be asked about one connection, such as some sandboxes. Reads the
/// lists of all connections, which takes long if there are many.
std::optional<uid_t> account_in_lists(const boost::asio::ip::tcp::endpoint& client,
                                      const boost::asio::ip::tcp::endpoint& server);

}  // namespace vostel::agents
