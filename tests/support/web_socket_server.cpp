/*
 * Starts the Node script with the fixture's certificate and key, then collects its output until a
 * newline, since the port may arrive in pieces; url() needs the complete number.
 */
#include "support/web_socket_server.h"

#include "rt/threads.h"
#include "support/must.h"

namespace vostel::test {

WebSocketServer::WebSocketServer()
    : process_(
          {"node", VOSTEL_SOURCE_DIR "/tests/support/web_socket_server.mjs", tls_.certificate, tls_.key}) {
  while (!port_.ends_with('\n')) {
    std::array<uint8_t, 64> line;
    size_t size = must(rt::run(process_.read_some(line)));
    if (size == 0) throw std::runtime_error("The WebSocket server didn't start.");
    port_ += as_text(std::span(line).first(size));
  }
  port_.pop_back();
}

}  // namespace vostel::test
