#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <set>

#include "rt/race.h"
#include "vault/port_forward.h"

namespace vostel::sessions {

/// Where a forward listens: on this computer alone.
using Listeners = std::vector<rt::asio::ip::tcp::acceptor>;

/// Listens on a port of 127.0.0.1 and, where there is one, of ::1. Fails with a sentence for the user, also
/// when another program answers there already.
Task<Result<Listeners>> listen_on_loopback(uint16_t port);

/// The next connection of a program. Neither it nor the listeners are handed down to programs that we start:
/// they would keep ports and connections open.
Task<std::expected<rt::asio::ip::tcp::socket, boost::system::error_code>> accept(
    rt::asio::ip::tcp::acceptor& listener);

/// A forward that runs.
struct Forward {
  Forward(const rt::Executor& back_end, vault::ForwardSpec spec, Listeners listeners)
      : spec(std::move(spec)), listeners(std::move(listeners)), stopped(back_end) {}

  const vault::ForwardSpec spec;
  Listeners listeners;
  std::optional<std::set<std::string>> sessions;  ///< the terminals that it ends with, if it does
  std::optional<std::string> error;               ///< of the last connection, if the server refused it
  rt::Cancel stopped;                             ///< ends what it carries

  /// Its port is free at once.
  void stop();
};

}  // namespace vostel::sessions
