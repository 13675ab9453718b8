// needs: test_backend
//
// Terminals through the whole back end, up to the events for a page, compared with OpenSSH's client: the
// speed of a host's output, the delay of a key's echo, and the memory of an idle terminal.

#include <malloc.h>
#include <spdlog/spdlog.h>

#include <algorithm>

#include "base/file.h"
#include "peer.h"
#include "rt/threads.h"
#include "support/must.h"
#include "support/process_stream.h"
#include "support/terminal_page.h"
#include "wire/keys/key_file.h"
#include "wire/ssh/connection.h"

namespace vostel::bench {
namespace {

using test::must;

constexpr uint64_t output_size = 200'000'000;

std::string session_id() {
  static int last = 0;
  return "s" + std::to_string(++last);
}

/// Opens a terminal and reads its output until it ends, like a page that draws without delay.
void read_all(test::TerminalPage& page) {
  auto session = session_id();
  page.connect(session);
  for (uint64_t received = 0; received < output_size;) {
    auto event = page.backend.next_event("ssh-data-" + session);
    size_t size = std::get<Bytes>(event.payload).size();
    page.backend.begin("ssh_ack_output", {{"sessionId", session}, {"bytes", size}});
    received += size;
  }
  page.end_of(session);
}

/// The server runs `command` with a file of zeros in each session.
void measure_output(const std::string& name, const std::string& config, const std::string& command,
                    const std::string& ssh_option) {
  test::TempFolder folder;
  test::TerminalPage page(
      fmt::format("{}ForceCommand {} {}", config, command, empty_file(folder, output_size).string()));
  std::string ssh = openssh(page.server, "ssh", ssh_option) + "alice@127.0.0.1 cat >/dev/null </dev/null";
  compare_speed(name, output_size, [&] { read_all(page); }, "openssh", [&] { shell(ssh); }, 5);
}

/// The median time until a key's echo arrives.
Task<double> median_ms(std::function<Task<>()> press_key) {
  using Clock = std::chrono::steady_clock;
  std::vector<double> times;
  for (int i = 0; i < 2000; ++i) {
    auto begin = Clock::now();
    co_await press_key();
    times.push_back(std::chrono::duration<double, std::milli>(Clock::now() - begin).count());
  }
  std::ranges::sort(times);
  co_return times[times.size() / 2];
}

Task<> read_until(wire::ByteStream& stream, std::string_view end) {
  std::array<uint8_t, 4096> part;
  for (std::string text; !text.contains(end);)
    text += as_text(ByteView(part).first(must(co_await stream.read_some(part))));
}

/// The same for any connection to a terminal.
Task<double> median_ms(wire::ByteStream& terminal) {
  co_await read_until(terminal, "ready\r\n");
  co_return co_await median_ms([&]() -> Task<> {
    must(co_await terminal.write(as_bytes("x")));
    co_await read_until(terminal, "x");
  });
}

Task<double> measure_bare_connection(const test::Sshd& server) {
  auto connection = must(co_await wire::ssh::Connection::connect("127.0.0.1", server.port()));
  auto key = must(wire::parse_private_key(as_text(must(read_file(server.key())))));
  must(co_await connection->sign_in(test::Sshd::user, wire::ssh::Key{key}));
  auto channel = must(co_await connection->open_session());
  must(co_await channel->request_pty({}));
  must(co_await channel->request_shell());
  co_return co_await median_ms(*channel);
}

/// The terminal driver itself echoes, so that no program on the host is measured.
void measure_echo() {
  test::TerminalPage page("ForceCommand stty -icanon && echo ready && sleep 1000");
  page.connect("echo");
  page.read_until("echo", "ready\r\n");
  double ours = rt::run(median_ms([&]() -> Task<> {
    page.type("echo", "x");
    page.read_until("echo", "x");
    co_return;
  }));
  std::string ssh = openssh(page.server, "exec ssh", "-tt") + "alice@127.0.0.1 2>/dev/null";
  test::ProcessStream client({"/bin/sh", "-c", ssh});
  double theirs = rt::run(median_ms(client));
  double bare = rt::run(measure_bare_connection(page.server));
  fmt::print("terminal-echo vostel {:.3f} ms openssh {:.3f} ms ratio {:.2f}\n", ours, theirs, theirs / ours);
  fmt::print("terminal-echo-above-round-trip vostel {:.3f} ms\n", ours - bare);
}

void measure_memory() {
  constexpr int count = 200;
  test::TerminalPage page("ForceCommand echo ready && exec sleep 1000");
  auto in_use = [] {
    std::this_thread::sleep_for(std::chrono::seconds(3));
    auto info = mallinfo2();
    return double(info.uordblks + info.hblkhd);
  };
  auto open = [&] {
    auto session = session_id();
    page.connect(session);
    page.read_until(session, "ready");
  };
  open();  // allocates what all terminals share
  double before = in_use();
  for (int i = 0; i < count; ++i) open();
  fmt::print("terminal-idle-memory vostel {:.0f} KiB\n", (in_use() - before) / count / 1024);
}

}  // namespace
}  // namespace vostel::bench

int main() {
  using namespace vostel::bench;
  spdlog::set_level(spdlog::level::warn);
  measure_output("terminal-output", "PermitTTY no\n", "cat", "");
  measure_output("terminal-output-tty", "", "stty raw && cat", "-tt");
  measure_echo();
  measure_memory();
}
