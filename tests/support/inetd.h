#pragma once

#include <sys/types.h>

#include <cstdint>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace vostel::test {

/// Listens on a free loopback port and starts a program for each connection, with the socket as its standard
/// input and output. The port stays reserved, and connections made before the first accept() wait. All
/// programs end when this object is destroyed.
class Inetd {
 public:
  /// `environment` is added to this process's own, as "NAME=value".
  Inetd(std::vector<std::string> command, std::vector<std::string> environment = {});
  Inetd(const Inetd&) = delete;
  ~Inetd();

  uint16_t port() const { return port_; }

  /// Sends a signal to the programs of all connections: SIGKILL drops them, SIGSTOP makes them silent.
  void signal_all(int signal);

  /// How many connections have a running program now.
  size_t connections();

 private:
  void serve();
  void forget_ended();

  std::vector<std::string> command_, environment_;
  int listener_, stop_[2];
  uint16_t port_;
  std::mutex guard_;
  std::vector<pid_t> running_;  ///< each is the leader of a process group
  std::thread thread_;
};

}  // namespace vostel::test
