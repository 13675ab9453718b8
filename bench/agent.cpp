// needs: test_backend
//
// How long an agent waits for a command that does nothing, on an open connection: through vostel, and through
// OpenSSH's client with a shared master connection, which agents with a shell use.

#include <spdlog/spdlog.h>

#include <algorithm>

#include "peer.h"
#include "support/agent_page.h"

namespace vostel::bench {
namespace {

constexpr int rounds = 300;

double median_ms(std::vector<double> times) {
  std::ranges::sort(times);
  return times[times.size() / 2] * 1000;
}

void measure() {
  test::AgentPage page;
  json::object nothing{{"server", "box"}, {"command", "true"}};
  page.connect_and_call("run_command", nothing);
  test::AgentPage::HttpLine line(page.port);
  auto message = json::serialize(json::object{{"jsonrpc", "2.0"},
                                              {"id", 1},
                                              {"method", "tools/call"},
                                              {"params", {{"name", "run_command"}, {"arguments", nothing}}}});

  auto master = page.server.home() / "master";
  auto ssh = openssh(page.server, "ssh", "-o ControlPath=" + master.string());
  shell(ssh + "-o ControlMaster=yes -fN alice@127.0.0.1");
  std::vector<double> ours, theirs;
  for (int i = 0; i < rounds; ++i) {
    ours.push_back(seconds([&] {
      if (!line.post(page.token, message).body().contains("exit_code: 0"))
        throw std::runtime_error("no result");
    }));
    theirs.push_back(seconds([&] { shell("exec " + ssh + "alice@127.0.0.1 true"); }));
  }
  shell(ssh + "-O exit alice@127.0.0.1 2>/dev/null");
  double vostel = median_ms(std::move(ours)), openssh = median_ms(std::move(theirs));
  fmt::print("agent-command vostel {:.2f} ms openssh {:.2f} ms ratio {:.2f}\n", vostel, openssh,
             openssh / vostel);
}

}  // namespace
}  // namespace vostel::bench

int main() {
  spdlog::set_level(spdlog::level::warn);
  vostel::bench::measure();
}
