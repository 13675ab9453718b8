#pragma once

#include "support/process_stream.h"
#include "support/server_tls.h"

namespace vostel::test {

/// A real WebSocket server on this machine, with a certificate of its own. It echoes texts but for some
/// words, which web_socket_server.mjs lists.
class WebSocketServer {
 public:
  WebSocketServer();

  std::string url() const { return "wss://localhost:" + port_ + "/chat"; }
  const std::string& certificate() const { return tls_.certificate; }  ///< what clients must trust

 private:
  ServerTls tls_;
  ProcessStream process_;
  std::string port_;
};

}  // namespace vostel::test
