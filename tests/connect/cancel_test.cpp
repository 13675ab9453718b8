/*
 * Interrupts connection attempts at different moments and checks that each ends promptly with the
 * right error and leaves no connection behind. Some tests run whole attempts against local
 * servers, where the answer callback acts while the host key question is open. Others register
 * attempts directly and give them small tasks, which tests the bookkeeping of ids, results and
 * questions without a server.
 */
#include "support/inetd.h"
#include "support/road.h"

namespace vostel::connect {
namespace {

class Attempts : public Road {
 public:
  // With this policy the host key question is asked, which gives the tests a known point at which
  // to interrupt.
  Attempts() { must(run(settings_file.change({{"sshHostKeyPolicy", "always"}}))); }
  /// Cancels the running attempt a moment later.
  void cancel_soon() {
    // The manager is passed as an argument because a coroutine keeps its parameters, while
    // captures would be gone with the lambda at the end of this statement.
    rt::spawn(back_end, [](ConnectionManager& attempts) -> Task<> {
      co_await rt::sleep_for(100ms);
      must(attempts.cancel_connection("c1"));
    }(attempts()));
  }
};

TEST_F(Attempts, CanBeCancelledAtEveryStep) {
  // The program sends nothing for a minute, so the attempt hangs while it waits for the server's
  // first bytes.
  test::Inetd silent({"/bin/sleep", "60"});
  Sshd server({.authorized_keys = user_key()});
  add(host("silent", silent.port()));
  add(host("box", server.port()));
  auto began = std::chrono::steady_clock::now();

  cancel_soon();
  EXPECT_EQ(error_of(to("silent")), "Connection cancelled");
  // Returning no answer leaves the question open, so the cancel arrives while the attempt waits
  // for the user.
  answer = [&](auto&) {
    cancel_soon();
    return std::nullopt;
  };
  EXPECT_EQ(error_of(to("box")), "Connection cancelled");

  answer = [&](auto&) {
    server.freeze();  // so that sign-in gets no response
    cancel_soon();
    return true;
  };
  EXPECT_EQ(error_of(to("box")), "Connection cancelled");
  // Three cancels after 100 ms each take well under a second. Waiting for the silent server to end
  // would take 60.
  EXPECT_LT(std::chrono::steady_clock::now() - began, 10s);
  // The server has to run again before it can notice that its clients have left.
  server.thaw();
  while (server.connections()) std::this_thread::sleep_for(10ms);
}

/// A key derivation can't be stopped, but a cancelled attempt must not wait for it.
TEST_F(Attempts, CanBeCancelledWhileTheirKeyIsRead) {
  Sshd server({.authorized_keys = add_locked_key("slow", 2000)});
  auto box = host("box", server.port());
  box.sshKeyId = "slow";
  add(box);
  answer = [](auto&) { return true; };
  // Cancels only after the event shows that the derivation has begun. An earlier cancel would not
  // test this case.
  rt::spawn(back_end, [](Attempts& test) -> Task<> {
    while (test.take("ssh-key-decrypt-start").empty()) co_await rt::sleep_for(1ms);
    must(test.attempts().cancel_connection("c1"));
  }(*this));
  EXPECT_EQ(error_of(to("box")), "Connection cancelled");
  EXPECT_FALSE(vault().parsed_key("slow")) << "waited for the derivation";
  // The derivation continues, so that the next attempt has the key.
  while (!vault().parsed_key("slow")) context.run_one();
}

/// If the server disconnects, the question about its key is obsolete.
TEST_F(Attempts, FailWhenTheServerDisconnectsDuringAQuestion) {
  // sshd drops a client that has not signed in after one second, here while the question is still
  // open.
  Sshd server({.config = "LoginGraceTime 1", .authorized_keys = user_key()});
  add(host("box", server.port()));
  EXPECT_THAT(error_of(to("box")),
              HasSubstr("The server closed the connection before its host key was trusted: "));
  // The attempt has ended, so a late answer finds nothing to confirm.
  EXPECT_EQ(attempts().confirm_fingerprint("c1", {}, {}, true).error().text, "Connection not found: c1");
}

/// After a successful cancel there must be no connection, even if the task had already ended.
TEST_F(Attempts, CanBeCancelledUntilTheirResultIsReturned) {
  auto attempt = attempts().register_connection(to("box"), "s1");
  // The task cancels its own attempt and still returns true, so the cancel succeeds just before
  // the result is handed over. The result must be false all the same.
  auto made = attempt->run([](ConnectionManager& attempts, std::string id) -> Task<bool> {
    must(attempts.cancel_connection(id));
    co_return true;
  }(attempts(), attempt->id()));
  EXPECT_FALSE(run(std::move(made)));
}

TEST_F(Attempts, AreReplacedByNewOnesWithTheSameId) {
  auto input = to("box");
  input.connectionId = "c1";
  auto old = attempts().register_connection(input, "s1");
  auto wait = run(attempts().register_connection(input, "s1")->run([]() -> Task<bool> { co_return true; }()));
  EXPECT_TRUE(wait);
  // The second registration took over the id, so the old attempt yields false although its task
  // succeeds.
  EXPECT_FALSE(run(old->run([]() -> Task<bool> { co_return true; }())));
  // The new attempt has finished, which frees the id.
  EXPECT_EQ(attempts().cancel_connection("c1").error().text, "Connection attempt not found: c1");
}

TEST_F(Attempts, AcceptAnswersOnlyToTheOpenQuestion) {
  auto input = to("box");
  input.connectionId = "c1";
  auto attempt = attempts().register_connection(input, "s1");
  // Both the host and the question id are optional, and a given one must match the open question.
  // Returns an empty text on success.
  auto confirm = [&](std::optional<std::string> host, std::optional<std::string> question) {
    auto confirmed = attempts().confirm_fingerprint("c1", host, question, true);
    return confirmed ? "" : confirmed.error().text;
  };
  // Runs send with the new question's id, then waits at most 100 ms. No answer in that time gives
  // nullopt.
  auto ask = [&](std::function<void(const std::string&)> send) {
    return run(rt::within(100ms, attempt->ask("h", std::move(send))));
  };
  std::string first, stale = "The fingerprint question for this host is no longer open";
  EXPECT_EQ(ask([&](auto& id) {
              first = id;
              EXPECT_EQ(confirm("other", {}), stale);
              EXPECT_EQ(confirm("h", {}), "");
              EXPECT_EQ(confirm("h", {}), "Fingerprint confirmation already sent or not available");
            }),
            true);
  // A second click on the first question's "yes" must not answer the next question.
  EXPECT_EQ(ask([&](auto&) { EXPECT_EQ(confirm("h", first), stale); }), std::nullopt);
  // The question above timed out, but its sending end is still there. The first late answer uses
  // it up and finds no receiver, and the second finds nothing to send to.
  EXPECT_EQ(confirm("h", {}), "Failed to send fingerprint confirmation: receiver dropped");
  EXPECT_EQ(confirm("h", {}), "Fingerprint confirmation already sent or not available");
}

TEST_F(Attempts, AreCancelledWhenTheAccountIsSignedOut) {
  Sshd server({.authorized_keys = user_key()});
  add(host("box", server.port()));
  answer = [&](auto&) {
    // Ends the session from a task of its own, while the attempt is waiting for the answer.
    rt::spawn(back_end, [](Road& road) -> Task<> {
      road.keys.end_session();
      co_return;
    }(*this));
    return std::nullopt;
  };
  EXPECT_EQ(error_of(to("box")), "Connection cancelled");
}

}  // namespace
}  // namespace vostel::connect
