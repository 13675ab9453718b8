#pragma once

#include <gtest/gtest.h>

#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>
#include <future>

#include "support/reserved_port.h"
#include "support/terminal_page.h"

namespace vostel::test {

/// A page with a host "box" that an agent may use, and the agent.
class AgentPage : public TerminalPage {
 public:
  explicit AgentPage(json::object levels = {{"commands", "full"}, {"files", "readWrite"}},
                     std::string sshd_config = {})
      : TerminalPage(std::move(sshd_config)) {
    connect("first");  // makes the host's key known on this device
    backend.call("ssh_disconnect", {{"sessionId", "first"}});
    share(std::move(levels));
    token = new_key("Agent");
    backend.call("agents_set_port", {{"port", port}});
    backend.call("agents_set_enabled", {{"enabled", true}});
  }

  void share(json::object levels) {
    levels["label"] = {{"name", "Box"}, {"hostname", "127.0.0.1"}, {"port", server.port()}};
    backend.call("agents_set_host_share", {{"hostId", "box"}, {"share", levels}});
  }
  std::string new_key(std::string name) {
    return std::string(backend.call("agents_create_key", {{"name", name}}).at("token").as_string());
  }

  struct Result {
    std::string text;
    bool is_error;
  };
  /// Calls a tool, once.
  Result call_once(const std::string& tool, json::object arguments = {}, const std::string& key = {}) const {
    json::object message{{"jsonrpc", "2.0"},
                         {"id", 1},
                         {"method", "tools/call"},
                         {"params", {{"name", tool}, {"arguments", std::move(arguments)}}}};
    auto answer = post(port, key.empty() ? token : key, json::serialize(message));
    if (answer.result_int() != 200) return {std::to_string(answer.result_int()) + " " + answer.body(), true};
    auto result = json::parse(answer.body()).at("result");
    return {std::string(result.at("content").at(0).at("text").as_string()), result.at("isError").as_bool()};
  }
  /// The arguments of await_request for a request that didn't finish in time.
  static json::object request_of(const Result& result) {
    constexpr std::string_view before = "request_id: ";
    size_t begin = result.text.find(before) + before.size();
    return {{"request_id", result.text.substr(begin, result.text.find('\n', begin) - begin)}};
  }
  /// Calls a tool and waits for its result, however long that takes.
  Result call(const std::string& tool, json::object arguments = {}, const std::string& key = {}) const {
    auto result = call_once(tool, std::move(arguments), key);
    while (result.text.starts_with("status: ")) result = call_once("await_request", request_of(result), key);
    return result;
  }
  /// The same without waiting; `get()` returns the result.
  std::future<Result> begin(std::string tool, json::object arguments = {}) const {
    return std::async(std::launch::async, [this, tool = std::move(tool), arguments = std::move(arguments)] {
      return call(tool, arguments);
    });
  }

  /// Waits for a question to the main window, and answers it.
  void answer_window(std::string_view question, json::value answer = json::object()) {
    auto asked = backend.next_payload(question);
    EXPECT_EQ(backend.call("agents_bridge_answer", {{"requestId", asked.at("requestId")}, {"value", answer}}),
              true);
  }
  /// Calls a tool that has to connect first.
  Result connect_and_call(std::string tool, json::object arguments) {
    auto result = begin(std::move(tool), std::move(arguments));
    answer_window("agents://prepare-host");
    return result.get();
  }

  using Response = boost::beast::http::response<boost::beast::http::string_body>;
  /// Sends one request on a connection of its own. Returns status 0 if nothing is listening.
  static Response post(uint16_t port, const std::string& key, std::string body,
                       std::map<std::string, std::string> fields = {}) {
    return HttpLine(port).post(key, std::move(body), std::move(fields));
  }

  /// A connection to the server for agents, for any number of requests.
  class HttpLine {
   public:
    explicit HttpLine(uint16_t port) : port_(port) {
      socket_.connect({boost::asio::ip::address_v4::loopback(), port}, error_);
      if (!error_) socket_.set_option(boost::asio::ip::tcp::no_delay(true), error_);
    }
    Response post(const std::string& key, std::string body, std::map<std::string, std::string> fields = {}) {
      namespace http = boost::beast::http;
      http::request<http::string_body> request(http::verb::post, "/mcp", 11, std::move(body));
      request.set(http::field::host, "127.0.0.1:" + std::to_string(port_));
      request.set(http::field::authorization, "Bearer " + key);
      for (auto& [name, value] : fields) request.set(name, value);
      request.prepare_payload();
      Response response;
      if (!error_) http::write(socket_, request, error_);
      if (!error_) http::read(socket_, buffer_, response, error_);
      if (error_) response.result(0);
      return response;
    }

   private:
    uint16_t port_;
    boost::asio::io_context context_;
    boost::asio::ip::tcp::socket socket_{context_};
    boost::beast::flat_buffer buffer_;
    boost::system::error_code error_;
  };

 private:
  ReservedPort reserved_port_;

 public:
  const uint16_t port = reserved_port_;
  std::string token;
};

}  // namespace vostel::test
