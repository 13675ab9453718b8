/*
 * Keeps the listening server apart from the handler of requests, so that access can end while the
 * port stays open. open() sets both, lock() drops the handler alone, and close() drops both.
 * answer() checks a request first and looks for the handler after that; without one it returns
 * 503.
 */
#include "agents/mcp/agent_port.h"

#include <fmt/format.h>

#include "agents/mcp/request_check.h"
#include "base/log.h"

namespace vostel::agents {
namespace {

constexpr Log log{"vostel_lib::agents"};

}  // namespace

Result<void> AgentPort::open(uint16_t port, ServeHttp serve) {
  if (server_ && server_->port() == port) {
    if (!serve_) serve_ = std::move(serve);
    return {};
  }
  // The former port is given up first, so if listening fails, neither a server nor a handler is
  // left.
  close();
  auto server = HttpServer::listen(back_end_, port, std::bind_front(&AgentPort::answer, this));
  if (!server) {
    auto text =
        fmt::format("Port {} on 127.0.0.1 is taken ({}). Pick another port.", port, server.error().text);
    log.warn("[Agents] Agent server could not start: {}", text);
    return fail(std::move(text));
  }
  server_.emplace(std::move(*server));
  serve_ = std::move(serve);
  log.info("[Agents] Agent server listening on 127.0.0.1:{}", port);
  return {};
}

void AgentPort::lock() {
  if (!std::exchange(serve_, nullptr)) return;
  log.info("[Agents] Agent server stopped: the signed-in account changed");
}

void AgentPort::close() {
  if (!server_) return;
  serve_ = nullptr;
  server_.reset();
  log.info("[Agents] Agent server stopped");
}

Task<HttpAnswer> AgentPort::answer(HttpRequest request) {
  if (auto refused = check_request(request.head, server_->port())) co_return std::move(*refused);
  if (!serve_) co_return plain_text_answer(503, locked_text);
  // A copy, because lock() or close() may clear serve_ while this coroutine waits.
  auto serve = serve_;
  co_return co_await serve(std::move(request));
}

}  // namespace vostel::agents
