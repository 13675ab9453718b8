#include "agents/mcp/client_account.h"

#include <fmt/format.h>

#include <bit>
#include <fstream>
#include <sstream>

namespace vostel::agents {
namespace {

/// Returns an IPv4 address as the system's lists have it: as a number in the processor's order.
std::string listed(const boost::asio::ip::tcp::endpoint& end) {
  return fmt::format("{:08X}:{:04X}", std::bit_cast<uint32_t>(end.address().to_v4().to_bytes()), end.port());
}

}  // namespace

std::optional<uid_t> account_of_client(const boost::asio::ip::tcp::endpoint& client,
                                       const boost::asio::ip::tcp::endpoint& server) {
  constexpr std::string_view mapped = "0000000000000000FFFF0000";  // begins an IPv4 address in the IPv6 list
  for (auto [list, begin] :
       {std::pair("/proc/self/net/tcp", std::string_view()), {"/proc/self/net/tcp6", mapped}}) {
    auto ends = fmt::format(" {0}{1} {0}{2} ", begin, listed(client), listed(server));
    std::ifstream lines(list);
    for (std::string line; std::getline(lines, line);) {
      size_t at = line.find(ends);
      if (at == line.npos) continue;
      std::istringstream rest(line.substr(at + ends.size()));
      std::string state, queues, timer, retransmits;
      uid_t account = 0;
      uint64_t timeout = 0, socket = 0;
      rest >> state >> queues >> timer >> retransmits >> account >> timeout >> socket;
      // A connection that its program has closed is listed as root's, without a socket.
      return socket ? std::optional(account) : std::nullopt;
    }
  }
  return std::nullopt;
}

}  // namespace vostel::agents
