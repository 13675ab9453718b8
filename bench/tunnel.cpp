// needs: test_backend
//
// Port forwards compared with `ssh -L`: over loopback, through a jump host, and with a round trip of 20 ms.

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include "peer.h"
#include "support/must.h"
#include "support/relay.h"
#include "support/terminal_page.h"

namespace vostel::bench {
namespace {

using namespace std::chrono_literals;

// Takes the port in host byte order. With port 0, bind lets the kernel choose a free one.
sockaddr_in loopback(uint16_t port) {
  return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
}

/// A plain TCP connection, like that of any program that uses a forward.
class Line {
 public:
  // Takes ownership of the socket. Without TCP_NODELAY, the kernel could hold back small orders
  // and one-byte answers to merge them with later data, which would distort the request times.
  explicit Line(int socket) : socket_(socket) {
    int yes = 1;
    setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
  }
  // The argument's type picks the constructor: a uint16_t is a port to connect to, an int is a
  // socket that's already open. Since this one delegates, the object counts as constructed before
  // the check, so a refused connection still closes its socket.
  explicit Line(uint16_t port) : Line(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    auto address = loopback(port);
    check(connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0);
  }
  // The -1 tells the destructor of the emptied line not to close a socket that now belongs to
  // another. The vector in open_many relies on this when it grows.
  Line(Line&& other) noexcept : socket_(std::exchange(other.socket_, -1)) {}
  ~Line() {
    if (socket_ >= 0) close(socket_);
  }

  // Repeats after partial writes until all is sent. If each write takes a full buffer, 600 KiB go
  // out as 256, 256 and 88 KiB. A count of 0 writes nothing.
  void put(uint64_t count) {
    static const std::vector<char> zeros(256 * 1024);
    for (ssize_t done; count; count -= uint64_t(done))
      check((done = write(socket_, zeros.data(), std::min<uint64_t>(count, zeros.size()))) > 0);
  }
  // Never asks for more than `count`, so bytes that follow stay in the socket for the next call. A
  // closed connection makes read return 0, which throws.
  void take(uint64_t count) {
    std::vector<char> buffer(std::min<uint64_t>(count, 256 * 1024));
    for (ssize_t done; count; count -= uint64_t(done))
      check((done = read(socket_, buffer.data(), std::min<uint64_t>(count, buffer.size()))) > 0);
  }
  template <class T>
  void tell(const T& value) {
    // Sends the bytes of the value as they lie in memory. That works because the server is a fork
    // of this same program, so both sides agree on the layout.
    check(write(socket_, &value, sizeof value) == sizeof value);
  }
  template <class T>
  bool hear(T& value) {
    // MSG_WAITALL waits for the whole value, even if it arrives in pieces. A closed connection
    // gives false instead of throwing, which ends the server's loop for that client.
    return recv(socket_, &value, sizeof value, MSG_WAITALL) == sizeof value;
  }

 private:
  static void check(bool done) {
    if (!done) throw std::runtime_error("A connection through the forward has broken");
  }
  int socket_;
};

/// How many bytes to send in each direction, before one byte confirms that all have arrived.
struct Order {
  // `Order{}` sets both to 0, so that only the order itself and the confirming byte travel.
  uint64_t to_server, from_server;
};

/// Sends and receives, at the same time if there are both.
void exchange(Line& line, uint64_t to_put, uint64_t to_take) {
  if (!to_put || !to_take) {
    line.put(to_put);
    return line.take(to_take);
  }
  // If both ends wrote everything before they read, the buffers between them would fill up and
  // neither could go on. So one thread sends while this one receives.
  std::thread sender([&] { line.put(to_put); });
  line.take(to_take);
  sender.join();
}

/// Serves orders on a port of its own until this process ends. The server has a process of its own, because
/// its many threads would slow down ours, but not `ssh`.
uint16_t start_server() {
  // The socket listens before the fork, so clients can connect as soon as the port is returned,
  // even if the child hasn't reached accept yet. getsockname fills in the port that the kernel
  // chose.
  int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  auto address = loopback(0);
  socklen_t size = sizeof address;
  auto* generic = reinterpret_cast<sockaddr*>(&address);
  bind(listener, generic, size);
  listen(listener, 1000);
  getsockname(listener, generic, &size);
  if (fork() == 0) {
    // Has the kernel kill the server when its parent ends, as its accept loop has no exit of its
    // own.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    for (;;)
      std::thread([line = Line(accept(listener, nullptr, nullptr))]() mutable {
        // The two counts swap places, because what the client receives is what the server sends.
        // The loop's last part sends the confirming byte after each finished order.
        for (Order order; line.hear(order); line.tell('.'))
          exchange(line, order.from_server, order.to_server);
      }).detach();
  }
  // Closes only this process's copy. The child goes on listening with its own.
  close(listener);
  return ntohs(address.sin_port);
}

// The time includes connecting. Without the last byte, an upload would seem finished once its end
// was in a local buffer rather than at the server.
void transfer(uint16_t port, Order order) {
  Line line(port);
  line.tell(order);
  exchange(line, order.to_server, order.from_server);
  line.take(1);
}

// Sends each order only after the answer to the last one, all over a single connection, so the
// time is mostly round trips.
void ask(uint16_t port, int times) {
  Line line(port);
  for (char done; times; --times) {
    line.tell(Order{});
    line.hear(done);
  }
}

/// Opens many connections at once, like a browser.
void open_many(uint16_t port, size_t count) {
  // Sends all orders before it reads any answer, so that all connections are open at the same
  // time.
  std::vector<Line> lines;
  while (lines.size() < count) lines.emplace_back(port).tell(Order{});
  for (auto& line : lines) line.take(1);
}

/// Runs `ssh -L` until it is destroyed.
class Openssh {
 public:
  /// `way` are further options for the connection.
  Openssh(const test::Sshd& server, uint16_t server_port, const std::string& way, uint16_t port,
          uint16_t target) {
    // `exec` lets ssh take the place of the shell, so that the stored process id is that of ssh
    // and the destructor's signal reaches it.
    auto command =
        "exec " + openssh(server, fmt::format("ssh -o Port={}", server_port),
                          fmt::format("{} -N -L {}:127.0.0.1:{} alice@127.0.0.1", way, port, target));
    if ((process_ = fork()) == 0) execl("/bin/sh", "sh", "-c", command.c_str(), nullptr);
    // The constructor returns once an order has gone through the forward. It tries up to 101 times
    // with 50 ms between, so it waits for at least 5 s before it passes the error on.
    for (int tries = 0;; ++tries) {
      try {
        ask(port, 1);
        break;
      } catch (const std::runtime_error&) {
        if (tries == 100) throw;
        std::this_thread::sleep_for(50ms);
      }
    }
  }
  ~Openssh() { kill(process_, SIGTERM); }

 private:
  pid_t process_;
};

// Closing the probe frees the port again, so that a forward can listen on it.
uint16_t free_port() {
  int probe = socket(AF_INET, SOCK_STREAM, 0);
  auto address = loopback(0);
  socklen_t size = sizeof address;
  bind(probe, reinterpret_cast<sockaddr*>(&address), size);
  getsockname(probe, reinterpret_cast<sockaddr*>(&address), &size);
  close(probe);
  return ntohs(address.sin_port);
}

// Takes the best of five rounds, and alternates the two sides so that a passing load on the
// machine affects both. `times` converts seconds to the unit: 0.05 s for 1000 requests, times 1e6
// / 1000, gives 50 us. A ratio above 1 means that vostel was faster.
void compare_time(const std::string& name, const std::function<void()>& ours,
                  const std::function<void()>& theirs, double times, std::string_view unit) {
  double our_time = 1e9, their_time = 1e9;
  for (int round = 0; round < 5; ++round) {
    our_time = std::min(our_time, seconds(ours));
    their_time = std::min(their_time, seconds(theirs));
  }
  fmt::print("{} vostel {:.2f} {} openssh {:.2f} {} ratio {:.2f}\n", name, our_time * times, unit,
             their_time * times, unit, their_time / our_time);
  std::fflush(stdout);
}

void measure() {
  // Comes before the page, so that the fork happens while the back end doesn't exist yet. A forked
  // child has only the thread that called fork.
  uint16_t target = start_server();
  test::TerminalPage page;
  struct Road {
    std::string host, suffix;
    std::chrono::milliseconds delay;
    json::object jump_hosts;
    std::string for_openssh;
  };
  // Members left out are empty, so only the second road has a jump host. The delay counts for one
  // direction, so 10 ms make the 20 ms round trip in the suffix.
  for (auto& [host, suffix, delay, jump_hosts, for_openssh] :
       {Road{"near", "", 0ms},
        Road{"inner",
             "-jump",
             0ms,
             {{"jumpHostIds", {"box"}}},
             through_jump_host(page.server, page.server.port())},
        Road{"distant", "-20ms", 10ms}}) {
    test::Relay distant(page.server.port(), delay);
    uint16_t server_port = delay > 0ms ? distant.port() : page.server.port();
    page.add_host(host, server_port, jump_hosts);

    // Both forwards run side by side to the same target, so each needs a local port of its own.
    uint16_t ours = free_port(), theirs = free_port();
    json::value forward{
        {"id", "a"}, {"localPort", ours}, {"targetHost", "127.0.0.1"}, {"targetPort", target}};
    page.backend.call("tunnel_start",
                      {{"input", {{"hostEntryId", host}, {"forwards", {forward}}, {"connectionId", host}}}});
    Openssh peer(page.server, server_port, for_openssh, theirs, target);

    // 64 MiB on the slow road, otherwise 512 MiB. The shift is done in int, where 2048 << 20 would
    // no longer fit.
    uint64_t size = delay > 0ms ? 64 << 20 : 512 << 20;
    struct Way {
      const char* name;
      Order order;
    };
    for (auto& [name, order] : {Way{"down", {0, size}}, {"up", {size, 0}}, {"both-ways", {size, size}}})
      compare_speed(
          fmt::format("tunnel-{}{}", name, suffix), order.to_server + order.from_server,
          [&] { transfer(ours, order); }, "openssh", [&] { transfer(theirs, order); });
    // With a round trip of 20 ms, 20 requests already take about 0.4 s, and 1000 would take 20 s
    // in each of the five rounds.
    int requests = delay > 0ms ? 20 : 1000;
    compare_time(
        "tunnel-request" + suffix, [&] { ask(ours, requests); }, [&] { ask(theirs, requests); },
        1e6 / requests, "us");
    compare_time(
        "tunnel-200-connections" + suffix, [&] { open_many(ours, 200); }, [&] { open_many(theirs, 200); },
        1e3, "ms");
  }
}

}  // namespace
}  // namespace vostel::bench

int main() { vostel::bench::measure(); }
