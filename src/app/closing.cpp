/*
 * Turns a request to close a window into either its destruction or a question about running
 * tunnels. A confirmed question quits the whole program; otherwise the program quits when no
 * window is left.
 */
#include "app/closing.h"

namespace vostel::app {

void Closing::close_requested(const std::string& window) {
  // Detached windows, and any window after a confirmed quit, count as 0 tunnels and so close
  // without a question.
  size_t tunnels = window.starts_with("detached-") || confirmed_ ? 0 : running_tunnels_();
  if (tunnels == 0)
    desk_.tell(window, desk::window::Destroy{});
  else if (!asking_)
    rt::spawn(executor_, ask_and_quit(tunnels));
}

void Closing::destroyed() {
  if (desk_.windows().empty()) desk_.quit(0);
}

Task<> Closing::ask_and_quit(size_t tunnels) {
  std::optional<std::string> parent = "main";
  for (auto& window : desk_.windows()) {
    if (!window.focused) continue;
    parent = window.label;
    break;
  }
  std::string text = tunnels == 1
                         ? "1 tunnel is running. Quitting vostel stops it, and whatever uses its local port "
                           "loses its connection."
                         : std::to_string(tunnels) +
                               " tunnels are running. Quitting vostel stops them, and whatever uses their "
                               "local ports loses its connection.";
  // While this is set, further close requests do nothing instead of opening a second question.
  asking_ = true;
  auto answer = co_await desk_.ask({"Quit vostel?", std::move(text), {"Quit", "Cancel"}, true, parent});
  asking_ = false;
  // The answer is an index into the buttons: 0 is "Quit".
  if (answer != 0) co_return;
  confirmed_ = true;
  desk_.quit(0);
}

}  // namespace vostel::app
