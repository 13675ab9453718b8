/*
 * Checks the limits of OutputHistory and that SshSessionManager closes its sessions when their
 * account goes. Two servers take part: one is frozen, and the other has to lose its connections
 * quickly all the same.
 */
#include "sessions/terminal/session.h"
#include "support/road.h"

namespace vostel::sessions {
namespace {

using namespace connect;

TEST(OutputHistory, KeepsTheNewest) {
  OutputHistory history;
  // This pushes one chunk more than the limit, so chunk 0 is dropped and chunk 1 comes first.
  for (size_t i = 0; i <= OutputHistory::most_chunks; ++i) history.push({uint8_t(i)});
  EXPECT_EQ(history.chunks().size(), OutputHistory::most_chunks);
  EXPECT_EQ(history.chunks().front(), Bytes{1});
  history.push(Bytes(OutputHistory::most_bytes + 1));
  EXPECT_EQ(history.chunks().size(), 1);
  history.push({7});
  EXPECT_THAT(history.chunks(), ElementsAre(Bytes{7}));
}

class Sessions : public Road {
 public:
  std::shared_ptr<SshSession> open(std::string host) {
    auto open = [](Road& road, std::string host) -> Task<std::shared_ptr<SshSession>> {
      auto connected = must(co_await road.connect(to(std::move(host))));
      auto shell = must(co_await open_pty_shell(connected.connection()));
      co_return std::make_shared<SshSession>(road.back_end, std::move(connected), std::move(shell));
    };
    return run(open(*this, std::move(host)));
  }
  SshSessionManager sessions{back_end};
};

/// One that doesn't answer any more holds up nobody.
TEST_F(Sessions, EndTogetherWithTheirAccount) {
  Sshd silent({.authorized_keys = user_key()}), server({.authorized_keys = user_key()});
  add(host("silent", silent.port()));
  add(host("box", server.port()));
  auto kept = open("silent");
  must(sessions.add_session_for_owner(0, "s1", kept));
  must(sessions.add_session_for_owner(0, "s2", open("box")));
  auto spare = open("box");
  EXPECT_EQ(sessions.add_session_for_owner(0, "s2", spare).error().text, "SSH session 's2' is already open.");
  // The manager refused this session and so doesn't close it. Left open, it would keep the count
  // of connections below from reaching 0.
  must(run(disconnect_session(spare)));

  silent.freeze();
  sessions.clear(1);
  EXPECT_EQ(sessions.size(), 0);
  // Clearing made 1 the current owner, so a session that was still connecting for owner 0 is
  // turned away.
  EXPECT_FALSE(sessions.add_session_for_owner(0, "s1", kept));
  auto began = std::chrono::steady_clock::now();
  // Only the server that still answers is counted, as the frozen one can't notice that a
  // connection ends.
  while (server.connections())
    run([]() -> Task<bool> {
      co_await rt::sleep_for(10ms);
      co_return true;
    }());
  EXPECT_LT(std::chrono::steady_clock::now() - began, 2s);
}

}  // namespace
}  // namespace vostel::sessions
