#include "connect/connection.h"

#include <ranges>
#include <span>

#include "base/log.h"
#include "connect/host_words.h"
#include "vault/host_text.h"

namespace vostel::connect {
namespace {

constexpr Log log{"vostel_lib::ssh::jump"};
constexpr Log connection_log{"vostel_lib::ssh::connection"};

using Line = wire::ssh::Connection;
using Lines = std::vector<std::unique_ptr<Line>>;

/// The key that a host with several of them accepts.
struct KeyFound {
  std::string hostId, keyId;
};
BOOST_DESCRIBE_STRUCT(KeyFound, (), (hostId, keyId))

/// A host with several keys has accepted one that isn't the first.
const desk::EventOf<KeyFound> key_found("ssh-key-found-");

/// Disconnects from jump hosts, the last one first, as each connection runs through those before it.
Task<> close_jump_sessions(std::span<const std::unique_ptr<Line>> connections) {
  if (!connections.empty()) log.info("[SSH] Closing {} jump host session(s)", connections.size());
  for (auto& connection : connections | std::views::reverse) (void)co_await connection->disconnect("", "en");
}

/// Disconnects from all servers of a route that was given up. `text` is the reason for the last server, if it
/// was reached.
Task<> turn_back(Lines jump_hosts, std::unique_ptr<Line> last, std::string text) {
  if (last) (void)co_await last->disconnect(std::move(text), "en");
  co_await close_jump_sessions(jump_hosts);
}

/// "alice@box:22"
std::string route_host_label(const RouteServer& server) {
  auto& user = server.target.username;
  return fmt::format("{}{}{}:{}", user, user.empty() ? "" : "@", server.target.host->host,
                     server.target.host->port);
}

/// Describes a server on a route with jump hosts.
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

/// Whether a sign-in failed only because of a network failure. A disconnect message doesn't count: it means
/// that the server has rejected the user.
bool is_broken_line(wire::ssh::Error::Kind kind) {
  using Kind = wire::ssh::Error::Kind;
  constexpr Kind broken[] = {Kind::refused, Kind::unreachable, Kind::timed_out, Kind::reset,
                             Kind::closed,  Kind::stream,      Kind::cancelled};
  return std::ranges::find(broken, kind) != std::end(broken);
}

}  // namespace

/// Connects to the servers of a route, one after the other.
class RouteWalk {
 public:
  RouteWalk(rt::Executor executor, const Route& route, const ConnectInput& input, Asker& asker,
            const RouteOptions& options)
      : executor_(std::move(executor)), route_(route), asker_(asker), options_(options) {
    result_->input_ = input;
    result_->username_ = route.back().target.username;
  }

  Task<Result<std::shared_ptr<Connection>, RouteError>> run() {
    for (auto& server : route_) {
      tell(server, JumpStage::connecting);
      auto connected = co_await connect(server, host_key_algorithms(server));
      if (!connected) co_return give_up(std::move(connected).error());
      last_ = std::move(*connected);
      co_await look_for_known_key(server);
      CO_TRY(co_await trust(server));
      tell(server, JumpStage::verified);
      CO_TRY(co_await sign_in(server));
      lines().push_back(std::move(last_));
      if (server.target.hop) tell(server, JumpStage::signedIn);
    }
    result_->context_ = context(route_.back());
    co_return std::move(result_);
  }

 private:
  /// The error names the server.
  using Connected = Result<std::unique_ptr<Line>, std::string>;
  using Passed = Result<void, RouteError>;

  /// The connections to the servers to which the user is signed in, in the order of the route.
  Lines& lines() { return result_->connections_; }

  std::string address(const RouteServer& server) const {
    return vault::host_port_key(server.target.host->host, server.target.host->port);
  }

  /// The algorithms to offer, best first. If the server has several keys, those of the known key come first,
  /// so that the server presents it.
  std::vector<std::string> host_key_algorithms(const RouteServer& server) const {
    auto all = wire::ssh::Algorithms().host_keys;
    auto known = options_.known_key_algorithms.find(address(server));
    if (known == options_.known_key_algorithms.end()) return all;
    auto names = known->second;
    std::ranges::copy_if(all, std::back_inserter(names),
                         [&](auto& name) { return std::ranges::count(known->second, name) == 0; });
    return names;
  }

  Task<Connected> connect(const RouteServer& server, std::vector<std::string> host_key_algorithms) {
    auto& host = *server.target.host;
    wire::ssh::ConnectionOptions options{.keep_alive = options_.keep_alive};
    options.transport.algorithms.host_keys = std::move(host_key_algorithms);
    if (lines().empty())
      co_return reached(server, co_await Line::connect(host.host, host.port, std::move(options)));

    auto channel = co_await lines().back()->open_tcp(host.host, host.port);
    if (channel) co_return reached(server, co_await Line::over(std::move(*channel), std::move(options)));
    auto& before = route_[lines().size() - 1];
    co_return std::unexpected(fmt::format("{} could not open a tunnel to \"{}\" ({}): {}",
                                          describe(route_, before), host.name, route_host_label(server),
                                          describe_channel_open_failure(channel.error())));
  }

  Connected reached(const RouteServer& server, wire::ssh::Result<std::unique_ptr<Line>> line) const {
    if (line) return std::move(*line);
    return std::unexpected(context(server) +
                           std::move(line.error()).within("Failed to connect to SSH server").with_causes());
  }

  /// A server may have got additional keys since its key was saved, and present one of those. Connects again
  /// for its other keys, and continues with the known key if the server still has it. If the presented key is
  /// of the known key's type, it has replaced that.
  Task<> look_for_known_key(const RouteServer& server) {
    auto known = co_await asker_.known_key(server.target);
    if (known && known->type == last_->host_key().algorithm()) co_return;
    auto algorithms = wire::ssh::Algorithms().host_keys;
    std::unique_ptr<Line> other;
    for (auto* key = &last_->host_key(); known && key->fingerprint() != known->fingerprint;
         key = &other->host_key()) {
      std::erase_if(algorithms, [tried = key->signature_algorithms()](auto& name) {
        return std::ranges::count(tried, name) > 0;
      });
      if (algorithms.empty()) co_return;
      auto connected = co_await connect(server, algorithms);
      if (!connected) co_return;
      other = std::move(*connected);
    }
    if (!other) co_return;
    connection_log.info("[SSH] Host {} has several keys; going on with the known {} key",
                        server.target.host_id, other->host_key().algorithm());
    auto names = other->host_key().signature_algorithms();
    options_.known_key_algorithms[address(server)] = {names.begin(), names.end()};
    last_ = std::move(other);
  }

  Task<Passed> trust(const RouteServer& server) {
    // If the server closes the connection while the user decides about its key, the question is obsolete.
    auto decided = co_await rt::unless(last_->ended(), asker_.trust(server.target, last_->host_key()));
    if (!decided)
      co_return give_up(server, "The server closed the connection before its host key was trusted: " +
                                    last_->end_reason()->with_causes());
    if (!*decided)
      co_return refused(give_up(server, decided->error().text, "Fingerprint verification failed"));
    co_return Passed();
  }

  Task<Passed> sign_in(const RouteServer& server) {
    SignInContext context{asker_.listener(server.target), options_.vault, options_.sign,
                          [&](SecretKind secret, const std::string& key_id) {
                            WantedSecret wanted{server.target.host_id, secret};
                            if (!key_id.empty()) wanted.keyId = key_id;
                            asker_.lacks(std::move(wanted));
                          }};
    if (auto* events = context.listener.events)
      context.found_key = [events, &server](const std::string& key_id) {
        auto& host_id = server.target.host_id;
        bool is_hosts = server.credential.from == vault::SshHostAuthType::publicKey;
        if (is_hosts && key_id != server.target.host->sshKeyId)
          events->emit(key_found(host_id), KeyFound{host_id, key_id});
      };
    auto signed_in = co_await authenticate_user(*last_, server.credential, context);
    if (signed_in) co_return Passed();
    bool broke = is_broken_line(signed_in.error().kind);
    auto error = give_up(server, std::move(signed_in.error()).within("Authentication failed").with_causes());
    co_return broke ? std::move(error) : refused(std::move(error));
  }

  void tell(const RouteServer& server, JumpStage stage) const {
    if (route_.size() > 1) asker_.progress(server.target, stage);
  }

  /// The beginning of error texts about a server.
  std::string context(const RouteServer& server) const {
    return route_.size() == 1 ? "" : describe(route_, server) + ": ";
  }

  std::unexpected<RouteError> give_up(const RouteServer& server, std::string_view reason,
                                      std::string goodbye = {}) {
    return give_up(context(server) + std::string(reason), std::move(goodbye));
  }

  /// Disconnects in the background, so that the user doesn't have to wait for it.
  std::unexpected<RouteError> give_up(std::string error, std::string goodbye = {}) {
    rt::spawn(executor_, turn_back(std::exchange(lines(), {}), std::move(last_), std::move(goodbye)));
    return std::unexpected(RouteError{std::move(error)});
  }
  static std::unexpected<RouteError> refused(std::unexpected<RouteError> error) {
    error.error().refused = true;
    return error;
  }

  rt::Executor executor_;
  const Route& route_;
  Asker& asker_;
  const RouteOptions& options_;
  std::shared_ptr<Connection> result_{new Connection};
  std::unique_ptr<Line> last_;  ///< to the current server
};

Connection::~Connection() {
  while (!connections_.empty()) connections_.pop_back();
}

Task<Result<void>> Connection::disconnect(std::string text, std::string language) {
  // Closes the connection even if this task is cancelled.
  struct Close {
    Line& line;
    ~Close() { line.close(); }
  } on_leaving{ssh()};
  for (int looks = 0; stay_.use_count() > 1 && looks < 100; ++looks)
    co_await rt::sleep_for(std::chrono::milliseconds(10));
  auto taken = co_await ssh().disconnect(std::move(text), std::move(language));
  co_await close_jump_sessions(std::span(connections_).first(connections_.size() - 1));
  if (taken) co_return Result<void>();
  if (taken.error().kind != wire::ssh::Error::Kind::timed_out)
    co_return fail("Failed to disconnect SSH session", taken.error().with_causes());
  connection_log.warn("[SSH] The host did not take the disconnect within 5s; closed on this side");
  co_return Result<void>();
}

Task<Result<void>> leave(std::shared_ptr<Connection> connection) {
  if (connection.use_count() > 1) co_return Result<void>();
  co_return co_await connection->disconnect();
}

Task<Result<std::shared_ptr<Connection>, RouteError>> connect_route(const Route& route,
                                                                    const ConnectInput& input, Asker& asker,
                                                                    const RouteOptions& options) {
  RouteWalk walk(co_await rt::asio::this_coro::executor, route, input, asker, options);
  co_return co_await walk.run();
}

}  // namespace vostel::connect
