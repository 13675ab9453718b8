/*
 * Tests WebSocket against a test server that reacts to certain words, such as "ping" or "bye".
 * Each test opens its sockets through the fixture's client, and say() turns an answer or the end
 * of the connection into one text to compare.
 */
#include "wire/web/web_socket.h"

#include <gtest/gtest.h>

#include "rt/threads.h"
#include "support/must.h"
#include "support/web_socket_server.h"

namespace vostel::wire::web {
namespace {

using namespace std::chrono_literals;

class WebSockets : public testing::Test {
 protected:
  Task<std::unique_ptr<WebSocket>> open(WebSocket::Limits limits = {}) {
    co_return test::must(
        co_await WebSocket::open(client, server.url(), {{"Authorization", "Bearer token"}}, limits));
  }

  /// Sends a text, and returns the server's answer or how the connection ended.
  Task<std::string> say(WebSocket& socket, std::string text) {
    socket.send(std::move(text));
    auto answer = co_await socket.receive();
    co_return answer ? *answer : fmt::format("{} {}", answer.error().code, answer.error().reason);
  }

  // The server must be declared before the client, whose initializer reads the server's
  // certificate.
  test::WebSocketServer server;
  HttpsClient client{{.trusted_certificate = server.certificate()}};
};

TEST_F(WebSockets, CarryTextInBothDirections) {
  rt::run([this]() -> Task<> {
    auto socket = co_await open();
    EXPECT_EQ(co_await say(*socket, "authorization"), "Bearer token");
    std::string large(4 << 20, 'x');
    // Compared outside the macro's arguments, so that a failure doesn't print 4 MiB.
    EXPECT_TRUE(co_await say(*socket, large) == large);
    EXPECT_EQ(co_await say(*socket, "ping"), "pong");
    socket->close();
    EXPECT_EQ((co_await socket->receive()).error().code, 1000);
    // The end is not used up by reading it: each further receive() reports it again.
    EXPECT_EQ((co_await socket->receive()).error().code, 1000);
  }());
}

TEST_F(WebSockets, ReportHowTheyEnded) {
  rt::run([this]() -> Task<> {
    for (auto [word, end] : std::initializer_list<std::pair<std::string, std::string>>{
             {"bye", "4000 bye"},
             {"binary", "1003 The server sent a message that is not text."},
             {"huge", "1009 "}}) {
      auto socket = co_await open();
      auto said = co_await say(*socket, word);
      // Only the beginning is compared, since for "huge" just the code 1009 is fixed.
      EXPECT_TRUE(said.starts_with(end)) << word << ": " << said.substr(0, 100);
    }
  }());
}

TEST_F(WebSockets, CloseWhenTheServerStopsReadingOrResponding) {
  rt::run([this]() -> Task<> {
    auto silent = co_await open({.silence = 400ms});
    EXPECT_EQ(co_await say(*silent, "deaf"), "1006 The server stopped responding.");

    auto full = co_await open();
    full->send("deaf");
    // The server no longer reads, so these 17 MiB pile up at the client until it closes the
    // connection itself with 1009.
    for (int message = 0; message < 17; ++message) full->send(std::string(1 << 20, 'x'));
    EXPECT_EQ((co_await full->receive()).error().code, 1009);
  }());
}

}  // namespace
}  // namespace vostel::wire::web
