/*
 * Keeps and ends a chain of SSH connections in which each one runs through those before it and the
 * host's own is last. Everything is therefore taken down from the back: by the destructor, by
 * disconnect() and by close_jump_sessions(). Shared users go through leave(), which calls
 * disconnect() for the last of them only.
 */
#include "connect/connection.h"

#include <ranges>

#include "base/log.h"

namespace vostel::connect {
namespace {

constexpr Log log{"vostel_lib::ssh::connection"}, jump_log{"vostel_lib::ssh::jump"};

}  // namespace

bool is_tolerant(const wire::ssh::Connection& server) {
  auto& name = server.server_identification();
  return name.contains("OpenSSH") || name.contains("dropbear") || name.contains("Tailscale");
}

// A vector doesn't promise the order in which it destroys its elements, so they are popped one by
// one, tunnelled connections before their carriers.
Connection::~Connection() {
  while (!connections_.empty()) connections_.pop_back();
}

Task<Result<bool>> Connection::key_is_confirmed(KnownHostsStore& known_hosts) const {
  if (key_is_confirmed_) co_return true;
  auto known = CO_TRY(co_await known_hosts.load());
  co_return known.is_confirmed(server_, server_.key);
}

Task<Result<void>> Connection::confirm_key(KnownHostsStore& known_hosts) {
  // Set before saving, so the confirmation holds for this connection even if the store can't keep
  // it.
  key_is_confirmed_ = true;
  auto confirm = [server = server_](KnownHosts& known) {
    // The host may have got another key since this connection was opened.
    auto* pin = known.pin(server, server.key);
    return (!pin || pin->fingerprint == server.key) && known.pin_confirmed(server);
  };
  auto kept = co_await known_hosts.change(std::move(confirm));
  using Kind = KnownHostsStore::ChangeError::Kind;
  if (!kept && kept.error().kind == Kind::account_changed) co_return fail(std::move(kept.error().text));
  co_return Result<void>();
}

Task<Result<void>> Connection::disconnect(std::string text, std::string language) {
  // Closes the connection even if this task is cancelled.
  struct Close {
    wire::ssh::Connection& connection;
    ~Close() { connection.close(); }
  } on_leaving{ssh()};
  // stay_ itself accounts for one use. 600 looks of 10 ms make 6 seconds.
  for (int looks = 0; stay_.use_count() > 1 && looks < 600; ++looks)
    co_await rt::sleep_for(std::chrono::milliseconds(10));
  auto taken = co_await ssh().disconnect(std::move(text), std::move(language));
  co_await close_jump_sessions(std::span(connections_).first(connections_.size() - 1));
  if (taken) co_return Result<void>();
  if (taken.error().kind != wire::ssh::Error::Kind::timed_out)
    co_return fail("Failed to disconnect SSH session", taken.error().with_causes());
  log.warn("[SSH] The host did not take the disconnect within 5s; closed on this side");
  co_return Result<void>();
}

Task<Result<void>> leave(std::shared_ptr<Connection> connection) {
  // The parameter is one use, so callers must move their pointer in: a copy they kept would count
  // as another user.
  if (connection.use_count() > 1) co_return Result<void>();
  co_return co_await connection->disconnect();
}

Task<> close_jump_sessions(std::span<const std::unique_ptr<wire::ssh::Connection>> connections) {
  if (!connections.empty()) jump_log.info("[SSH] Closing {} jump host session(s)", connections.size());
  for (auto& connection : connections | std::views::reverse) (void)co_await connection->disconnect("", "en");
}

}  // namespace vostel::connect
