#pragma once

#include <gmock/gmock.h>

#include "base/file.h"
#include "rt/race.h"
#include "rt/threads.h"
#include "support/must.h"
#include "support/sshd.h"
#include "wire/keys/key_file.h"
#include "wire/ssh/connection.h"

namespace vostel::wire::ssh {

using namespace std::chrono_literals;
using test::must;
using test::Sshd;

inline PrivateKey read_key(const std::filesystem::path& path) {
  return must(parse_private_key(as_text(must(read_file(path)))));
}

inline Task<std::unique_ptr<Connection>> connect(uint16_t port, ConnectionOptions options = {}) {
  co_return must(co_await Connection::connect("127.0.0.1", port, std::move(options)));
}

inline Task<std::unique_ptr<Connection>> connect_and_sign_in(const Sshd& server,
                                                             ConnectionOptions options = {}) {
  auto connection = co_await connect(server.port(), std::move(options));
  EXPECT_TRUE(must(co_await connection->sign_in(Sshd::user, Key{read_key(server.key())})).signed_in);
  co_return connection;
}

/// Runs a test's body with a connection to a server of its own.
inline void with_connection(test::SshdOptions options, std::function<Task<>(Connection&, Sshd&)> body) {
  Sshd server(std::move(options));
  rt::run([](Sshd& server, auto& body) -> Task<> {
    auto connection = co_await connect_and_sign_in(server);
    co_await body(*connection, server);
  }(server, body));
}

/// Everything that a channel sends until its end.
struct Told {
  std::string output, error_output;
  std::optional<uint32_t> status;
  std::optional<ExitSignal> signal;
};

inline Task<Told> listen(Channel& channel) {
  Told told;
  for (;;) {
    auto event = must(co_await channel.next());
    if (auto* output = std::get_if<Output>(&event))
      (output->source == Output::standard ? told.output : told.error_output) += as_text(output->bytes);
    if (auto* exit = std::get_if<ExitStatus>(&event)) told.status = exit->code;
    if (auto* exit = std::get_if<ExitSignal>(&event)) told.signal = *exit;
    if (std::holds_alternative<ChannelClosed>(event)) co_return told;
  }
}

inline Task<Told> run_command(Connection& connection, std::string command) {
  auto channel = must(co_await connection.open_session());
  must(co_await channel->request_exec(std::move(command)));
  co_return co_await listen(*channel);
}

}  // namespace vostel::wire::ssh
