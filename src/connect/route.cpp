#include "connect/route.h"

#include <ranges>
#include <span>

#include "base/log.h"
#include "connect/host_words.h"

namespace vostel::connect {
namespace {

constexpr Log log{"vostel_lib::ssh::jump"};
constexpr Log connection_log{"vostel_lib::ssh::connection"};

using wire::ssh::Connection;
using Connections = std::vector<std::unique_ptr<Connection>>;

/// Takes leave of jump hosts, each through those before it.
Task<> close_jump_sessions(std::span<const std::unique_ptr<Connection>> connections) {
  if (!connections.empty()) log.info("[SSH] Closing {} jump host session(s)", connections.size());
  for (auto& connection : connections | std::views::reverse) (void)co_await connection->disconnect("", "en");
}

/// Takes leave of everybody on a way that isn't gone to its end. `text` tells the last server why, if it was
/// reached.
Task<> turn_back(Connections jump_hosts, std::unique_ptr<Connection> last, std::string text) {
  if (last) (void)co_await last->disconnect(std::move(text), "en");
  co_await close_jump_sessions(jump_hosts);
}

/// "alice@box:22"
std::string route_host_label(const RouteServer& server) {
  auto& user = server.target.username;
  return fmt::format("{}{}{}:{}", user, user.empty() ? "" : "@", server.target.host->host,
                     server.target.host->port);
}

/// Names a server of a way with jump hosts.
std::string describe(const Route& route, const RouteServer& server) {
  auto& name = server.target.host->name;
  if (auto& hop = server.target.hop)
    return fmt::format("Jump host {}/{} \"{}\" ({})", hop->index, hop->count, name, route_host_label(server));
  auto names = route | std::views::take(route.size() - 1) |
               std::views::transform([](auto& hop) { return std::string_view(hop.target.host->name); });
  return fmt::format("Target \"{}\" ({}, via {})", name, route_host_label(server), fmt::join(names, " → "));
}

std::string describe_channel_open_failure(const wire::ssh::Error& error) {
  if (error.kind != wire::ssh::Error::Kind::refused_channel) return error.with_causes();
  switch (error.code) {
    case 1:
      return "forwarding is not allowed there (AllowTcpForwarding)";
    case 2:
      return "the connection failed";
    case 3:
      return "forwarding is not supported there";
    case 4:
      return "the jump host is out of resources";
  }
  auto words = host_words(error.peer_text, 200);
  return words.empty() ? "the jump host refused it" : fmt::format("the jump host refused it ({})", words);
}

}  // namespace

/// On the way to a host.
class RouteWalk {
 public:
  RouteWalk(rt::Executor executor, const Route& route, RouteOptions options)
      : executor_(std::move(executor)), route_(route), options_(std::move(options)) {}

  Task<Result<HostConnection>> run() {
    for (auto& server : route_) {
      tell(server, JumpStage::connecting);
      last_ = CO_TRY(co_await connect(server));
      auto trusted = co_await options_.check_host_key(server.target, last_->host_key());
      if (!trusted) co_return give_up(server, trusted.error().text, "Fingerprint verification failed");
      tell(server, JumpStage::verified);
      CO_TRY(co_await sign_in(server));
      connections().push_back(std::move(last_));
      if (server.target.hop) tell(server, JumpStage::signedIn);
    }
    result_.context_ = context(route_.back());
    co_return std::move(result_);
  }

 private:
  using Connected = Result<std::unique_ptr<Connection>>;

  /// To the servers where the user is signed in, in the order of the way.
  Connections& connections() { return result_.connections_; }

  Task<Connected> connect(const RouteServer& server) {
    auto& host = *server.target.host;
    wire::ssh::ConnectionOptions options{.keep_alive = options_.keep_alive};
    if (connections().empty())
      co_return reached(server, co_await Connection::connect(host.host, host.port, std::move(options)));

    auto channel = co_await connections().back()->open_tcp(host.host, host.port);
    if (channel)
      co_return reached(server, co_await Connection::over(std::move(*channel), std::move(options)));
    auto& before = route_[connections().size() - 1];
    co_return give_up(fmt::format("{} could not open a tunnel to \"{}\" ({}): {}", describe(route_, before),
                                  host.name, route_host_label(server),
                                  describe_channel_open_failure(channel.error())));
  }

  Connected reached(const RouteServer& server, wire::ssh::Result<std::unique_ptr<Connection>> connection) {
    if (connection) return std::move(*connection);
    return give_up(server,
                   std::move(connection.error()).within("Failed to connect to SSH server").with_causes());
  }

  Task<Result<void>> sign_in(const RouteServer& server) {
    auto context = options_.sign_in(server);
    auto parsed = co_await authenticate_user(*last_, server.credential, context);
    if (!parsed) {
      auto error = std::move(parsed.error()).within("Authentication failed");
      auto refused = give_up(server, error.with_causes());
      if (!server.target.hop) refused.error().text = this->context(server) + error.text;
      co_return refused;
    }
    if (*parsed) options_.key_parsed(*server.credential.key, std::move(**parsed));
    co_return Result<void>();
  }

  void tell(const RouteServer& server, JumpStage stage) const {
    if (options_.progress && route_.size() > 1) options_.progress(server, stage);
  }

  /// What stands before the words about a server.
  std::string context(const RouteServer& server) const {
    return route_.size() == 1 ? "" : describe(route_, server) + ": ";
  }

  std::unexpected<Error> give_up(const RouteServer& server, std::string_view reason,
                                 std::string goodbye = {}) {
    return give_up(context(server) + std::string(reason), std::move(goodbye));
  }

  /// The user need not wait until the servers have heard of it.
  std::unexpected<Error> give_up(std::string error, std::string goodbye = {}) {
    rt::spawn(executor_, turn_back(std::exchange(connections(), {}), std::move(last_), std::move(goodbye)));
    return fail(error, error);
  }

  rt::Executor executor_;
  const Route& route_;
  RouteOptions options_;
  HostConnection result_;
  std::unique_ptr<Connection> last_;  ///< to the server that is being dealt with
};

HostConnection::~HostConnection() {
  while (!connections_.empty()) connections_.pop_back();
}

Task<Result<void>> HostConnection::disconnect(std::string text, std::string language) {
  // Whoever cuts the goodbye short wants the connection gone all the same.
  struct Close {
    Connection& connection;
    ~Close() { connection.close(); }
  } on_leaving{connection()};
  auto taken = co_await connection().disconnect(std::move(text), std::move(language));
  co_await close_jump_sessions(std::span(connections_).first(connections_.size() - 1));
  if (taken) co_return Result<void>();
  if (taken.error().kind != wire::ssh::Error::Kind::timed_out)
    co_return fail("Failed to disconnect SSH session", taken.error().with_causes());
  connection_log.warn("[SSH] The host did not take the disconnect within 5s; closed on this side");
  co_return Result<void>();
}

Task<Result<HostConnection>> connect_route(const Route& route, RouteOptions options) {
  RouteWalk walk(co_await rt::asio::this_coro::executor, route, std::move(options));
  co_return co_await walk.run();
}

}  // namespace vostel::connect
