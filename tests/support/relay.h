#pragma once

#include <chrono>
#include <cstdint>
#include <memory>

namespace vostel::test {

/// Passes connections on to a loopback port, as a network that is slow, broken or gone.
class Relay {
 public:
  /// Everything takes `delay` longer in each direction.
  explicit Relay(uint16_t target, std::chrono::milliseconds delay = {});
  ~Relay();

  uint16_t port() const;

  /// A cable is pulled: nothing comes through any more, and nobody is told. Plugged in again, all goes on.
  void pull();
  void plug();

  /// The server is stopped: its connections end, and nobody listens. Then it's started again.
  void stop();
  void start();

 private:
  class Network;
  std::shared_ptr<Network> network_;
};

}  // namespace vostel::test
