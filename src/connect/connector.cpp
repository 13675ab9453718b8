/*
 * Opens signed-in connections in stages: plan() resolves the jump chain and has prepare() find a
 * credential for each server, connect() passes the finished route to connect_route(), and open()
 * runs all this under the asker so that it can be cancelled. The account and the host entries may
 * change during the waits, so open() checks both again before it hands a connection out. open_
 * remembers these connections weakly for close(). Other methods compare an existing connection
 * with the current entries or with another input, without any network traffic. open_pty_shell()
 * stands apart and starts a shell on a connection that is already open.
 */
#include "connect/connector.h"

#include "base/log.h"
#include "base/random.h"
#include "connect/host_key.h"
#include "connect/jump_chain.h"
#include "connect/unattended_asker.h"

namespace vostel::connect {
namespace {

using ConnectFault = ConnectError::Kind;

constexpr Log log{"vostel_lib::ssh::commands"}, session_log{"vostel_lib::ssh::session"};

constexpr const char* leads_elsewhere = "The host now leads to another server or account. Reconnect.";

constexpr std::chrono::seconds longest_goodbye{10};  // some callers of Connection::stay() need 5 of them
/// Used even if the user has turned off keep-alive for terminals. Nobody watches tunnels and agents'
/// connections, so they must detect a dead connection themselves.
constexpr std::chrono::seconds unattended_keep_alive{30};

// There is no default label, so a compiler can warn when a new kind isn't handled. A refused
// credential leaves the switch and gets the final return.
ConnectFault kind_of(CredentialError::Kind kind) {
  switch (kind) {
    case CredentialError::Kind::unusable:
    case CredentialError::Kind::no_password:
      return ConnectFault::credential_unusable;
    case CredentialError::Kind::not_loaded:
      return ConnectFault::credential_not_loaded;
    case CredentialError::Kind::refused:
      break;
  }
  return ConnectFault::credential_refused;
}

std::unexpected<ConnectError> failed(ConnectFault kind, std::string reason,
                                     ErrorKind told = ErrorKind::other) {
  return std::unexpected(ConnectError{kind, std::move(reason), told});
}

/// The variables that name the user's language and character set.
std::vector<std::pair<std::string, std::string>> locale_variables() {
  std::vector<std::pair<std::string, std::string>> variables;
  // The environment is an array that ends with a null pointer.
  for (auto** entry = environ; *entry; ++entry) {
    std::string_view variable(*entry);
    size_t end = variable.find('=');
    if (end == variable.npos) continue;
    auto name = variable.substr(0, end);
    // LANG must match in full, so LANGUAGE isn't taken. "LC_TIME=de_DE.UTF-8" is split at index 7
    // into LC_TIME and de_DE.UTF-8.
    if (name == "LANG" || name.starts_with("LC_")) variables.emplace_back(name, variable.substr(end + 1));
  }
  return variables;
}

}  // namespace

std::string ConnectError::user_text() const {
  // Where the reason is only an id or a detail, it gets a sentence around it. The other kinds
  // carry text that can be shown as it is.
  switch (kind) {
    case ConnectFault::host_not_loaded:
      return fmt::format("SSH Host entry not loaded: {}. Call host_load first.", reason);
    case ConnectFault::hardware_key:
    case ConnectFault::route:
    case ConnectFault::refused:
    case ConnectFault::connection:
      return "Failed to connect: " + reason;
    default:
      return reason;
  }
}

Task<Result<std::shared_ptr<Connection>, ConnectError>> Connector::open(ConnectInput input, Purpose purpose,
                                                                        Asker& asker) {
  // There are two layers: the outer one is empty if the attempt was cancelled, the inner one is
  // the result of connect().
  auto connected = co_await asker.run(connect(input, purpose, asker));
  if (!connected) {
    log.info("[SSH] Connection to host {} cancelled", input.hostEntryId);
    co_return failed(ConnectFault::cancelled, "Connection cancelled", ErrorKind::cancelled);
  }
  auto connection = CO_TRY(std::move(*connected));
  // Until it is in open_, close() can't reach this connection. If the account was closed
  // meanwhile, returning here releases the connection instead of handing it out.
  if (!scope_.is_open()) co_return failed(ConnectFault::account_changed, scope_.require_open().error().text);
  // The user may have edited the host while a question about it was open.
  if (!is_current(*connection)) co_return failed(ConnectFault::connection, leads_elsewhere);
  // Drops the entries of connections that are gone, so the list doesn't grow with every attempt.
  // Weak pointers also don't count as users, which leave() relies on to recognize the last one.
  std::erase_if(open_, [](auto& other) { return other.expired(); });
  open_.push_back(connection);
  co_return connection;
}

Task<Result<std::shared_ptr<Connection>, ConnectError>> Connector::open_another(const Connection& like,
                                                                                Purpose purpose) {
  auto input = like.input();
  UnattendedAsker asker(scope_.back_end(), states_.known_hosts, states_.settings, input);
  auto another = CO_TRY(co_await open(std::move(input), purpose, asker));
  // open() has only compared the new connection with the entry as it is now. The entry may have
  // been edited since `like` was opened, so the two destinations are compared as well.
  if (another->server() == like.server()) co_return another;
  co_return failed(ConnectFault::refused, leads_elsewhere);
}

Task<Result<std::shared_ptr<Connection>, ConnectError>> Connector::connect(const ConnectInput& input,
                                                                           Purpose purpose, Asker& asker) {
  auto route = CO_TRY(co_await plan(input, purpose, asker));
  auto keep_alive = states_.settings.keepalive();
  // Only a keep-alive that is turned off is replaced: a tunnel then gets 30 seconds, while a
  // terminal stays without. An interval set by the user applies to both.
  bool unattended = purpose == Purpose::agent || purpose == Purpose::tunnel;
  if (unattended && !keep_alive) keep_alive = unattended_keep_alive;
  log.info("[SSH] Connecting to host {} through {} jump host(s), keepalive {}s, new host keys: {}",
           input.hostEntryId, route.size() - 1, keep_alive.value_or(std::chrono::seconds()).count(),
           log_text(states_.settings.host_key_policy()));
  auto connected = co_await connect_route(
      route, input, asker,
      {keep_alive, states_.hosts, states_.vault, states_.sign, known_key_algorithms_, spent_codes_});
  if (connected) co_return std::move(*connected);
  log.error("[SSH] Connection failed: {}", connected.error().text);
  // The flag separates a refusal by the user or a server from a network failure. The text is moved
  // out only after it has been logged.
  auto& [text, refused] = connected.error();
  co_return failed(refused ? ConnectFault::refused : ConnectFault::connection, std::move(text));
}

Task<Result<Route, ConnectError>> Connector::plan(const ConnectInput& input, Purpose purpose,
                                                  Asker& asker) const {
  auto& id = input.hostEntryId;
  log.info("[SSH] Loading host entry: {}", id);
  if (!scope_.is_open())
    co_return failed(ConnectFault::account_changed, "The signed-in account changed; connect again");
  auto host = states_.hosts.find(id);
  if (!host) {
    log.error("[SSH] Host entry not loaded: {}", id);
    co_return failed(ConnectFault::host_not_loaded, id);
  }
  auto hops = resolve_jump_chain(states_.hosts.all(), id);
  if (!hops) co_return failed(ConnectFault::route, std::move(hops.error().text));

  // The host comes first, because its missing credential matters more than a jump host's.
  auto target = CO_TRY(co_await prepare(input, purpose, asker, {}, id, host));
  Route route;
  for (auto& hop : *hops) {
    // The target is appended after this loop, so the size of the route counts the jump hosts so
    // far. With two of them, the positions are 1 of 2 and 2 of 2.
    HopPosition position{route.size() + 1, hops->size()};
    route.push_back(CO_TRY(co_await prepare(input, purpose, asker, position, hop.host_id, hop.host)));
  }
  route.push_back(std::move(target));
  // A server is identified by the whole way to it, user names included. For a jump host A and a
  // host B, the first is A and the second is A, then B. This has to wait until the route is
  // complete and in order, because the target was prepared before the jump hosts' user names were
  // known.
  Server before;
  for (auto& [to, credential] : route)
    before = to.server = before.then(to.host->host, to.host->port, credential.username);
  // One such server anywhere on the way is enough to stop an agent, jump hosts included. This is
  // found out before anything is connected.
  auto needs_touch = [](const RouteServer& server) { return server.credential.security_key.has_value(); };
  if (purpose == Purpose::agent && std::ranges::any_of(route, needs_touch))
    co_return failed(
        ConnectFault::touch,
        fmt::format(
            "\"{}\" signs in with a FIDO2 security key, which needs a touch. Use open_terminal for it.",
            host->name));
  co_return route;
}

// Turns one host entry into a stop on the route. `hop` is empty for the destination itself, and
// this decides which identity is looked up and how a failure is reported.
Task<Result<RouteServer, ConnectError>> Connector::prepare(const ConnectInput& input, Purpose purpose,
                                                           Asker& asker, record::Nullable<HopPosition> hop,
                                                           std::string host_id,
                                                           vault::SharedHost host) const {
  auto credential = co_await resolve_credential(states_.vault, states_.hosts, host_id, host,
                                                input.identity_for(host_id, hop.has_value()), purpose);
  // The asker is told separately, because the kind of the error is lost below if this is a jump
  // host.
  if (!credential && credential.error().kind == CredentialError::Kind::no_password)
    asker.lacks({host_id, SecretKind::password});
  // The destination's own error keeps its kind, so the caller can tell a missing credential from a
  // refused one.
  if (!credential && !hop)
    co_return failed(kind_of(credential.error().kind), std::move(credential.error().text),
                     credential.error().told);
  // For a jump host, any credential error means that there is no way to the host. The text says
  // which one it is, such as jump host 1/2 with its name.
  if (!credential)
    co_return failed(ConnectFault::route,
                     fmt::format("Jump host {}/{} \"{}\": {}", hop->index, hop->count, host->name,
                                 credential.error().text),
                     credential.error().told);
  // Has to follow the lookup, as the teams' rule is applied to the credential that was found.
  auto allowed = refuse_fido2_for_identity_or_sftp(input.hardwareKeyTeamIds, *host, *credential, purpose);
  if (!allowed) co_return failed(ConnectFault::hardware_key, std::move(allowed.error().text));
  bool sends_password = credential->sends_password();
  // The empty field is the server, which plan() fills in. The last flag is true only for a
  // password that will be sent and wasn't typed by the user.
  co_return RouteServer{{hop,
                         std::move(host_id),
                         std::move(host),
                         {},
                         sends_password,
                         sends_password && !credential->has_typed_password},
                        std::move(*credential)};
}

// Works out where the input would lead now, from the loaded entries alone. The result is empty if
// the jump chain can't be resolved or the user name on one of the servers can't be determined.
std::optional<Server> Connector::server(const ConnectInput& input) const {
  auto way = resolve_jump_chain(states_.hosts.all(), input.hostEntryId);
  if (!way) return {};
  way->push_back({input.hostEntryId, states_.hosts.find(input.hostEntryId)});
  Server server;
  for (auto& [id, host] : *way) {
    // The flag for a jump host must agree with the one in prepare(), or another identity could be
    // picked here than for signing in.
    auto user = username_on(states_.vault, *host, input.identity_for(id, id != input.hostEntryId));
    if (!user) return {};
    server = server.then(host->host, host->port, std::move(*user));
  }
  return server;
}

bool Connector::is_current(const Connection& connection) const {
  auto now = server(connection.input());
  // A destination that can't be determined counts as unchanged; only a known difference makes the
  // connection outdated.
  return !now || now->is_reached_like(connection.server());
}

bool Connector::serves(const Connection& connection, const ConnectInput& input) const {
  auto& made_for = connection.input();
  // Its sign-in must have followed the same teams' rules for security keys.
  auto is_ruled = [&](auto& team) { return std::ranges::count(made_for.hardwareKeyTeamIds, team) > 0; };
  // An unknown answer from runs_several() differs from false and so passes; only a server known
  // not to run several is ruled out. The teams may be a subset: a connection made for teams A and
  // B serves an input with A alone, but not the other way round.
  return connection.ssh().is_open() && runs_several(connection) != false &&
         made_for.hostEntryId == input.hostEntryId &&
         made_for.overrideIdentityId == input.overrideIdentityId &&
         made_for.jumpOverrideIdentityIds == input.jumpOverrideIdentityIds &&
         std::ranges::all_of(input.hardwareKeyTeamIds, is_ruled);
}

// Has three answers: what is recorded for the server's key comes first, then a guess from its
// identification. A server that isn't known to be tolerant gives no value rather than false.
std::optional<bool> Connector::runs_several(const Connection& connection) const {
  auto shown = run_several_.find(connection.server().key);
  if (shown != run_several_.end()) return shown->second;
  return is_tolerant(connection.ssh()) ? std::optional(true) : std::nullopt;
}

void Connector::close() {
  for (auto& open : std::exchange(open_, {})) {
    auto connection = open.lock();
    if (!connection) continue;
    // Each connection gets its own task, so a slow host doesn't delay the others or the caller.
    // The pointer is a parameter because the coroutine keeps its parameters, whereas a capture
    // would die with the temporary lambda.
    rt::spawn(scope_.back_end(), [](std::shared_ptr<Connection> connection) -> Task<> {
      // The limit covers the wait for stay() and the goodbyes to all servers on the way together.
      // No value means that time ran out.
      auto left = co_await rt::within(longest_goodbye, connection->disconnect());
      if (left && *left) co_return;
      session_log.warn("[SessionManager] close_all_for_owner: Failed to close {}: {}",
                       connection->input().hostEntryId, left ? left->error().text : "no answer in time");
    }(std::move(connection)));
  }
}

// The channel is handed over only when its shell has been requested successfully; an earlier
// return destroys it. Without `with_locale`, no environment requests are sent, which matters for
// devices that end the connection over requests they don't support.
Task<wire::ssh::Result<std::unique_ptr<wire::ssh::Channel>>> open_pty_shell(wire::ssh::Connection& connection,
                                                                            uint32_t columns, uint32_t rows,
                                                                            bool with_locale) {
  // Puts the failed step in front of the cause and keeps the cause.
  auto within = [](wire::ssh::Error& error, std::string text) {
    return std::unexpected(std::move(error).within(std::move(text)));
  };
  auto channel = co_await connection.open_session();
  if (!channel) co_return within(channel.error(), "Failed to open SSH channel");
  auto pty = co_await (*channel)->request_pty({.columns = columns, .rows = rows});
  if (!pty) co_return within(pty.error(), "Failed to request PTY");
  // Many hosts set no locale of their own, and then programs garble everything but ASCII.
  if (with_locale)
    for (auto& [name, value] : locale_variables())
      (void)co_await (*channel)->request_environment(std::move(name), std::move(value));
  // Must come after the terminal and the variables, since the shell starts with what was set up
  // before it. Refused variables were ignored, as a shell without them is still usable.
  auto shell = co_await (*channel)->request_shell();
  if (!shell) co_return within(shell.error(), "Failed to request shell");
  co_return std::move(*channel);
}

}  // namespace vostel::connect
