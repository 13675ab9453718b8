#include "agents/mcp/client_account.h"

#include <fmt/format.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <sys/socket.h>

#include <bit>
#include <fstream>
#include <sstream>

#include "base/descriptor.h"

namespace vostel::agents {
namespace {

using boost::asio::ip::tcp;

/// Asks the kernel about the socket with these ends. Returns nothing if there is none, or if the kernel
/// doesn't tell, for example in a sandbox.
std::optional<inet_diag_msg> ask_kernel(const tcp::endpoint& own_end, const tcp::endpoint& far_end) {
  Descriptor line(socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
  struct {
    nlmsghdr head{sizeof(nlmsghdr) + sizeof(inet_diag_req_v2), SOCK_DIAG_BY_FAMILY, NLM_F_REQUEST, 0, 0};
    inet_diag_req_v2 about{.sdiag_family = AF_INET, .sdiag_protocol = IPPROTO_TCP, .idiag_states = ~0u};
  } request;
  auto& ends = request.about.id;
  ends.idiag_sport = htons(own_end.port());
  ends.idiag_dport = htons(far_end.port());
  ends.idiag_src[0] = std::bit_cast<uint32_t>(own_end.address().to_v4().to_bytes());
  ends.idiag_dst[0] = std::bit_cast<uint32_t>(far_end.address().to_v4().to_bytes());
  ends.idiag_cookie[0] = ends.idiag_cookie[1] = INET_DIAG_NOCOOKIE;
  struct {
    nlmsghdr head;
    inet_diag_msg found;
  } answer;  // its end is cut off
  if (send(line, &request, sizeof request, 0) != sizeof request ||
      recv(line, &answer, sizeof answer, MSG_DONTWAIT) != sizeof answer ||  // it's there at once
      answer.head.nlmsg_type != SOCK_DIAG_BY_FAMILY)
    return std::nullopt;
  return answer.found;
}

/// Returns an IPv4 address as the system's lists have it: as a number in the processor's order.
std::string listed(const tcp::endpoint& end) {
  return fmt::format("{:08X}:{:04X}", std::bit_cast<uint32_t>(end.address().to_v4().to_bytes()), end.port());
}

}  // namespace

std::optional<uid_t> account_of_client(const tcp::endpoint& client, const tcp::endpoint& server) {
  auto found = ask_kernel(client, server);
  // A kernel that knows the server's own port would know the client, unless that has hung up.
  if (!found && !ask_kernel(server, tcp::endpoint(tcp::v4(), 0))) return account_in_lists(client, server);
  // A connection that its program has closed has no socket. Another program may listen on the client's port
  // by now.
  if (!found || !found->idiag_inode || found->id.idiag_dport != htons(server.port())) return std::nullopt;
  return found->idiag_uid;
}

std::optional<uid_t> account_in_lists(const tcp::endpoint& client, const tcp::endpoint& server) {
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
