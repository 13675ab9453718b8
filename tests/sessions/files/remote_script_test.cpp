// What a host's shell does for us.
#include <gmock/gmock.h>

#include <fstream>

#include "base/file.h"
#include "rt/threads.h"
#include "sessions/files/host_checksum.h"
#include "sessions/files/remote_script.h"
#include "support/must.h"
#include "support/sshd.h"
#include "wire/keys/key_file.h"

namespace vostel::sessions {
namespace {

using namespace std::chrono_literals;
using test::must;

// Runs scripts and checksums on a real SSH server and compares what comes back. Host owns that
// server and signs in with the key file it provides; the tests then hand the connection to
// run_script or HostChecksum inside rt::run, because these are coroutines. Host is declared first
// in a test, so the server outlives the connection to it.
struct Host {
  test::Sshd server;

  Task<std::shared_ptr<wire::ssh::Connection>> connect() {
    auto connection = must(co_await wire::ssh::Connection::connect("127.0.0.1", server.port()));
    auto key = must(wire::parse_private_key(std::string(as_text(must(read_file(server.key()))))));
    must(co_await connection->sign_in(test::Sshd::user, wire::ssh::Key{key}));
    co_return std::shared_ptr(std::move(connection));
  }
};

TEST(RemoteScript, PrintsWhatItPrints) {
  rt::run([]() -> Task<> {
    Host host;
    // The greeting must not show up in the result of a script, as the first expectation below
    // checks.
    std::ofstream(host.server.home() / ".bashrc") << "echo Welcome to this host\n";
    auto connection = co_await host.connect();
    auto run = [&](std::string script, ScriptLimits limits = {}) -> Task<std::string> {
      auto output = co_await run_script(*connection, std::move(script), limits);
      co_return output ? *output : output.error().text;
    };
    // Error output is part of the result, and exit status 3 doesn't turn it into a failure.
    EXPECT_EQ(co_await run("echo out; echo error >&2; exit 3"), "out\nerror\n");
    std::string value = "it's $HOME `id` \\ \n\"*\"";
    EXPECT_EQ(co_await run("printf %s " + must(posix_quote(value))), value);
    // The limit is inclusive: 5 bytes pass with a limit of 5.
    EXPECT_EQ(co_await run("printf 12345", {.output = 5}), "12345");
    EXPECT_EQ(co_await run("head -c 3000 /dev/zero", {.output = 2048}),
              "The remote command printed more than 2 KiB and was stopped.");
    EXPECT_EQ(co_await run("sleep 9", {.time = 1s}),
              "The remote command did not finish within 1 seconds and was stopped.");
  }());
  // The length is given because the literal would otherwise end at its zero byte.
  EXPECT_FALSE(posix_quote(std::string_view("a\0b", 3)));
}

TEST(RemoteScript, SummariesAreShort) {
  std::pair<std::string, std::string> cases[] = {
      {"", ""},
      {"\n\n  sorry\r\n---\n", "sorry"},
      {"one\ntwo\n", "one two"},
      {"first\nsecond\x1b[1m\nthird\n", "first … third"},
      {std::string(400, 'x'), std::string(300, 'x') + "…"},
  };
  for (auto& [output, summary] : cases) EXPECT_EQ(summarize_program_output(output), summary);
}

TEST(HostChecksum, KnowsAFileThatGrows) {
  rt::run([]() -> Task<> {
    Host host;
    auto connection = co_await host.connect();
    auto strand = co_await rt::asio::this_coro::executor;
    std::string path = host.server.home() / "it's growing";
    std::ofstream file(path);
    HostChecksum checksum(strand, connection, path);
    // Four pieces make 80 MB. grown() takes the total so far, and the flush before it puts those
    // bytes where the host can read them.
    std::string piece(20'000'000, 'x'), all;
    for (int i = 0; i < 4; ++i) {
      co_await rt::sleep_for(20ms);
      file << piece << std::flush;
      all += piece;
      co_await checksum.grown(all.size());
    }
    EXPECT_EQ(co_await checksum.finish(), crypto::sha256(as_bytes(all)));

    // No such file exists, which has to give no checksum rather than that of empty input.
    HostChecksum of_nothing(strand, connection, path + "?");
    EXPECT_EQ(co_await of_nothing.finish(), std::nullopt);
  }());
}

}  // namespace
}  // namespace vostel::sessions
