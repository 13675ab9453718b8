#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <set>

#include "rt/race.h"
#include "vault/port_forward.h"

namespace vostel::sessions {

/// The sockets on which a forward listens. Only this computer can reach them.
using Listeners = std::vector<rt::asio::ip::tcp::acceptor>;

/// Listens on a port of 127.0.0.1 and, where there is one, of ::1. Fails, with a sentence for the user, also
/// if another program already listens there.
Task<Result<Listeners>> listen_on_loopback(uint16_t port);

/// Accepts the next connection. Programs that vostel starts inherit neither it nor the listeners, as they
/// would keep connections and ports open.
Task<std::expected<rt::asio::ip::tcp::socket, boost::system::error_code>> accept(
    rt::asio::ip::tcp::acceptor& listener);

/// A running forward.
struct Forward {
  Forward(const rt::Executor& back_end, vault::ForwardSpec spec, Listeners listeners)
      : spec(std::move(spec)), listeners(std::move(listeners)), stopped(back_end) {}

  const vault::ForwardSpec spec;
  Listeners listeners;
  std::optional<std::set<std::string>> sessions;  ///< the terminals with which it ends, if any
  std::optional<std::string> error;               ///< why the server refused the last connection
  rt::Cancel stopped;                             ///< closes its connections

  /// Frees its port immediately.
  void stop();
};

}  // namespace vostel::sessions
