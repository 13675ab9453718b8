#pragma once

#include <functional>
#include <string>

#include "desk/desk.h"

namespace vostel::app {

/// Decides what closing a window does: while port forwards run, closing the main one asks first. The program
/// ends with its last window.
class Closing {
 public:
  Closing(desk::Desk& desk, rt::Executor executor, std::function<size_t()> running_tunnels)
      : desk_(desk), executor_(std::move(executor)), running_tunnels_(std::move(running_tunnels)) {}

  void close_requested(const std::string& window);
  void destroyed();

 private:
  Task<> ask_and_quit(size_t tunnels);

  desk::Desk& desk_;
  rt::Executor executor_;
  std::function<size_t()> running_tunnels_;
  bool asking_ = false;
  bool confirmed_ = false;  ///< never taken back: who said yes once isn't asked again
};

}  // namespace vostel::app
