/*
 * Turns error codes into sentences that tell the user what to do or check, where the cause is
 * known. Unknown causes fall back to the system's message or to the server's own words.
 */
#include "sessions/forwards/forward_errors.h"

#include <fmt/format.h>

#include "connect/host_words.h"

namespace vostel::sessions {

std::string describe_bind_error(uint16_t port, boost::system::error_code error) {
  // Comparing with portable conditions also matches errno values of the system category, which the
  // listening code passes in.
  if (error == boost::system::errc::address_in_use)
    return fmt::format("Port {} is already in use on this computer. Choose another local port.", port);
  if (error == boost::system::errc::permission_denied)
    return fmt::format("Port {} needs administrator rights on this computer. Choose port 1024 or higher.",
                       port);
  return fmt::format("Port {} could not be opened: {}", port, error.message());
}

std::string describe_channel_open_error(const wire::ssh::Error& error, std::string_view target) {
  if (error.kind != wire::ssh::Error::Kind::refused_channel)
    return "The connection to the server failed: " + error.with_causes();
  // These are the reason codes that SSH defines for a refused channel. Other values go on to the
  // server's text below.
  switch (error.code) {
    case 1:
      return "The server does not allow port forwarding (AllowTcpForwarding).";
    case 2:
      return fmt::format("The server could not connect to {}. Is anything listening there?", target);
    case 3:
      return "The server does not support port forwarding.";
    case 4:
      return "The server is out of resources for another connection.";
  }
  // The server chooses this text, so it goes through host_words() first. If nothing remains, the
  // sentence does without the parentheses.
  auto words = connect::host_words(error.peer_text, 200);
  if (words.empty()) return fmt::format("The server refused the connection to {}.", target);
  return fmt::format("The server refused the connection to {} ({}).", target, words);
}

}  // namespace vostel::sessions
