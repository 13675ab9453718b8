#include "connect/route.h"

#include <ranges>

#include "base/log.h"
#include "connect/host_words.h"

namespace vostel::connect {
namespace {

constexpr Log log{"vostel_lib::ssh::connection"};

using SshConnection = std::unique_ptr<wire::ssh::Connection>;

/// The key that a host with several of them accepts.
struct KeyFound {
  std::string hostId, keyId;
};
BOOST_DESCRIBE_STRUCT(KeyFound, (), (hostId, keyId))

/// A host with several keys has accepted one that isn't the first.
const bridge::EventOf<KeyFound> key_found("ssh-key-found-");

/// Disconnects from all servers of a route that was given up. `text` is the reason for the last server, if it
/// was reached.
Task<> turn_back(std::vector<SshConnection> jump_hosts, SshConnection last, std::string text) {
  if (last) (void)co_await last->disconnect(std::move(text), "en");
  co_await close_jump_sessions(jump_hosts);
}

/// "alice@box:22"
std::string route_host_label(const RouteServer& server) {
  auto& user = server.target.username();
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
bool is_network_failure(wire::ssh::Error::Kind kind) {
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
  }

  Task<Result<std::shared_ptr<Connection>, RouteError>> run() {
    for (auto& server : route_) {
      auto passed = co_await pass(server);
      if (passed) continue;
      // In the background, so that the user doesn't have to wait for it.
      rt::spawn(executor_,
                turn_back(std::exchange(signed_in(), {}), std::move(current_), std::move(last_words_)));
      co_return std::unexpected(std::move(passed.error()));
    }
    result_->context_ = prefix(route_.back());
    auto& target = route_.back().target;
    result_->server_ = target.server.with(result_->ssh().host_key());
    result_->hostname_ = target.host->host;
    result_->port_ = target.host->port;
    co_return std::move(result_);
  }

 private:
  using Passed = Result<void, RouteError>;

  Task<Passed> pass(const RouteServer& server) {
    messages_ = std::make_shared<HostMessages>(
        [&](std::string message) { asker_.hears(server.target, std::move(message)); });
    tell(server, JumpStage::connecting);
    current_ = CO_TRY(co_await connect(server, host_key_algorithms(server)));
    co_await look_for_known_key(server);
    CO_TRY(co_await trust(server));
    tell(server, JumpStage::verified);
    CO_TRY(co_await sign_in(server));
    signed_in().push_back(std::move(current_));
    if (server.target.hop) tell(server, JumpStage::signedIn);
    co_return Passed();
  }

  /// The connections to the servers to which the user is signed in, in the order of the route.
  std::vector<SshConnection>& signed_in() { return result_->connections_; }

  /// The algorithms to offer, best first. If the server has several keys, those of the known key come first,
  /// so that the server presents it.
  std::vector<std::string> host_key_algorithms(const RouteServer& server) const {
    auto all = wire::ssh::Algorithms().host_keys;
    auto known = options_.known_key_algorithms.find(server.target.server.place());
    if (known == options_.known_key_algorithms.end()) return all;
    auto names = known->second;
    std::ranges::copy_if(all, std::back_inserter(names),
                         [&](auto& name) { return std::ranges::count(known->second, name) == 0; });
    return names;
  }

  /// Connects to a server: over TCP to the first one, and to the others through the one before.
  Task<Result<SshConnection, RouteError>> connect(const RouteServer& server,
                                                  std::vector<std::string> host_key_algorithms) {
    auto& host = *server.target.host;
    wire::ssh::ConnectionOptions options{.keep_alive = options_.keep_alive};
    options.transport.algorithms.host_keys = std::move(host_key_algorithms);
    options.on_banner = [weak = std::weak_ptr(messages_)](std::string text) {
      if (auto messages = weak.lock()) messages->add(std::move(text));
    };
    wire::ssh::Result<SshConnection> connected;
    if (signed_in().empty()) {
      connected = co_await wire::ssh::Connection::connect(host.host, host.port, std::move(options));
    } else {
      auto channel = co_await signed_in().back()->open_tcp(host.host, host.port);
      if (!channel)
        co_return failed(fmt::format(
            "{} could not open a tunnel to \"{}\" ({}): {}", describe(route_, route_[signed_in().size() - 1]),
            host.name, route_host_label(server), describe_channel_open_failure(channel.error())));
      connected = co_await wire::ssh::Connection::over(std::move(*channel), std::move(options));
    }
    if (connected) co_return std::move(*connected);
    bool is_refused = connected.error().kind == wire::ssh::Error::Kind::refused;
    auto text = std::move(connected.error()).within("Failed to connect to SSH server").with_causes();
    if (is_refused) text += fmt::format(". Is an SSH server listening on port {}?", host.port);
    co_return failed(prefix(server) + text);
  }

  /// A server may have got additional keys since its key was saved, and present one of those. Connects again
  /// for its other keys, and continues with the known key if the server still has it. If the presented key is
  /// of the known key's type, it has replaced that.
  Task<> look_for_known_key(const RouteServer& server) {
    auto known = co_await asker_.known_key(server.target);
    if (!known || known->type == current_->host_key().algorithm()) co_return;
    auto untried = wire::ssh::Algorithms().host_keys;
    SshConnection other;
    for (auto* key = &current_->host_key(); key->fingerprint() != known->fingerprint;
         key = &other->host_key()) {
      std::erase_if(untried, [tried = key->signature_algorithms()](auto& name) {
        return std::ranges::count(tried, name) > 0;
      });
      if (untried.empty()) co_return;
      auto connected = co_await connect(server, untried);
      if (!connected) co_return;
      other = std::move(*connected);
    }
    if (!other) co_return;
    log.info("[SSH] Host {} has several keys; going on with the known {} key", server.target.host_id,
             other->host_key().algorithm());
    auto names = other->host_key().signature_algorithms();
    options_.known_key_algorithms[server.target.server.place()] = {names.begin(), names.end()};
    current_ = std::move(other);
  }

  Task<Passed> trust(const RouteServer& server) {
    // If the server closes the connection while the user decides about its key, the question is obsolete.
    auto decided = co_await rt::unless(current_->ended(), asker_.trust(server.target, current_->host_key()));
    if (!decided)
      co_return failed(prefix(server) + "The server closed the connection before its host key was trusted: " +
                       current_->end_reason()->with_causes());
    if (*decided) co_return Passed();
    last_words_ = "Fingerprint verification failed";
    co_return failed(prefix(server) + decided->error().text, true);
  }

  Task<Passed> sign_in(const RouteServer& server) {
    auto& credential = server.credential;
    if (credential.has_typed_password && options_.hosts.is_withdrawn(credential.password)) {
      asker_.lacks({server.target.host_id, SecretKind::password});
      co_return failed(prefix(server) + "Another machine answers now. Enter its password.", true);
    }
    SignInContext context{
        asker_.listener(server.target),
        options_.vault,
        options_.sign,
        *messages_,
        options_.spent_codes[server.target.server.place()],
        [&](SecretKind secret, const std::string& key_id) {
          WantedSecret wanted{server.target.host_id, secret};
          if (!key_id.empty()) wanted.keyId = key_id;
          if (secret == SecretKind::password && credential.has_typed_password)
            options_.hosts.forget_typed(credential.password);
          if (secret != SecretKind::passphrase) {
            auto response = messages_->response(), notice = messages_->notice();
            if (!response.empty())
              wanted.message = std::move(response);
            else if (!notice.empty())
              wanted.notice = std::move(notice);
          }
          asker_.lacks(std::move(wanted));
        },
        [&](std::string message) { return asker_.sends_enter(server.target, std::move(message)); }};
    if (auto* events = context.listener.events)
      context.found_key = [events, &server](const std::string& key_id) {
        auto& host_id = server.target.host_id;
        bool is_hosts = server.credential.from == vault::SshHostAuthType::publicKey;
        if (is_hosts && key_id != server.target.host->sshKeyId)
          events->emit(key_found(host_id), KeyFound{host_id, key_id});
      };
    auto done = co_await authenticate_user(*current_, server.credential, context);
    result_->took_code_ |= context.spent.has_value();
    if (done) co_return Passed();
    bool refused = !is_network_failure(done.error().kind);
    auto reason = std::move(done.error()).within("Authentication failed").with_causes();
    co_return failed(prefix(server) + reason, refused);
  }

  void tell(const RouteServer& server, JumpStage stage) const {
    if (route_.size() > 1) asker_.progress(server.target, stage);
  }

  /// The beginning of error texts about a server.
  std::string prefix(const RouteServer& server) const {
    return route_.size() == 1 ? "" : describe(route_, server) + ": ";
  }

  static std::unexpected<RouteError> failed(std::string text, bool refused = false) {
    return std::unexpected(RouteError{std::move(text), refused});
  }

  rt::Executor executor_;
  const Route& route_;
  Asker& asker_;
  const RouteOptions& options_;
  std::shared_ptr<Connection> result_{new Connection};
  SshConnection current_;                   ///< to the server that is being passed
  std::shared_ptr<HostMessages> messages_;  ///< of that server
  std::string last_words_;                  ///< the disconnect message for that server
};

Task<Result<std::shared_ptr<Connection>, RouteError>> connect_route(const Route& route,
                                                                    const ConnectInput& input, Asker& asker,
                                                                    const RouteOptions& options) {
  RouteWalk walk(co_await rt::asio::this_coro::executor, route, input, asker, options);
  co_return co_await walk.run();
}

}  // namespace vostel::connect
