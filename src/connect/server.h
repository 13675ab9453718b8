#pragma once

#include <string>
#include <tuple>
#include <vector>

#include "vault/host_text.h"
#include "wire/keys/public_key.h"

namespace vostel::connect {

/// A server as a connection reaches it. Private addresses exist in many networks, so behind other jump hosts,
/// the same one is another server. Hosts may be edited at any time; code that asks whether one still leads to
/// the same server compares two of these:
///
///     auto gateway = Server().then("gw", 22, "alice"), box = gateway.then("10.0.0.5", 22, "root");
struct Server {
  Server() = default;
  Server(std::string_view host, uint16_t port, std::string key = {})
      : address(vault::host_port_key(host, port)), key(std::move(key)) {}

  std::string address;             ///< "10.0.0.5:22"; see vault::host_port_key()
  std::string way;                 ///< the addresses of the jump hosts before it; empty without any
  std::vector<std::string> users;  ///< who signs in: to each jump host, and to the server itself
  std::string key, key_type;  ///< the fingerprint of its host key and "ssh-ed25519"; empty until it's seen

  /// The server that is reached through this one, or without jump hosts if this is none.
  Server then(std::string_view host, uint16_t port, std::string user = {}) const {
    Server next(host, port);
    next.way = way.empty() ? address : way + ", " + address;
    next.users = users;
    next.users.push_back(std::move(user));
    return next;
  }

  /// This server with the key that it has presented.
  Server with(const wire::PublicKey& presented) const {
    auto server = *this;
    server.key = presented.fingerprint();
    server.key_type = presented.algorithm();
    return server;
  }

  /// "10.0.0.5:22 via gw:22"
  std::string place() const { return way.empty() ? address : address + " via " + way; }

  /// Whether it's reached in the same way by the same users. If so, a new connection isn't needed.
  bool is_reached_like(const Server& other) const {
    return std::tie(address, way, users) == std::tie(other.address, other.way, other.users);
  }
  /// Whether this is also the same machine. If so, what was begun on the other server may go on here.
  bool operator==(const Server&) const = default;
};

}  // namespace vostel::connect
