// needs: wire/ssh wire/keys
//
// Without arguments: starts a server of its own, and compares vostel with OpenSSH's client. With --host H
// --port P --user U --key FILE [--kex K] [--cipher C]: measures against any server that has a shell.

#include <malloc.h>

#include "base/file.h"
#include "peer.h"
#include "rt/threads.h"
#include "support/must.h"
#include "wire/keys/key_file.h"
#include "wire/ssh/connection.h"

namespace vostel::bench {
namespace {

using namespace wire;
using namespace wire::ssh;
using test::must;

struct Target {
  std::string host = "127.0.0.1";
  uint16_t port = 22;
  std::string user = test::Sshd::user;
  std::optional<PrivateKey> key;
  ConnectionOptions options;
};

// Opens one connection and signs it in; each benchmark that calls this pays for its own handshake.
// `target.key` must be set, since it is dereferenced here: main stops without one, and
// measure_beside_openssh fills it in.
Task<std::unique_ptr<Connection>> connect(const Target& target) {
  auto connection = must(co_await Connection::connect(target.host, target.port, target.options));
  if (!must(co_await connection->sign_in(target.user, Key{*target.key})).signed_in)
    throw std::runtime_error("The server doesn't take the key");
  co_return connection;
}

// Has the server send `size` zero bytes and counts what comes. The transfer gets a channel of its
// own, so rest() can run it on a connection that already has a terminal open.
Task<> download(Connection& connection, uint64_t size) {
  auto channel = must(co_await connection.open_session());
  must(co_await channel->request_exec(fmt::format("head -c {} /dev/zero", size)));
  Bytes part(256 * 1024);
  uint64_t count = 0;
  // `more` starts at 1 just to enter the loop, and a read of 0 bytes ends it. A read brings at
  // most 256 KiB: 300 KiB could come as 256, 44 and 0.
  for (size_t more = 1; more > 0; count += more) more = must(co_await channel->read_some(part));
  if (count != size) throw std::runtime_error("Not everything arrived");
}

Task<> download(const Target& target) {
  auto connection = co_await connect(target);
  co_await download(*connection, transfer_size);
}

// The remote cat ends at the end of its input, so the word echoed after it shows that the server
// has read everything. The measured time therefore covers the whole way, not just the filling of
// buffers.
Task<> upload(const Target& target) {
  auto connection = co_await connect(target);
  auto channel = must(co_await connection->open_session());
  must(co_await channel->request_exec("cat >/dev/null && echo done"));
  const Bytes part(1 << 20);
  // Sends whole parts of 1 MiB, so a size of 2.5 MiB would send 3 MiB.
  for (uint64_t sent = 0; sent < transfer_size; sent += part.size()) must(co_await channel->write(part));
  // Without the end of input, cat would go on waiting and the read below would get no answer.
  co_await channel->finish_writing();
  std::array<uint8_t, 16> answer;
  // "done" and its line feed make 5 bytes.
  if (must(co_await channel->read_some(answer)) != 5) throw std::runtime_error("Not everything arrived");
}

/// How much memory an idle connection with an open terminal uses after it was busy.
Task<> rest(const Target& target) {
  using namespace std::chrono_literals;
  constexpr int count = 50;
  // Bytes that malloc has handed out: `uordblks` counts blocks within its arenas, `hblkhd` those
  // mapped on their own.
  auto in_use = [] {
    auto info = mallinfo2();
    return double(info.uordblks + info.hblkhd);
  };
  std::vector<std::unique_ptr<Connection>> connections;
  std::vector<std::unique_ptr<Channel>> channels;
  double before = 0;
  // Runs 51 times: the first connection sets the baseline, the other 50 cause the growth that is
  // divided by `count`. The vectors keep all of them open until the end.
  for (int i = 0; i <= count; ++i) {
    connections.push_back(co_await connect(target));
    channels.push_back(must(co_await connections.back()->open_session()));
    must(co_await channels.back()->request_pty({}));
    must(co_await channels.back()->request_shell());
    must(co_await channels.back()->answered());
    co_await download(*connections.back(), 8 << 20);
    // Just the first and the last round wait and measure. Waiting in the 49 between them would add
    // 147 seconds.
    if (i > 0 && i < count) continue;
    co_await rt::sleep_for(3s);
    if (i == 0) before = in_use();  // the first one also allocates what all share
  }
  // A growth of 5,120,000 bytes is 102,400 for each of the 50, printed as 100 KiB.
  fmt::print("ssh-resting-connection vostel {:.0f} KiB\n", (in_use() - before) / count / 1024);
}

void measure_beside_openssh() {
  test::Sshd server({.config = "MaxSessions 100"});
  test::TempFolder folder;
  Target target{.port = server.port(),
                .key = must(parse_private_key(as_text(must(read_file(server.key())))))};

  struct Case {
    const char *name, *cipher;
  };
  for (auto [name, cipher] : {Case{"aes256-gcm", "aes256-gcm@openssh.com"},
                              Case{"chacha20-poly1305", "chacha20-poly1305@openssh.com"}}) {
    // With a list of one there is nothing to choose: the connection uses this cipher or fails. The
    // setting outlasts the loop, so rest() runs with chacha20-poly1305.
    target.options.transport.algorithms.ciphers = {cipher};
    std::string ssh = openssh(server, "ssh", fmt::format("-c {} alice@127.0.0.1", cipher));
    // Both sides connect and sign in within the measured time: download(target) opens a new
    // connection, and the shell starts a new ssh process.
    print_processor_time(compare_speed(
        fmt::format("ssh-download-{}", name), transfer_size, [&] { rt::run(download(target)); }, "openssh",
        [&] { shell(fmt::format("{} 'head -c {} /dev/zero' >/dev/null", ssh, transfer_size)); }));
    print_processor_time(compare_speed(
        fmt::format("ssh-upload-{}", name), transfer_size, [&] { rt::run(upload(target)); }, "openssh",
        [&] { shell(fmt::format("{} 'cat >/dev/null' <{}", ssh, empty_file(folder).string())); }));
  }
  rt::run(rest(target));
}

void measure_against(Target target) {
  // Decimal megabytes: 1,000,000,000 bytes in 2 s are 500 MB/s.
  auto speed = [](const char* name, double time) {
    fmt::print("{} vostel {:.0f} MB/s\n", name, transfer_size / time / 1e6);
  };
  fmt::print("ssh-connect vostel {:.1f} ms\n",
             1000 * seconds([&] {
               // The lambda captures nothing and gets the target as an argument, so its coroutine
               // doesn't depend on the lambda object. The connection is dropped at once, within
               // the measured time.
               rt::run([](const Target& target) -> Task<> { co_await connect(target); }(target));
             }));
  speed("ssh-download", seconds([&] { rt::run(download(target)); }));
  speed("ssh-upload", seconds([&] { rt::run(upload(target)); }));
}

}  // namespace
}  // namespace vostel::bench

int main(int count, char** arguments) {
  using namespace vostel;
  using namespace vostel::bench;
  using test::must;
  if (count == 1) {
    measure_beside_openssh();
    return 0;
  }
  Target target;
  // Options come in pairs of name and value. A last name without a value is left out: with `--host
  // H --port`, count is 4, and the loop stops at i = 3.
  for (int i = 1; i + 1 < count; i += 2) {
    std::string name = arguments[i], value = arguments[i + 1];
    auto& algorithms = target.options.transport.algorithms;
    if (name == "--host") target.host = value;
    if (name == "--port") target.port = uint16_t(std::stoi(value));
    if (name == "--user") target.user = value;
    if (name == "--key") target.key = must(wire::parse_private_key(as_text(must(read_file(value)))));
    // Replaces the whole list, so no other key exchange is offered.
    if (name == "--kex") algorithms.key_exchanges = {value};
    if (name == "--cipher") algorithms.ciphers = {value};
  }
  if (!target.key) {
    fmt::print(stderr, "usage: {} [--host H --port P --user U --key FILE [--kex K] [--cipher C]]\n",
               arguments[0]);
    return 2;
  }
  measure_against(std::move(target));
}
