#include "support/display.h"

#include <signal.h>
#include <stdlib.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <stdexcept>
#include <string>

// Makes the leak checker ignore memory that the window libraries never free.
extern "C" const char* __lsan_default_suppressions() {
#pragma clang diagnostic ignored "-Wc23-extensions"
  static constexpr char suppressions[] = {
#embed "lsan.supp"
      , 0};
  return suppressions;
}

namespace vostel::test {

void need_display() {
  static bool is_there = false;
  if (is_there) return;
  is_there = true;
  // On the developer's own display, the desktop would place the windows, or refuse them to another account.
  for (auto* name : {"WAYLAND_DISPLAY", "GDK_BACKEND", "GDK_SCALE"}) unsetenv(name);
  // Accessibility and the session's bus would start servers that outlive the test.
  setenv("NO_AT_BRIDGE", "1", 1);
  setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
  int number[2];
  if (pipe(number) != 0) throw std::runtime_error("no pipe");
  if (fork() == 0) {
    prctl(PR_SET_PDEATHSIG, SIGTERM);
    auto fd = std::to_string(number[1]);
    execlp("Xvfb", "Xvfb", "-displayfd", fd.c_str(), "-screen", "0", "1600x1000x24", "-nolisten", "tcp",
           nullptr);
    _exit(127);
  }
  close(number[1]);
  // The server writes its number once it accepts connections.
  std::string display = ":";
  for (char digit; read(number[0], &digit, 1) == 1 && digit != '\n';) display += digit;
  close(number[0]);
  if (display == ":") throw std::runtime_error("Xvfb doesn't start");
  setenv("DISPLAY", display.c_str(), 1);
}

}  // namespace vostel::test
