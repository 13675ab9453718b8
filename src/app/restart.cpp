#include "app/restart.h"

#include <fcntl.h>
#include <linux/close_range.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include "app/log_file.h"
#include "desk/gtk/engine_environment.h"
#include "desk/process_limits.h"

namespace vostel::app {
namespace {

/// Shuts down all connections but closes no descriptors: other threads are still running, and some libraries
/// abort the process if their descriptors are closed.
void hang_up() {
  std::signal(SIGPIPE, [](int) {});  // not SIG_IGN, which the next program would inherit
  int nothing = ::open("/dev/null", O_RDWR | O_CLOEXEC);
  for (auto& entry : fs::directory_iterator("/proc/self/fd")) {
    int descriptor = std::stoi(entry.path().filename());
    if (descriptor <= STDERR_FILENO) continue;
    std::error_code closed_meanwhile;
    sockaddr_storage peer;
    socklen_t size = sizeof peer;
    if (fs::is_fifo(entry.status(closed_meanwhile)))
      ::dup3(nothing, descriptor, O_CLOEXEC);
    else if (::getpeername(descriptor, reinterpret_cast<sockaddr*>(&peer), &size) == 0)
      ::shutdown(descriptor, SHUT_RDWR);  // not listening sockets: waiting threads would get an error
  }
}

}  // namespace

void start_again(const fs::path& file, std::vector<std::string> arguments) {
  arguments.insert(arguments.begin(), file.native());
  std::vector<char*> words;
  for (auto& argument : arguments) words.push_back(argument.data());
  words.push_back(nullptr);
  finish_log();
  std::fflush(nullptr);
  // The browser engine's processes end with their connections. Wait for them here, since the next program
  // won't.
  hang_up();
  for (int waits = 0; waits < 100 && ::waitpid(-1, nullptr, WNOHANG) >= 0; ++waits)
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  ::close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC);
  desk::withdraw_libraries();
  desk::restore_process_limits(0);  // otherwise the next start would take our limit for the user's
  ::execv(file.c_str(), words.data());
  std::perror("vostel could not restart");
  std::_Exit(1);
}

}  // namespace vostel::app
