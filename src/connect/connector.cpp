#include "connect/connector.h"

#include "base/log.h"
#include "base/random.h"
#include "connect/jump_route.h"

namespace vostel::connect {
namespace {

constexpr Log log{"vostel_lib::ssh::commands"};

using Kind = ConnectError::Kind;

/// Where a connection stands on a way with jump hosts, as pages are told.
struct JumpProgress {
  std::string connectionId;
  record::Nullable<HopPosition> hop;
  std::string hostId, hostName;
  JumpStage stage;
};
BOOST_DESCRIBE_STRUCT(JumpProgress, (), (connectionId, hop, hostId, hostName, stage))

Kind kind_of(CredentialError::Kind kind) {
  switch (kind) {
    case CredentialError::Kind::unusable:
      return Kind::credential_unusable;
    case CredentialError::Kind::not_loaded:
      return Kind::credential_not_loaded;
    case CredentialError::Kind::refused:
      break;
  }
  return Kind::credential_refused;
}

std::unexpected<ConnectError> failed(Kind kind, std::string reason) {
  return std::unexpected(ConnectError{kind, std::move(reason)});
}

std::unexpected<ConnectError> connection_failed(const ConnectPlan& plan, Error error) {
  log.error("[SSH] Connection failed: {}", error.detail);
  // Only a terminal's page is spared the causes.
  return failed(Kind::connection, plan.purpose == Purpose::terminal ? error.text : error.detail);
}

}  // namespace

std::string ConnectError::user_text() const {
  switch (kind) {
    case Kind::host_not_loaded:
      return fmt::format("SSH Host entry not loaded: {}. Call host_load first.", reason);
    case Kind::hardware_key:
    case Kind::route:
    case Kind::connection:
      return "Failed to connect: " + reason;
    default:
      return reason;
  }
}

Task<Result<ConnectPlan, ConnectError>> Connector::plan(ConnectInput input, Purpose purpose) const {
  ConnectPlan plan{.epoch = states_.accounts.epoch(), .purpose = purpose};
  auto known_hosts = co_await states_.known_hosts.open(plan.epoch);
  if (!known_hosts) co_return failed(Kind::account_changed, std::move(known_hosts.error().text));
  plan.known_hosts = std::move(*known_hosts);

  auto& id = input.hostEntryId;
  log.info("[SSH] Loading host entry: {}", id);
  plan.host = states_.hosts.find(id);
  if (!plan.host) {
    log.error("[SSH] Host entry not loaded: {}", id);
    co_return failed(Kind::host_not_loaded, id);
  }
  auto hops = resolve_jump_chain(states_.hosts.all(), id);
  if (!hops) co_return failed(Kind::route, std::move(hops.error().text));

  // The host comes first, as what it lacks matters more than what a jump host lacks.
  auto target = CO_TRY(co_await prepare(input, purpose, {{}, input.overrideIdentityId}, id, plan.host));
  auto& chosen = input.jumpOverrideIdentityIds;
  for (auto& hop : *hops) {
    auto identity = chosen.find(hop.host_id);
    Stop stop{HopPosition{plan.route.size() + 1, hops->size()},
              identity == chosen.end() ? std::nullopt : std::optional(identity->second)};
    plan.route.push_back(CO_TRY(co_await prepare(input, purpose, std::move(stop), hop.host_id, hop.host)));
  }
  plan.route.push_back(std::move(target));

  plan.identities = chosen;
  if (input.overrideIdentityId) plan.identities[id] = *input.overrideIdentityId;
  plan.keep_alive = states_.settings.keepalive();
  plan.policy = states_.settings.host_key_policy();
  log.info("[SSH] Connecting to host {} through {} jump host(s), keepalive {}s, new host keys: {}", id,
           hops->size(), plan.keep_alive.value_or(std::chrono::seconds()).count(), log_text(plan.policy));
  co_return plan;
}

Task<Result<RouteServer, ConnectError>> Connector::prepare(const ConnectInput& input, Purpose purpose,
                                                           Stop stop, std::string host_id,
                                                           vault::SharedHost host) const {
  auto credential = co_await resolve_credential(states_.vault, host, std::move(stop.identity), purpose);
  if (!credential && !stop.hop)
    co_return failed(kind_of(credential.error().kind), std::move(credential.error().text));
  if (!credential)
    co_return failed(Kind::route, fmt::format("Jump host {}/{} \"{}\": {}", stop.hop->index, stop.hop->count,
                                              host->name, credential.error().text));
  auto allowed = refuse_fido2_for_identity_or_sftp(input.hardwareKeyTeamIds, *host, *credential, purpose);
  if (!allowed) co_return failed(Kind::hardware_key, std::move(allowed.error().text));
  co_return RouteServer{
      {stop.hop, std::move(host_id), std::move(host), credential->username, credential->sends_password()},
      std::move(*credential)};
}

Task<Result<HostConnection, ConnectError>> Connector::connect(const ConnectPlan& plan,
                                                              ConnectionManager::Attempt& attempt,
                                                              std::string session_id) const {
  HostKeyContext context{states_.events,   states_.hosts,   attempt,
                         plan.known_hosts, plan.identities, plan.policy};
  auto connected = co_await attempt.run(connect_route(
      plan.route,
      {
          .keep_alive = plan.keep_alive,
          .check_host_key = [&](auto& target, auto& key) { return context.verify_host_key(target, key); },
          .sign_in =
              [&](auto& server) {
                return SignInContext{&states_.events, server.target.hop ? attempt.id() : session_id,
                                     states_.sign};
              },
          .key_parsed = std::bind_front(&Connector::keep_parsed_key, this),
          .progress =
              [&](auto& server, JumpStage stage) {
                auto& target = server.target;
                states_.events.emit(
                    "ssh-jump-progress",
                    JumpProgress{attempt.id(), target.hop, target.host_id, target.host->name, stage});
              },
      }));
  if (!connected) {
    log.info("[SSH] Connection cancelled: {}", attempt.id());
    co_return failed(Kind::cancelled, "Connection cancelled");
  }
  if (!*connected) co_return connection_failed(plan, std::move(connected->error()));
  co_return std::move(**connected);
}

Task<Result<HostConnection, ConnectError>> Connector::connect_unattended(const ConnectPlan& plan,
                                                                         CheckHostKey check_host_key) const {
  auto connected = co_await connect_route(
      plan.route, {
                      .keep_alive = plan.keep_alive,
                      .check_host_key = std::move(check_host_key),
                      .sign_in = [&](auto&) { return SignInContext{nullptr, new_id(), states_.sign}; },
                      .key_parsed = std::bind_front(&Connector::keep_parsed_key, this),
                  });
  if (!connected) co_return connection_failed(plan, std::move(connected.error()));
  co_return std::move(*connected);
}

void Connector::keep_parsed_key(const Credential::Key& key, wire::PrivateKey parsed) const {
  log.info("[SSH] Caching parsed key for entry {}", key.entry_id);
  states_.vault.store_parsed_key(key.entry_id, key.entry, std::move(parsed));
}

Task<wire::ssh::Result<std::unique_ptr<wire::ssh::Channel>>> open_pty_shell(
    wire::ssh::Connection& connection) {
  auto within = [](wire::ssh::Error& error, std::string text) {
    return std::unexpected(std::move(error).within(std::move(text)));
  };
  auto channel = co_await connection.open_session();
  if (!channel) co_return within(channel.error(), "Failed to open SSH channel");
  // The page tells its real size as soon as it shows the terminal.
  auto pty = co_await (*channel)->request_pty({.columns = 80, .rows = 120});
  if (!pty) co_return within(pty.error(), "Failed to request PTY");
  auto shell = co_await (*channel)->request_shell();
  if (!shell) co_return within(shell.error(), "Failed to request shell");
  co_return std::move(*channel);
}

}  // namespace vostel::connect
