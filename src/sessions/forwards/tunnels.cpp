#include "sessions/forwards/tunnels.h"

#include "base/log.h"
#include "connect/page_asker.h"
#include "sessions/terminal/terminal.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::ssh::tunnel"};

using Kind = connect::ConnectError::Kind;

/// All tunnels, not only those that changed.
const bridge::EventOf<std::vector<TunnelRecord>> tunnels_changed("tunnels-changed");

std::unexpected<Error> stopped() { return fail("The tunnel was stopped."); }

TunnelRecord record_of(const Tunnel& tunnel) {
  TunnelRecord record{
      tunnel.host_id, tunnel.host_name, tunnel.connection.state(), tunnel.connection.error(), {}};
  for (auto& forward : tunnel.forwards()) {
    auto& spec = forward->spec;
    record.forwards.push_back({spec.id, spec.name, spec.localPort, spec.targetHost, spec.targetPort,
                               forward->sessions.has_value(), forward->error});
  }
  return record;
}

}  // namespace

Tunnels::Tunnels(States states, LastingConnection::Pace pace) : states_(std::move(states)), pace_(pace) {}

void Tunnels::tell() const { states_.events.emit(tunnels_changed(), list()); }

Task<Result<TunnelStartResult>> Tunnels::start(TunnelStartInput input, Turn turn) {
  CO_TRY(vault::validate_forwards(input.forwards));
  auto [tunnel, new_forwards, failed] = CO_TRY(co_await start_forwards(input, std::move(turn)));
  if (tunnel->forwards().empty()) {
    end(*tunnel);
    tell();
    co_return TunnelStartResult{list(), std::move(failed), false};
  }

  auto opened = co_await connect(*tunnel, input);
  if (!opened) {
    tunnel->stop_if([&](auto& forward) { return new_forwards.contains(forward.spec.id); });
    if (tunnel->is_open() && tunnel->forwards().empty()) end(*tunnel);
    tell();
    co_return std::unexpected(std::move(opened.error()));
  }
  tell();
  co_return TunnelStartResult{list(), std::move(failed), *opened};
}

Result<Tunnels::Plan> Tunnels::plan(const std::string& host_id,
                                    const std::vector<vault::ForwardSpec>& wanted) const {
  auto tunnel = find(host_id);
  auto running = tunnel ? tunnel->forwards() : std::vector<std::shared_ptr<Forward>>();
  Plan plan;
  for (auto& spec : wanted) {
    if (std::ranges::any_of(running, [&](auto& forward) { return forward->spec == spec; }))
      plan.kept.insert(spec.id);
    else if (auto error = port_taken(host_id, spec))
      plan.failed[spec.id] = std::move(*error);
    else
      plan.to_start.push_back(spec);
  }
  auto stays = [&](auto& forward) {
    return std::ranges::count(plan.to_start, forward->spec.id, &vault::ForwardSpec::id) == 0;
  };
  if (size_t(std::ranges::count_if(running, stays)) + plan.to_start.size() > vault::max_forwards)
    return fail(fmt::format("A host can forward at most {} ports at once.", vault::max_forwards));
  return plan;
}

std::optional<std::string> Tunnels::port_taken(const std::string& host_id,
                                               const vault::ForwardSpec& spec) const {
  for (auto& tunnel : tunnels_) {
    for (auto& forward : tunnel->forwards()) {
      auto& other = forward->spec;
      bool is_replaced = tunnel->host_id == host_id && other.id == spec.id;
      if (is_replaced || other.localPort != spec.localPort) continue;
      return fmt::format("Local port {} is already forwarded to {} through \"{}\".", spec.localPort,
                         vault::address_text(other.targetHost, other.targetPort), tunnel->host_name);
    }
  }
  return {};
}

Task<Result<Tunnels::Started>> Tunnels::start_forwards(const TunnelStartInput& input, Turn turn) {
  auto until_the_ports_are_taken = std::move(turn);
  auto& scope = states_.connection.scope;
  CO_TRY(scope.require_open());
  auto plan = CO_TRY(this->plan(input.hostEntryId, input.forwards));
  auto tunnel = CO_TRY(find_or_open(input.hostEntryId));
  for (auto& forward : tunnel->forwards()) {
    if (!plan.kept.contains(forward->spec.id)) continue;
    if (!input.sessionId)
      forward->sessions.reset();
    else if (forward->sessions)
      forward->sessions->insert(*input.sessionId);
  }

  Started started{tunnel, {}, {}};
  for (auto& spec : plan.to_start) {
    started.new_forwards.insert(spec.id);
    tunnel->stop_if([&](auto& running) { return running.spec.id == spec.id; });
    auto listeners = co_await listen_on_loopback(spec.localPort);
    if (!tunnel->is_open()) co_return stopped();
    if (!listeners) {
      plan.failed[spec.id] = std::move(listeners.error().text);
      continue;
    }
    auto forward = std::make_shared<Forward>(scope.back_end(), spec, std::move(*listeners));
    if (input.sessionId) forward->sessions = {*input.sessionId};
    tunnel->add(std::move(forward));
  }
  for (auto& spec : input.forwards)
    if (auto error = plan.failed.find(spec.id); error != plan.failed.end())
      started.failed.push_back({spec.id, error->second, spec.localPort});
  co_return started;
}

std::shared_ptr<Tunnel> Tunnels::find(const std::string& host_id) const {
  auto found = std::ranges::find(tunnels_, host_id, &Tunnel::host_id);
  return found == tunnels_.end() ? nullptr : *found;
}

Result<std::shared_ptr<Tunnel>> Tunnels::find_or_open(const std::string& host_id) {
  auto host = states_.connection.hosts.find(host_id);
  if (!host) return fail(connect::ConnectError{Kind::host_not_loaded, host_id}.user_text());
  auto tunnel = find(host_id);
  if (!tunnel) {
    auto reserved = TRY(states_.sessions.reserve(new_id()));
    tunnel = std::make_shared<Tunnel>(states_.connection, pace_, host_id, [this] { tell(); });
    TRY(reserved.open(tunnel));
    tunnels_.push_back(tunnel);
    states_.connection.scope.spawn(run(std::move(reserved), tunnel));
  }
  tunnel->host_name = host->name;
  return tunnel;
}

/// Connects to the host unless the tunnel is connected to it with the same identities, which may ask the
/// user. Returns whether it had to connect. If another identity can't be used, the tunnel keeps its
/// connection.
Task<Result<bool>> Tunnels::connect(Tunnel& tunnel, const TunnelStartInput& input) {
  auto turn = co_await tunnel.closed().run(tunnel.connecting.lock());
  if (!turn) co_return stopped();
  if (tunnel.connection.is_connected_as(input)) co_return false;
  if (auto shared = find_shared(input)) {
    tunnel.connection.set_input(input);
    tunnel.connection.replace(std::move(shared));
    co_return false;
  }
  bool replaces = tunnel.connection.is_connected();
  if (!replaces) tunnel.connection.set_input(input);

  if (!replaces) tunnel.connection.set_state(TunnelState::connecting);
  // The page uses this id to recognize the requests of a security key.
  auto asker = states_.attempts.register_connection(input, input.connectionId.value_or(new_id()));
  auto connected = co_await tunnel.closed().run(
      states_.connection.connector.open(input, connect::Purpose::tunnel, *asker));
  if (!connected) co_return stopped();
  if (*connected) {
    log.info("[Tunnel] Connected to host {}", tunnel.host_id);
    tunnel.connection.set_input(input);
    tunnel.connection.replace(std::move(**connected));
    co_return true;
  }
  auto& error = (*connected).error();
  if (replaces) co_return std::unexpected(Error(error));
  bool may_come_back = error.kind == Kind::connection || error.kind == Kind::cancelled;
  tunnel.connection.set_state(may_come_back ? TunnelState::reconnecting : TunnelState::lost,
                              error.user_text());
  co_return std::unexpected(Error(error));
}

std::shared_ptr<connect::Connection> Tunnels::find_shared(const connect::ConnectInput& input) const {
  auto& connector = states_.connection.connector;
  for (auto& terminal : states_.sessions.all<Terminal>()) {
    auto connection = terminal->connection();
    if (connection && connection->took_code() && connector.serves(*connection, input) &&
        connector.is_current(*connection))
      return connection;
  }
  return nullptr;
}

/// Runs for as long as the tunnel is open.
Task<> Tunnels::run(ReservedId reserved, std::shared_ptr<Tunnel> tunnel) {
  co_await tunnel->closed().run(tunnel->connection.keep_connected());
  if (auto connection = tunnel->connection.take()) (void)co_await leave(std::move(connection));
}

void Tunnels::end(Tunnel& tunnel) {
  tunnel.close();
  std::erase_if(tunnels_, [&](auto& other) { return other.get() == &tunnel; });
}

Task<> Tunnels::stop(std::string host_id, std::string forward_id) {
  auto after_earlier_starts = co_await turn();
  auto tunnel = find(host_id);
  if (!tunnel || !tunnel->stop_if([&](auto& forward) { return forward.spec.id == forward_id; })) co_return;
  if (tunnel->forwards().empty()) end(*tunnel);
  tell();
}

Task<> Tunnels::stop_host(std::string host_id) {
  auto after_earlier_starts = co_await turn();
  auto tunnel = find(host_id);
  if (!tunnel) co_return;
  end(*tunnel);
  tell();
}

void Tunnels::session_ended(const std::string& session_id) {
  states_.connection.scope.spawn(stop_with(session_id));
}

Task<> Tunnels::stop_with(std::string session_id) {
  auto after_earlier_starts = co_await turn();
  for (auto& tunnel : std::vector(tunnels_)) {
    size_t count = tunnel->stop_if([&](const Forward& forward) {
      return forward.sessions && forward.sessions->contains(session_id) && forward.sessions->size() == 1;
    });
    for (auto& forward : tunnel->forwards())
      if (forward->sessions) forward->sessions->erase(session_id);
    if (!count) continue;
    log.info("[Tunnel] {} forward(s) of host {} ({}) stopped with their last terminal session", count,
             tunnel->host_name, tunnel->host_id);
    if (tunnel->forwards().empty()) end(*tunnel);
    tell();
  }
}

std::vector<TunnelRecord> Tunnels::list() const {
  std::vector<TunnelRecord> records;
  for (auto& tunnel : tunnels_) records.push_back(record_of(*tunnel));
  return records;
}

size_t Tunnels::count_forwards() const {
  size_t count = 0;
  for (auto& tunnel : tunnels_) count += tunnel->forwards().size();
  return count;
}

void Tunnels::close() {
  if (tunnels_.empty()) return;
  log.info("[Tunnel] Closing the tunnels of {} host(s) of the previous account", tunnels_.size());
  for (auto& tunnel : std::exchange(tunnels_, {})) tunnel->close();
  tell();
}

}  // namespace vostel::sessions
