/*
 * Gives agents' tools one shared connection per host, opens it when needed and closes it when
 * rights end or nobody uses it. `prepare` keeps a slot's connection if the host still responds on
 * it; otherwise `open` asks the window how to sign in, connects and wraps the result in an
 * `AgentConnection`. The slots decide what new work gets, while `alive_` also reaches replaced
 * connections that still have users, so that `end` can close those too. Methods that wait check
 * again afterwards, because connections and rights can change in the meantime.
 */
#include "agents/tools/connections.h"

#include <ranges>

#include "connect/host_words.h"
#include "connect/jump_chain.h"
#include "connect/unattended_asker.h"
#include "rt/race.h"

namespace vostel::agents {
namespace {

using namespace std::chrono_literals;

constexpr auto team_route_lasts = 300s;  // then a team's changes to its hosts apply
constexpr auto idle_limit = 600s;
constexpr auto window_limit = 30s;
constexpr auto goodbye_limit = 5s;
constexpr auto longest_silence = 3s;

/// Asks how to sign in to a host. The response `{}` means with the host's own settings.
const bridge::EventOf<WindowRequest> prepare_host("agents://prepare-host");

/// The message for an agent when connecting has failed.
std::string told(const connect::ConnectError& error) {
  using enum connect::ConnectError::Kind;
  // Credential errors carry their own reason, which is passed on with a prefix. Errors without a
  // case here use the general user text.
  switch (error.kind) {
    case host_not_loaded:
      return "vostel could not load this server.";
    case credential_unusable:
    case credential_not_loaded:
    case credential_refused:
      return "Failed to connect: " + error.reason;
    default:
      return error.user_text();
  }
}

/// Starts an SFTP server as the login user.
Task<Result<SftpClient, connect::RemoteFailure>> start_files(
    std::shared_ptr<connect::Connection> connection) {
  using Kind = connect::RemoteFailure::Kind;
  // `no_room` marks a channel that the server refused. `note_failure` then keeps the connection,
  // because a later channel may succeed.
  auto failed = [](Kind kind, std::string_view what, const std::string& why, bool no_room = false) {
    return std::unexpected(connect::RemoteFailure{kind, std::string(what) + why, no_room});
  };
  auto channel = co_await connection->ssh().open_session();
  if (!channel)
    co_return failed(Kind::no_channel, "Could not open a channel: ", channel.error().with_causes(),
                     channel.error().kind == wire::ssh::Error::Kind::refused_channel);
  auto asked = co_await (*channel)->request_subsystem("sftp");
  if (asked) asked = co_await (*channel)->answered();
  if (!asked) co_return failed(Kind::refused, "The server offers no SFTP: ", asked.error().with_causes());
  auto client = co_await wire::sftp::Client::start(std::move(*channel));
  if (!client)
    co_return failed(Kind::refused, "Could not start SFTP: ", connect::why_no_sftp(client.error()));
  co_return with_connection(std::move(*client), std::move(connection));
}

}  // namespace

// Root access to files counts only together with some file access: `filesAsRoot` with
// `FileAccess::none` gives false.
Limits levels_of(const std::optional<EffectiveShare>& share) {
  auto levels = share ? Levels(*share) : Levels();
  return {levels.commands, levels.files, {levels.filesAsRoot && levels.files != FileAccess::none}};
}

// The returned pointer points to the client but owns the pair. The pair destroys its second member
// first, so the client lets go before the connection does.
SftpClient with_connection(SftpClient client, std::shared_ptr<connect::Connection> connection) {
  auto both = std::make_shared<std::pair<std::shared_ptr<connect::Connection>, SftpClient>>(
      std::move(connection), std::move(client));
  return {both, both->second.get()};
}

// One connection

AgentConnection::AgentConnection(const rt::Executor& back_end, connect::Connector& connector,
                                 connect::KnownHostsStore& known_hosts,
                                 std::shared_ptr<connect::Connection> connection,
                                 std::vector<std::string> teams)
    : back_end_(back_end),
      connector_(connector),
      known_hosts_(known_hosts),
      connection_(std::move(connection)),
      teams_(std::move(teams)),
      commands_(commands_at_once),
      programs_(back_end, connector, connection_, connect::Purpose::agent) {}

// Age matters only if the route goes through a team's hosts: such a connection is good after 299
// seconds and no longer after 300. Without teams, it stays good until it closes, gives up or is no
// longer current.
bool AgentConnection::is_good() const {
  return !ended_ && !gave_up_ && ssh().is_open() && connector_.is_current(*connection_) &&
         (teams_.empty() || Clock::now() - opened_ < team_route_lasts);
}

// The second `is_good` is needed because waiting for the response can take up to 3 seconds, in
// which the connection may have been ended or given up. A connection that isn't good is never
// asked for a response.
Task<bool> AgentConnection::is_alive() const {
  co_return is_good() && co_await ssh().responds(longest_silence) && is_good();
}

// Giving up is final for this connection: the flag is never cleared, so `prepare` opens another
// one for the next call.
void AgentConnection::note_failure(const connect::RemoteFailure& failure) {
  gave_up_ |= failure.kind == connect::RemoteFailure::Kind::no_channel && !failure.no_room;
}

// Runs once, even if the destructor follows an explicit call. It can't wait, so each goodbye runs
// on the executor for at most 5 seconds. The pointer is a parameter and not a capture, because the
// lambda itself is gone while its coroutine still runs.
void AgentConnection::end() {
  if (std::exchange(ended_, true)) return;
  programs_.close();
  auto connections = programs_.opened();
  connections.push_back(connection_);
  for (auto& connection : connections)
    rt::spawn(back_end_, [](std::shared_ptr<connect::Connection> connection) -> Task<> {
      co_await rt::within(goodbye_limit, connection->disconnect("Closed by vostel", "en"));
    }(std::move(connection)));
}

// The mutex makes a second caller wait and then find the client that the first one opened. After a
// failure the place stays empty, so the next call tries again.
Task<Result<SftpClient>> AgentConnection::open_files() {
  touch();
  auto lock = co_await files.taken.lock();
  if (files.client) co_return files.client;
  auto started = co_await programs_.run_at_once(start_files);
  if (!started) note_failure(started.error());
  co_return files.client = CO_TRY(std::move(started));
}

// Compares pointers, so a caller with an outdated client can't drop the newer one that has taken
// its place. The client must not be null, since null equals a channel that isn't open.
AgentConnection::FileChannel* AgentConnection::forget(const SftpClient& client) {
  for (auto* channel : {&files, &root_files})
    if (channel->client == client) {
      channel->client.reset();
      return channel;
    }
  return nullptr;
}

// All of them

Task<Result<std::shared_ptr<AgentConnection>>> AgentConnections::prepare(Agent agent, std::string host_id) {
  // The slot is held by its own pointer, because `replace` and `end` may erase the map's entry
  // while this call waits. The call then finishes on its slot, and later calls create a new one.
  auto& place = slots_[host_id];
  if (!place) place = std::make_shared<Slot>();
  auto slot = place;
  auto lock = co_await slot->preparing.lock();
  // `known` keeps the connection alive during the check. It also raises the use count, so `sweep`
  // leaves it alone.
  if (auto known = slot->connection; !known || !co_await known->is_alive()) {
    slot->connection.reset();
    slot->connection = CO_TRY(co_await open(std::move(agent), host_id));
    // Expired entries are removed whenever one is added, so the list doesn't grow with each
    // reconnection.
    std::erase_if(alive_, [](auto& entry) { return entry.second.expired(); });
    alive_.emplace_back(host_id, slot->connection);
  }
  slot->connection->touch();
  // The user may have just edited the host. The rights are those for its former server until pages say so.
  if (auto share = states_.rights.share_of(host_id);
      share && !is_same_server(share->label, slot->connection->server()))
    co_return fail("This server has just been changed in vostel. Try again.");
  co_return slot->connection;
}

Task<Result<std::shared_ptr<AgentConnection>>> AgentConnections::open(Agent agent, std::string host_id) {
  CO_TRY(states_.rights.check(agent));  // otherwise the window might respond for another account
  WindowRequest request{host_id, agent.name, levels_of(states_.rights.in_force(host_id))};
  connect::ConnectInput input{CO_TRY(
      co_await states_.window.ask<connect::PreparedHost>(prepare_host, std::move(request), window_limit))};
  input.hostEntryId = host_id;
  connect::UnattendedAsker asker(back_end_, states_.known_hosts, states_.settings, input,
                                 connect::KnownKeys::pinned);
  // Read before connecting, so these are the teams of the route as it was when the attempt began.
  auto teams = teams_of(host_id);
  auto connected = co_await states_.connector.open(std::move(input), connect::Purpose::agent, asker);
  if (!connected) {
    auto why = told(connected.error());
    if (asker.lacks_secret()) why += ". Use open_terminal, where the user can type it.";
    co_return fail(std::move(why));
  }
  co_return std::make_shared<AgentConnection>(back_end_, states_.connector, states_.known_hosts,
                                              std::move(*connected), std::move(teams));
}

// The set removes duplicates: a host of team A behind jump hosts of A and B gives A and B. If the
// jump chain can't be resolved, only the host's own team is returned.
std::vector<std::string> AgentConnections::teams_of(const std::string& host_id) const {
  std::set<std::string> teams;
  auto add = [&](const vault::SharedHost& host) {
    if (host && host->teamId) teams.insert(*host->teamId);
  };
  add(states_.hosts.find(host_id));
  if (auto hops = connect::resolve_jump_chain(states_.hosts.all(), host_id))
    for (auto& hop : *hops) add(hop.host);
  return {teams.begin(), teams.end()};
}

void AgentConnections::end(
    const std::function<bool(const std::string& host_id, const AgentConnection&)>& concerned) {
  for (auto& [host_id, known] : alive_) {
    auto connection = known.lock();
    if (!connection || !concerned(host_id, *connection)) continue;
    connection->end();
    // A replaced connection must not take its successor's slot with it, so the slot goes only if
    // it holds this very connection.
    if (auto slot = slots_.find(host_id); slot != slots_.end() && slot->second->connection == connection)
      slots_.erase(slot);
  }
  // Connections that are still being opened aren't closed here: their callers check the rights again.
  std::erase_if(slots_, [](auto& entry) { return !entry.second->connection; });
}

void AgentConnections::end_all() {
  end([](auto&, auto&) { return true; });
}

// A use count of 1 means that only the slot holds the connection, so resetting it destroys and
// thereby closes it. One in use stays, however long ago it was touched. The slot itself remains
// for the next call.
void AgentConnections::sweep() {
  for (auto& [host_id, slot] : slots_) {
    bool in_use = slot->connection.use_count() > 1;
    if (slot->connection && !in_use &&
        (!slot->connection->is_good() || slot->connection->idle_for(idle_limit)))
      slot->connection.reset();
  }
}

}  // namespace vostel::agents
