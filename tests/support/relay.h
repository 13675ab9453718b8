#pragma once

#include <chrono>
#include <cstdint>
#include <memory>

namespace vostel::test {

/// Forwards connections to a loopback port, and simulates a slow or broken network.
class Relay {
 public:
  /// All data is delayed by `delay` in each direction.
  explicit Relay(uint16_t target, std::chrono::milliseconds delay = {});
  ~Relay();

  uint16_t port() const;

  /// Simulates a pulled cable: no data passes, and neither side gets an error. After plug(), everything
  /// continues.
  void pull();
  void plug();

  /// Simulates a stopped server: its connections end, and new ones are refused until start().
  void stop();
  void start();

 private:
  class Network;
  std::shared_ptr<Network> network_;
};

}  // namespace vostel::test
