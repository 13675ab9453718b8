#include "sessions/forwards/tunnel.h"

#include "base/log.h"
#include "sessions/forwards/carry.h"
#include "sessions/forwards/forward_errors.h"

namespace vostel::sessions {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using rt::asio::ip::tcp;

constexpr Log log{"vostel_lib::ssh::tunnel"};

/// How long a program waits for a connection to the host, and then for the host to connect to the target.
constexpr auto connection_limit = 15s, channel_limit = 30s;

}  // namespace

Tunnel::Tunnel(LastingConnection::States states, LastingConnection::Pace pace, std::string id,
               std::function<void()> changed)
    : host_id(std::move(id)),
      connection(states, pace, changed),
      scope_(states.scope),
      changed_(std::move(changed)),
      closed_(states.scope.back_end()) {}

void Tunnel::add(std::shared_ptr<Forward> forward) {
  forwards_.push_back(forward);
  for (size_t at = 0; at < forward->listeners.size(); ++at) scope_.spawn(listen(forward, at));
}

size_t Tunnel::stop_if(const std::function<bool(const Forward&)>& condition) {
  return std::erase_if(forwards_, [&](auto& forward) {
    if (!condition(*forward)) return false;
    forward->stop();
    return true;
  });
}

void Tunnel::close() {
  Session::close();
  stop_if([](auto&) { return true; });
  closed_.cancel();
}

Task<> Tunnel::listen(std::shared_ptr<Forward> forward, size_t listener) {
  auto self = shared_from_this();
  for (;;) {
    auto local = co_await accept(forward->listeners[listener]);
    if (forward->stopped.cancelled()) co_return;
    if (local) {
      scope_.spawn(serve(forward, std::move(*local)));
      continue;
    }
    log.warn("[Tunnel] Could not accept a connection on port {}: {}", forward->spec.localPort,
             local.error().message());
    co_await rt::sleep_for(100ms);
  }
}

Task<> Tunnel::serve(std::shared_ptr<Forward> forward, tcp::socket local) {
  auto self = shared_from_this();
  std::shared_ptr<connect::Connection> used;
  auto serving = [&used](Tunnel& tunnel, Forward& forward, tcp::socket local) -> Task<> {
    auto channel = co_await tunnel.open_channel(forward, local, used);
    if (!channel) co_return;
    auto executor = channel->executor();
    tcp::socket moved(executor, local.local_endpoint().protocol(), local.release());
    co_await rt::unless(tunnel.connection.leads_elsewhere(used),
                        rt::on(executor, carry(std::move(moved), std::move(channel))));
  };
  co_await forward->stopped.run(serving(*this, *forward, std::move(local)));
  // The tunnel may have a newer connection by now, and this may be the old one's last user.
  if (used) (void)co_await leave(std::move(used));
}

/// Returns null if no channel can be opened.
Task<std::unique_ptr<wire::ssh::Channel>> Tunnel::open_channel(Forward& forward, const tcp::socket& local,
                                                               std::shared_ptr<connect::Connection>& used) {
  auto& spec = forward.spec;
  boost::system::error_code gone;
  auto program = local.remote_endpoint(gone);
  if (gone) co_return nullptr;
  auto until = Clock::now() + connection_limit;
  for (;;) {
    used = (co_await rt::within(until - Clock::now(), connection.wait())).value_or(nullptr);
    if (!used) co_return nullptr;
    auto& ssh = used->ssh();
    auto opening =
        ssh.open_tcp(spec.targetHost, spec.targetPort, program.address().to_string(), program.port());
    auto answered = co_await rt::unless(connection.replace_when_silent(used),
                                        rt::within(channel_limit, std::move(opening)));
    if (!answered && Clock::now() < until) continue;
    auto channel = std::move(answered).value_or(std::nullopt);
    if (channel && *channel) {
      note(forward, {});
      co_return std::move(**channel);
    }
    // The connection was dead. No data has been sent yet, so another connection can be tried.
    if (!ssh.is_open() && Clock::now() < until) continue;
    auto target = vault::address_text(spec.targetHost, spec.targetPort);
    note(forward,
         channel ? describe_channel_open_error(channel->error(), target)
                 : fmt::format("The server did not answer in time when asked to connect to {}.", target));
    co_return nullptr;
  }
}

void Tunnel::note(Forward& forward, std::optional<std::string> error) {
  if (error) log.info("[Tunnel] Port {} of host {}: {}", forward.spec.localPort, host_id, *error);
  if (std::exchange(forward.error, error) != error) changed_();
}

}  // namespace vostel::sessions
