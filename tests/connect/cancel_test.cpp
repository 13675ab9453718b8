#include "sessions/terminal/terminal_commands.h"
#include "sessions/terminal/terminals.h"
#include "support/inetd.h"
#include "support/road.h"
#include "update/mandatory_gate.h"

namespace vostel::connect {
namespace {

using namespace sessions;

class Attempts : public Road {
 public:
  Attempts() { must(run(settings_file.change({{"sshHostKeyPolicy", "always"}}))); }
  /// Cancels what is connecting in a moment.
  void cancel_soon() {
    rt::spawn(back_end, [](ConnectionManager& connections) -> Task<> {
      co_await rt::sleep_for(100ms);
      must(connections.cancel_connection("c1"));
    }(connections));
  }
};

TEST_F(Attempts, AreCancelledWhereverTheyStand) {
  test::Inetd silent({"/bin/sleep", "60"});
  Sshd server({.authorized_keys = user_key()});
  add(host("silent", silent.port()));
  add(host("box", server.port()));
  auto began = std::chrono::steady_clock::now();

  cancel_soon();
  EXPECT_EQ(error_of(to("silent")), "Connection cancelled");
  answer = [&](auto&) {
    cancel_soon();
    return std::nullopt;
  };
  EXPECT_EQ(error_of(to("box")), "Connection cancelled");

  answer = [&](auto&) {
    server.freeze();  // so sign-in gets no answer
    cancel_soon();
    return true;
  };
  EXPECT_EQ(error_of(to("box")), "Connection cancelled");
  EXPECT_LT(std::chrono::steady_clock::now() - began, 2s);
  server.thaw();
  while (server.connections()) std::this_thread::sleep_for(10ms);
}

TEST_F(Attempts, AreCancelledWhileTheirKeyIsRead) {
  update::MandatoryGate updates(folder.path(), "1.0.0");
  SshSessionManager sessions(back_end);
  LogFolders folders(folder.path(), device_keys);
  SessionLogRegistry logs(back_end, {events, settings::Settings(settings_file), keys, folders});
  Terminals terminals(back_end, events, sessions, logs);
  auto share = [&](auto&... states) { (commands.share(states), ...); };
  share(updates, connector, connections, sessions, logs, terminals, keys);
  add_terminal_commands(commands);

  add(host("box", 1));
  auto parsing = vault.begin_parsing("user");
  cancel_soon();
  EXPECT_EQ(
      error_of("ssh_connect_with_vault_entry", {{"input", {{"hostEntryId", "box"}, {"connectionId", "c1"}}}}),
      "Connection cancelled");
}

TEST_F(Attempts, WithTheSameIdTakeTheOldOnesPlace) {
  auto old = connections.register_connection("c1");
  auto wait = run(connections.register_connection("c1").run([]() -> Task<bool> { co_return true; }()));
  EXPECT_TRUE(wait);
  EXPECT_FALSE(run(old.run([]() -> Task<bool> { co_return true; }())));
  EXPECT_EQ(connections.cancel_connection("c1").error().text, "Connection attempt not found: c1");
}

TEST_F(Attempts, TakeTheAnswerToTheOpenQuestionOnly) {
  auto attempt = connections.register_connection("c1");
  auto confirm = [&](std::optional<std::string> host, std::optional<std::string> question) {
    auto confirmed = connections.confirm_fingerprint("c1", host, question, true);
    return confirmed ? "" : confirmed.error().text;
  };
  auto ask = [&](std::function<void(const std::string&)> send) {
    return run(attempt.ask("h", std::move(send)));
  };
  std::string first, stale = "The fingerprint question for this host is no longer open";
  EXPECT_EQ(ask([&](auto& id) {
              first = id;
              EXPECT_EQ(confirm("other", {}), stale);
              EXPECT_EQ(confirm("h", {}), "");
              EXPECT_EQ(confirm("h", {}), "Fingerprint confirmation already sent or not available");
            }),
            ConnectionManager::Attempt::Answer::yes);
  // A second click on the first question's "yes" is no answer to the next one.
  EXPECT_EQ(ask([&](auto&) { EXPECT_EQ(confirm("h", first), stale); }),
            ConnectionManager::Attempt::Answer::none);
  EXPECT_EQ(confirm("h", {}), "Failed to send fingerprint confirmation: receiver dropped");
  EXPECT_EQ(confirm("h", {}), "Fingerprint confirmation already sent or not available");
}

TEST_F(Attempts, EndWithTheirAccount) {
  Sshd server({.authorized_keys = user_key()});
  add(host("box", server.port()));
  answer = [&](auto&) {
    rt::spawn(back_end, [](Road& road) -> Task<> { co_await road.keys.end_session(); }(*this));
    return std::nullopt;
  };
  EXPECT_EQ(error_of(to("box")), "Connection cancelled");
}

}  // namespace
}  // namespace vostel::connect
