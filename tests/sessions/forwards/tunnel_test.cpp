#include <gmock/gmock.h>
#include <signal.h>

#include <boost/asio.hpp>
#include <thread>

#include "rt/race.h"
#include "rt/threads.h"
#include "support/must.h"
#include "support/process_stream.h"
#include "support/relay.h"
#include "support/reserved_port.h"
#include "support/terminal_page.h"

/// Port forwards over real servers, through the commands that pages use.
namespace vostel {
namespace {

using namespace std::chrono_literals;
using boost::asio::ip::tcp;
using test::Relay;
using test::Sshd;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

/// Many containers have no IPv6.
bool has_ipv6() {
  boost::asio::io_context context;
  tcp::socket socket(context);
  boost::system::error_code error;
  socket.open(tcp::v6(), error);
  if (!error) socket.bind({boost::asio::ip::address_v6::loopback(), 0}, error);
  return !error;
}

/// A local program that uses a forward.
class Program {
 public:
  explicit Program(uint16_t port, bool v6 = false) {
    auto address = v6 ? boost::asio::ip::address(boost::asio::ip::address_v6::loopback())
                      : boost::asio::ip::address_v4::loopback();
    tcp::endpoint endpoint(address, port);
    socket_.open(endpoint.protocol());
    fcntl(socket_.native_handle(), F_SETFD, FD_CLOEXEC);
    socket_.connect(endpoint, error_);
    timeval limit{.tv_sec = 20, .tv_usec = 0};
    setsockopt(socket_.native_handle(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
  }
  /// Sends a line and returns the line of the response, or "" if the connection has ended.
  std::string ask(std::string line) {
    if (!error_) write(socket_, boost::asio::buffer(line + "\n"), error_);
    return read();
  }
  std::string read() {
    std::string answer;
    // A child process that ends interrupts the wait.
    while (!error_ || error_ == boost::asio::error::interrupted) {
      read_until(socket_, boost::asio::dynamic_buffer(answer), '\n', error_);
      if (!error_) break;
    }
    return answer.substr(0, answer.find_first_of("\r\n"));
  }
  void finish() { socket_.shutdown(tcp::socket::shutdown_send, error_); }

 private:
  boost::asio::io_context context_;
  tcp::socket socket_{context_};
  boost::system::error_code error_;
};

class Tunnels : public testing::Test, protected test::TerminalPage {
 protected:
  json::object forward(std::string id, uint16_t local, uint16_t target) {
    return {{"id", id}, {"localPort", local}, {"targetHost", "127.0.0.1"}, {"targetPort", target}};
  }
  static json::object to(std::string host, json::array forwards, json::object more = {}) {
    more["hostEntryId"] = host;
    more["forwards"] = std::move(forwards);
    return {{"input", more}};
  }
  json::value start(std::string host, json::array forwards, json::object more = {}) {
    return backend.call("tunnel_start", to(std::move(host), std::move(forwards), std::move(more)));
  }
  /// The key with which the page signs in.
  std::string public_key() const {
    std::ifstream file(server.key().string() + ".pub");
    return {std::istreambuf_iterator(file), {}};
  }
  /// "box open a:b", with the ids of the forwards.
  std::string state() {
    std::string text;
    for (auto& tunnel : backend.call("tunnel_list").as_array()) {
      text += (text.empty() ? "" : ", ") + std::string(tunnel.at("hostId").as_string()) + " " +
              std::string(tunnel.at("state").as_string());
      for (auto& each : tunnel.at("forwards").as_array())
        text += " " + std::string(each.at("id").as_string());
    }
    return text;
  }
  /// Waits until state() returns this.
  void wait_for(std::string_view wanted) {
    for (auto until = std::chrono::steady_clock::now() + 20s; std::chrono::steady_clock::now() < until;) {
      if (state() == wanted) return;
      std::this_thread::sleep_for(10ms);
    }
    ADD_FAILURE() << "no " << wanted << ", but " << state();
  }

  /// Answers each line with "you said " and the line, and the end of the input with "bye".
  test::Inetd echo{{"/bin/bash", "-c", "while read -r line; do echo \"you said $line\"; done; echo bye"}};
  test::ReservedPort port, other_port;
};

TEST_F(Tunnels, ForwardBothDirectionsUntilTheyAreStopped) {
  auto started = start("box", {forward("a", port, echo.port())});
  EXPECT_EQ(started.at("opened"), true);
  EXPECT_EQ(started.at("failed"), json::array());
  EXPECT_EQ(started.at("tunnels"), json::parse(fmt::format(
                                       R"([{{"hostId":"box","hostName":"box","state":"open","error":null,
      "forwards":[{{"id":"a","localPort":{},"targetHost":"127.0.0.1","targetPort":{},"sticksToSession":false,
      "error":null}}]}}])",
                                       uint16_t(port), echo.port())));
  for (bool v6 : {false, true}) {
    if (v6 && !has_ipv6()) continue;
    Program program(port, v6);
    EXPECT_EQ(program.ask("hello"), "you said hello");
    program.finish();
    EXPECT_EQ(program.read(), "bye");
    EXPECT_EQ(program.read(), "");
  }
  // Starting a running forward again doesn't interrupt it.
  Program program(port);
  EXPECT_EQ(program.ask("1"), "you said 1");
  EXPECT_EQ(start("box", {forward("a", port, echo.port())}).at("opened"), false);
  EXPECT_EQ(program.ask("2"), "you said 2");

  backend.call("tunnel_stop", {{"hostEntryId", "box"}, {"forwardId", "a"}});
  EXPECT_EQ(program.ask("3"), "");
  EXPECT_EQ(state(), "");
  EXPECT_EQ(Program(port).ask("4"), "");
}

TEST_F(Tunnels, FailOnlyForPortsThatCantBeOpened) {
  add_host("second", server.port());
  start("box", {forward("a", port, echo.port())});
  auto started = start("second", {forward("x", port, 1), forward("y", echo.port(), 1)});
  EXPECT_EQ(started.at("opened"), false);
  EXPECT_EQ(started.at("failed").at(0).at("message"),
            json::string(fmt::format("Local port {} is already forwarded to 127.0.0.1:{} through \"box\".",
                                     uint16_t(port), echo.port())));
  EXPECT_EQ(started.at("failed").at(1).at("message"),
            json::string(fmt::format("Port {} is already in use on this computer. Choose another local port.",
                                     echo.port())));
  EXPECT_EQ(state(), "box open a");

  // A forward with the same id but another target replaces the first one.
  started = start("box", {forward("a", port, 1), forward("b", other_port, echo.port())});
  EXPECT_EQ(started.at("failed"), json::array());
  EXPECT_EQ(Program(port).ask("x"), "");
  auto told = [&] { return backend.call("tunnel_list").at(0).at("forwards"); };
  EXPECT_EQ(told().at(0).at("error"),
            "The server could not connect to 127.0.0.1:1. Is anything listening there?");

  json::array many;
  for (int i = 0; i < 31; ++i) many.push_back(forward("m" + std::to_string(i), uint16_t(20000 + i), 1));
  EXPECT_EQ(backend.error_of("tunnel_start", to("box", many)),
            "A host can forward at most 32 ports at once.");
  EXPECT_EQ(backend.error_of("tunnel_start", to("box", {forward("a", 1, 1), forward("a", 2, 1)})),
            "Two forwards have the same id.");
  EXPECT_EQ(backend.error_of("tunnel_start", to("gone", {forward("a", other_port, 1)})),
            "SSH Host entry not loaded: gone. Call host_load first.");
  EXPECT_EQ(state(), "box open a b");
}

TEST_F(Tunnels, FollowAHostThatHasMoved) {
  // Both servers are on this computer, so only their logs tell them apart.
  Sshd moved({.authorized_keys = public_key()});
  add_host("gate", server.port());
  add_host("far", server.port(), {{"jumpHostIds", {"gate"}}});
  start("far", {forward("a", port, echo.port())});
  Program before(port);
  EXPECT_EQ(before.ask("hello"), "you said hello");
  EXPECT_EQ(start("far", {forward("b", other_port, echo.port())}).at("opened"), false);
  EXPECT_EQ(moved.log(), "");
  add_host("gate", server.port(), {{"name", "Gate"}});
  EXPECT_EQ(before.ask("still"), "you said still");

  // Only the user can trust the new server. Until then, no program reaches the old one.
  add_host("gate", moved.port());
  EXPECT_EQ(before.ask("gone"), "");
  EXPECT_EQ(Program(port).ask("hello"), "");
  wait_for("far lost a b");
  EXPECT_THAT(std::string(backend.call("tunnel_list").at(0).at("error").as_string()),
              HasSubstr("vostel has not seen the host key of \"gate\" yet."));
  EXPECT_EQ(start("far", {forward("b", other_port, echo.port())}).at("opened"), true);
  EXPECT_THAT(moved.log(), HasSubstr("Accepted publickey"));
  EXPECT_EQ(Program(port).ask("again"), "you said again");

  // Both servers are known by now.
  auto sign_ins = server.log().size();
  add_host("gate", server.port());
  EXPECT_EQ(Program(port).ask("back"), "you said back");
  EXPECT_THAT(server.log().substr(sign_ins), HasSubstr("Accepted publickey"));
}

TEST_F(Tunnels, FreeTheirPortsWhenTheyCantStart) {
  add_host("stranger", server.port(), {{"username", "nobody"}});
  EXPECT_THAT(backend.error_of("tunnel_start", to("stranger", {forward("a", port, 1)})),
              StartsWith("Failed to connect: Authentication failed: "));
  EXPECT_EQ(state(), "");

  Relay network(server.port());
  network.pull();
  add_host("silent", network.port());
  auto starting =
      backend.begin("tunnel_start", to("silent", {forward("a", port, 1)}, {{"connectionId", "c"}}));
  wait_for("silent connecting a");
  backend.call("tunnel_stop_host", {{"hostEntryId", "silent"}});
  EXPECT_EQ(backend.wait(starting).error().text, "The tunnel was stopped.");
  EXPECT_EQ(backend.error_of("ssh_cancel_connection", {{"connectionId", "c"}}),
            "Connection attempt not found: c");
  start("box", {forward("a", port, echo.port())});  // the port is free
}

TEST_F(Tunnels, CanBeStoppedWhileTheyStart) {
  for (json::object more : {json::object{{"forwardId", "a"}}, {}}) {
    auto starting = backend.begin("tunnel_start", to("box", {forward("a", port, echo.port())}));
    more["hostEntryId"] = "box";
    backend.call(more.contains("forwardId") ? "tunnel_stop" : "tunnel_stop_host", more);
    EXPECT_EQ(backend.wait(starting).error().text, "The tunnel was stopped.");
    EXPECT_EQ(state(), "");
  }
}

TEST_F(Tunnels, EndWithTheirLastTerminal) {
  for (auto id : {"s1", "s2"}) connect(id);
  start("box", {forward("a", port, 1)}, {{"sessionId", "s1"}});
  start("box", {forward("a", port, 1), forward("b", other_port, 1)}, {{"sessionId", "s2"}});
  test::ReservedPort third;
  start("box", {forward("c", third, 1)});
  backend.call("ssh_disconnect", {{"sessionId", "s2"}});
  wait_for("box open a c");
  backend.call("ssh_disconnect", {{"sessionId", "s1"}});
  wait_for("box open c");
  EXPECT_EQ(backend.error_of("tunnel_start", to("box", {forward("a", port, 1)}, {{"sessionId", "s1"}})),
            "SSH session 's1' not found.");
}

TEST_F(Tunnels, EndWhenTheirTerminalClosesWhileTheyStart) {
  connect("s1");
  // A program that hangs: its port neither accepts nor refuses connections.
  boost::asio::io_context context;
  tcp::acceptor hung(context, {boost::asio::ip::address_v4::loopback(), 0}, false);
  hung.listen(0);
  std::vector<tcp::socket> waiting;
  for (int i = 0; i < 4; ++i) waiting.emplace_back(context).async_connect(hung.local_endpoint(), [](auto) {});

  uint16_t slow = hung.local_endpoint().port();
  auto starting = backend.begin(
      "tunnel_start",
      to("box", {forward("slow", slow, 1), forward("a", port, echo.port())}, {{"sessionId", "s1"}}));
  wait_for("box connecting");
  backend.call("ssh_disconnect", {{"sessionId", "s1"}});
  EXPECT_EQ(backend.wait(starting).error().text, "The tunnel was stopped.");
  EXPECT_EQ(state(), "");
}

TEST_F(Tunnels, CloseWhenTheUserSignsOut) {
  EXPECT_EQ(backend.call("tunnel_confirm_close"), true);
  start("box", {forward("a", port, echo.port())});
  EXPECT_EQ(backend.call("tunnel_confirm_close"), false) << "the last window would take the tunnel with it";
  EXPECT_EQ(backend.call("update_get_runtime_activity_snapshot").at("activeTunnels"), 1);
  Program program(port);
  EXPECT_EQ(program.ask("1"), "you said 1");
  backend.call("km_logout");
  EXPECT_EQ(program.ask("2"), "");
  EXPECT_EQ(Program(port).ask("3"), "");
  EXPECT_EQ(state(), "");
}

/// A Redis server. The package with Redis' tools has it under another name.
struct Redis {
  test::ReservedPort port;
  test::ProcessStream server{
      {"bash", "-c",
       fmt::format("exec -a redis-server redis-check-rdb --port {} --save '' --loglevel warning",
                   uint16_t(port))}};
  Redis() {
    while (Program(port).ask("PING") != "+PONG") std::this_thread::sleep_for(10ms);
  }
  ~Redis() { kill(server.process(), SIGKILL); }
};
class RedisClient {
 public:
  explicit RedisClient(uint16_t port) : program_({"redis-cli", "-p", std::to_string(port)}) {}
  std::string ask(std::string command) {
    std::array<uint8_t, 100> answer;
    test::must(rt::run(program_.write(as_bytes(command + "\n"))));
    auto count = rt::run(rt::within(20s, program_.read_some(answer)));
    return count && *count ? std::string(as_text(ByteView(answer).first(**count))) : "nothing";
  }
  void tell(std::string command) { test::must(rt::run(program_.write(as_bytes(command + "\n")))); }

 private:
  test::ProcessStream program_;
};

TEST_F(Tunnels, ServeADatabaseBehindTwoJumpHosts) {
  Sshd first({.authorized_keys = public_key()}), second({.authorized_keys = public_key()});
  Relay last(server.port());
  add_host("first", first.port());
  add_host("second", second.port());
  add_host("db", last.port(), {{"jumpHostIds", {"first", "second"}}});
  Redis redis;
  start("db", {forward("a", port, redis.port)});
  RedisClient client(port);
  EXPECT_EQ(client.ask("incr visits"), "1\n");
  EXPECT_EQ(client.ask("incr visits"), "2\n");

  last.stop();
  wait_for("db reconnecting a");
  last.start();
  auto begun = std::chrono::steady_clock::now();
  client.tell("get visits");  // makes the client notice that its connection is lost
  EXPECT_EQ(client.ask("incr visits"), "3\n");
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 2s);
  EXPECT_EQ(state(), "db open a");
}

}  // namespace
}  // namespace vostel
