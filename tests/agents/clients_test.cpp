/*
 * Runs clients.mjs, embedded at compile time, under Node against the bridge program and a test SSH
 * server, and checks that exactly three lines were printed.
 */
#include <gtest/gtest.h>

#include "support/reserved_port.h"
#include "support/sshd.h"

namespace vostel::agents {
namespace {

// Has no terminating null, so its size must be passed along.
constexpr char script[] = {
#embed "clients.mjs"
};

TEST(McpClients, OfBothGenerationsRunToolsAcrossARestart) {
  test::Sshd server;
  test::TempFolder folder;
  test::ReservedPort port;
  auto told =
      test::run_program({"env", "-C", VOSTEL_SOURCE_DIR, "node", "--input-type=module", "-e",
                         std::string(script, sizeof script), "--", VOSTEL_BRIDGE, folder.path().string(),
                         std::to_string(server.port()), server.key().string(), std::to_string(port)});
  EXPECT_EQ(std::ranges::count(told, '\n'), 3) << told;
}

}  // namespace
}  // namespace vostel::agents
