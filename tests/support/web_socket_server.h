#pragma once

#include "support/process_stream.h"
#include "support/server_tls.h"

namespace vostel::test {

/// A real WebSocket server on this computer, with a certificate of its own. It echoes texts, except for the
/// words listed in web_socket_server.mjs.
class WebSocketServer {
 public:
  WebSocketServer();

  std::string url() const { return "wss://localhost:" + port_ + "/chat"; }
  const std::string& certificate() const { return tls_.certificate; }  ///< clients must trust it

 private:
  ServerTls tls_;
  ProcessStream process_;
  std::string port_;
};

}  // namespace vostel::test
