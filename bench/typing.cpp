// needs: wire/sftp wire/ssh wire/keys
//
// The delay of a key's echo in a terminal during a file transfer on the same connection, compared with an
// idle connection: 10 Mbit/s, with a round trip of 20 ms.

#include <boost/asio/experimental/awaitable_operators.hpp>

#include "base/file.h"
#include "distant_port.h"
#include "peer.h"
#include "support/must.h"
#include "wire/keys/key_file.h"
#include "wire/sftp/client.h"
#include "wire/ssh/connection.h"

namespace vostel::bench {
namespace {

using namespace wire;
using namespace std::chrono_literals;
using test::must;

constexpr size_t buffer_size = 128 * 1024;

Task<> upload(sftp::Client& client) {
  auto file = must(co_await client.open_writer("/dev/null", sftp::Write::replace));
  Bytes buffer(buffer_size);
  while (true) must(co_await file.write(buffer));
}

Task<> download(sftp::Client& client) {
  auto file = must(co_await client.open_reader("/dev/zero"));
  Bytes buffer(buffer_size);
  while (true) must(co_await file.read(buffer));
}

/// The median time until a key's echo arrives, in milliseconds.
Task<double> echo(ssh::Channel& terminal) {
  co_await rt::sleep_for(2s);  // lets the transfer reach its full speed
  std::vector<double> times;
  uint8_t key[1]{'x'};
  for (int i = 0; i < 50; ++i) {
    auto begin = std::chrono::steady_clock::now();
    must(co_await terminal.write(key));
    must(co_await terminal.read_some(key));
    times.push_back(
        std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - begin).count());
    co_await rt::sleep_for(20ms);
  }
  std::ranges::nth_element(times, times.begin() + 25);
  co_return times[25];
}

Task<> measure(uint16_t port, std::string key) {
  auto connection = must(co_await ssh::Connection::connect("127.0.0.1", port));
  must(co_await connection->sign_in(test::Sshd::user, ssh::Key{must(parse_private_key(key))}));
  auto terminal = must(co_await connection->open_session());
  must(co_await terminal->request_exec("cat"));
  auto channel = must(co_await connection->open_session());
  must(co_await channel->request_subsystem("sftp"));
  auto client = must(co_await sftp::Client::start(std::move(channel), {.light_load = true}));

  double alone = co_await echo(*terminal);
  using namespace rt::asio::experimental::awaitable_operators;
  for (auto& [name, transfer] : {std::pair{"upload", &upload}, {"download", &download}}) {
    double beside = std::get<1>(co_await (transfer(*client) || echo(*terminal)));
    fmt::print("typing-beside-{} vostel {:.0f} ms alone {:.0f} ms ratio {:.2f}\n", name, beside, alone,
               alone / beside);
  }
}

}  // namespace
}  // namespace vostel::bench

int main() {
  using namespace vostel;
  test::Sshd server;
  bench::DistantPort line(server.port(), std::chrono::milliseconds(10), 1'250'000);
  rt::run(bench::measure(line.port(), std::string(as_text(test::must(read_file(server.key()))))));
}
