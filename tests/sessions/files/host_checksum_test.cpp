/*
 * Checks a SHA-256 that is computed over SSH while the file on the host is still being written.
 * Each test signs in to its own server, wraps the connection in a `ChecksumShell` and gives that
 * to a `HostChecksum`. The caller reports growth with `grown()` and ends with `finish()`, which
 * yields the checksum or nothing. `is_useless` then tells a shell that failed from a file that
 * could not be read.
 */
#include "sessions/files/host_checksum.h"

#include <gmock/gmock.h>

#include <fstream>

#include "base/file.h"
#include "rt/threads.h"
#include "support/must.h"
#include "support/sshd.h"
#include "wire/keys/key_file.h"

namespace vostel::sessions {
namespace {

using namespace std::chrono_literals;
using test::must;

struct Host {
  test::Sshd server;

  Task<std::shared_ptr<wire::ssh::Connection>> connect() {
    auto connection = must(co_await wire::ssh::Connection::connect("127.0.0.1", server.port()));
    auto key = must(wire::parse_private_key(std::string(as_text(must(read_file(server.key()))))));
    must(co_await connection->sign_in(test::Sshd::user, wire::ssh::Key{key}));
    co_return std::shared_ptr(std::move(connection));
  }
};

TEST(HostChecksum, ComputesTheChecksumOfAGrowingFile) {
  rt::run([]() -> Task<> {
    Host host;
    auto shell = std::make_shared<ChecksumShell>(co_await host.connect());
    auto strand = co_await rt::asio::this_coro::executor;
    // The space and the apostrophe would break a shell command that did not quote the path.
    std::string path = host.server.home() / "it's growing";
    std::ofstream file(path);
    HostChecksum checksum(strand, shell, path);
    std::string piece(20'000'000, 'x'), all;
    for (int i = 0; i < 4; ++i) {
      co_await rt::sleep_for(20ms);
      file << piece << std::flush;
      all += piece;
      // Growth is reported only after the flush, so the bytes counted are already in the file.
      co_await checksum.grown(all.size());
    }
    EXPECT_EQ(co_await checksum.finish(), crypto::sha256(as_bytes(all)));

    HostChecksum of_nothing(strand, shell, path + "?");
    EXPECT_EQ(co_await of_nothing.finish(), std::nullopt);
    EXPECT_FALSE(shell->is_useless);
  }());
}

TEST(HostChecksum, GivesUpSoonWhenTheShellHangs) {
  rt::run([]() -> Task<> {
    Host host{test::Sshd({.config = "ForceCommand sleep 90"})};
    auto shell = std::make_shared<ChecksumShell>(co_await host.connect());
    HostChecksum checksum(co_await rt::asio::this_coro::executor, shell, host.server.key());
    auto begun = std::chrono::steady_clock::now();
    EXPECT_EQ(co_await checksum.finish(), std::nullopt);
    // 60 s is less than the 90 s of sleep, so `finish()` must give up by itself, not wait for the
    // command to end.
    EXPECT_LT(std::chrono::steady_clock::now() - begun, 60s);
    EXPECT_TRUE(shell->is_useless);
  }());
}

}  // namespace
}  // namespace vostel::sessions
