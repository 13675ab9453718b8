#include "sessions/forwards/lasting_connection.h"

#include "base/log.h"
#include "connect/jump_chain.h"

namespace vostel::sessions {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using connect::Connection;
using Kind = connect::ConnectError::Kind;

constexpr Log log{"vostel_lib::ssh::tunnel"};

/// How many times longer a server may take to sign in than to send its first response.
constexpr int patience_with_sign_in = 5;

}  // namespace

void LastingConnection::set_state(TunnelState state, std::optional<std::string> error) {
  state_ = state;
  error_ = std::move(error);
  met_other_key_ = false;
  news_.notify_all();
  changed_();
}

void LastingConnection::replace(std::shared_ptr<Connection> connection) {
  if (auto former = std::exchange(connection_, std::move(connection))) release(std::move(former));
  set_state(TunnelState::open);
}

void LastingConnection::release(std::shared_ptr<Connection> connection) {
  states_.scope.spawn([](std::shared_ptr<Connection> connection) -> Task<> {
    (void)co_await leave(std::move(connection));
  }(std::move(connection)));
}

bool LastingConnection::is_connected_as(const connect::ConnectInput& input) const {
  if (!leads_to_host()) return false;
  auto& now = connection_->input();
  return (!input.overrideIdentityId || input.overrideIdentityId == now.overrideIdentityId) &&
         std::ranges::includes(now.jumpOverrideIdentityIds, input.jumpOverrideIdentityIds);
}

Task<std::shared_ptr<Connection>> LastingConnection::wait() {
  if (leads_to_host()) co_return connection_;
  struct Waiting {
    explicit Waiting(int& all) : all(all) { ++all; }
    ~Waiting() { --all; }
    int& all;
  } waiting(waiting_);
  wanted_ = true;
  news_.notify_all();
  while (!leads_to_host() && state_ != TunnelState::lost) co_await news_.wait();
  co_return connection_;
}

Task<> LastingConnection::replace_when_silent(std::shared_ptr<Connection> connection) {
  // Probes the server only after half of the time. Most channels are open long before.
  auto half = pace_.silence_when_wanted / 2;
  do co_await rt::sleep_for(half);
  while (co_await connection->ssh().responds(half));
  if (connection_ != connection) co_return;
  log.info("[Tunnel] Host {} is silent; connecting to it again", input_.hostEntryId);
  connection_ = nullptr;
  set_state(TunnelState::reconnecting);
}

Task<> LastingConnection::leads_elsewhere(std::shared_ptr<Connection> connection) {
  while (states_.connector.is_current(*connection)) co_await news_.wait();
}

Task<> LastingConnection::keep_connected() {
  co_await rt::unless(watch_network(), rt::unless(watch_hosts(), watch_connection()));
}

/// After a change of the network, an open connection may be dead, and a new one may be possible.
Task<> LastingConnection::watch_network() {
  for (;;) {
    co_await states_.network.changed();
    // If a new connection needs a one-time code, it's better to hope for this one. A terminal may use it,
    // too.
    if (connection_ && !connection_->took_code())
      states_.scope.spawn(
          [](std::shared_ptr<Connection> connection, std::chrono::milliseconds silence) -> Task<> {
            co_await connection->ssh().probe(silence);
          }(connection_, pace_.silence));
    network_changed_ = true;
    news_.notify_all();
    // On the network before, the host's name may have led to another machine.
    if (state_ == TunnelState::lost && met_other_key_) set_state(TunnelState::reconnecting);
  }
}

Task<> LastingConnection::watch_hosts() {
  for (;;) {
    co_await states_.hosts.changed();
    news_.notify_all();
  }
}

Task<> LastingConnection::watch_connection() {
  for (;;) {
    if (auto current = connection_) {
      (void)co_await rt::unless(current->ssh().ended(), replaced(current));
      auto why = current->ssh().end_reason();
      if (connection_ == current) {
        log.info("[Tunnel] Lost the connection to host {}: {}", input_.hostEntryId,
                 why ? why->with_causes() : "its entry now leads elsewhere");
        connection_ = nullptr;
        set_state(TunnelState::reconnecting);
      }
      if (!why) release(std::move(current));
    } else if (state_ == TunnelState::reconnecting) {
      co_await reconnect();
    } else {
      co_await news_.wait();
    }
  }
}

Task<> LastingConnection::reconnect() {
  auto wait = 0ms, patience = pace_.silence;
  bool broke_off = false;
  while (!connection_ && state_ == TunnelState::reconnecting) {
    // Keeps the long wait after a server broke off a sign-in without an error: it may count failed attempts.
    if (waiting_ && !broke_off) wait = std::min(wait, pace_.first_wait);
    if (wait > 0ms) co_await rt::within(wait, reason_to_hurry());
    if (has_new_way()) wait = 0ms;
    network_changed_ = wanted_ = false;
    tried_ = states_.connector.server(input_);

    connect::UnattendedAsker asker(states_.scope.back_end(), states_.known_hosts, states_.settings, input_);
    auto attempt = co_await rt::unless(better_chance(asker, patience), connect(input_, asker));
    if (!attempt) {
      patience *= 2;
      continue;
    }
    if (*attempt) {
      log.info("[Tunnel] Connected to host {}", input_.hostEntryId);
      replace(std::move(**attempt));
      co_return;
    }
    auto& failure = attempt->error();
    log.info("[Tunnel] No connection to host {}: {}", input_.hostEntryId, failure.text);
    set_state(failure.needs_user ? TunnelState::lost : TunnelState::reconnecting, std::move(failure.text));
    wait = std::clamp(2 * wait, pace_.first_wait, pace_.longest_wait);
    broke_off = asker.is_talking();
    met_other_key_ = asker.met_other_key();
  }
}

Task<LastingConnection::Attempt> LastingConnection::connect(connect::ConnectInput input,
                                                            connect::UnattendedAsker& asker) {
  if (auto text = needs_touch(input)) co_return std::unexpected(Failure{std::move(*text), true});
  auto connected = co_await states_.connector.open(std::move(input), connect::Purpose::tunnel, asker);
  if (connected) co_return std::move(*connected);
  auto& error = connected.error();
  bool not_loaded = error.kind == Kind::host_not_loaded || error.kind == Kind::credential_not_loaded;
  co_return std::unexpected(Failure{
      not_loaded ? "vostel has to load this host again. Reconnect to open the tunnel." : error.user_text(),
      error.kind != Kind::connection});
}

/// Returns an error if signing in needs a touch of a security key. Never asks for one unexpectedly: users
/// would get used to touching the key whenever it blinks.
std::optional<std::string> LastingConnection::needs_touch(const connect::ConnectInput& input) const {
  auto target = states_.hosts.find(input.hostEntryId);
  auto hops = connect::resolve_jump_chain(states_.hosts.all(), input.hostEntryId);
  if (!target || !hops) return {};
  auto by_touch = [](const vault::SshHost& host, bool has_identity) {
    return !has_identity && host.authType == vault::SshHostAuthType::fido2Key;
  };
  bool touch = by_touch(*target, input.overrideIdentityId.has_value());
  for (auto& hop : *hops) touch |= by_touch(*hop.host, input.jumpOverrideIdentityIds.contains(hop.host_id));
  if (!touch) return {};
  return fmt::format(
      "\"{}\" signs in with a security key, which needs a touch. Start the tunnel again to reconnect.",
      target->name);
}

/// Whether an attempt now might succeed although the last one didn't.
bool LastingConnection::has_new_way() const {
  return network_changed_ || states_.connector.server(input_) != tried_;
}

/// Waits until new programs have to use another connection.
Task<> LastingConnection::replaced(std::shared_ptr<Connection> connection) {
  while (connection_ == connection && leads_to_host()) co_await news_.wait();
}

/// Waits until there is a reason to try again immediately.
Task<> LastingConnection::reason_to_hurry() {
  while (!wanted_ && !has_new_way() && state_ == TunnelState::reconnecting) co_await news_.wait();
}

/// Returns when a new attempt has better chances than the current one: after a change of the network or of
/// the host's entry, or when a program is waiting and the server has been silent for `patience`. Such a
/// server may be reachable again, but only for a new connection. A server that responds gets more time. The
/// caller increases `patience` with each attempt, so that a slow sign-in succeeds eventually.
Task<> LastingConnection::better_chance(const connect::UnattendedAsker& asker,
                                        std::chrono::milliseconds patience) {
  auto begin = Clock::now();
  while (!has_new_way() && state_ == TunnelState::reconnecting) {
    auto until = begin + patience * (asker.is_talking() ? patience_with_sign_in : 1);
    if (!wanted_)
      co_await news_.wait();
    else if (Clock::now() < until)
      co_await rt::within(until - Clock::now(), news_.wait());
    else
      co_return;
  }
}

}  // namespace vostel::sessions
