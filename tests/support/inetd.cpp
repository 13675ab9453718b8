/*
 * Accepts loopback connections on a thread of its own and spawns the command for each, in a
 * process group of its own. The thread records the started programs in running_, which
 * signal_all() and connections() read under the same lock. Closing the write end of the stop_ pipe
 * ends the thread, after which the destructor kills and reaps what is left.
 */
#include "support/inetd.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <stdexcept>

namespace vostel::test {
namespace {

// The pointers lead into the strings, which must neither change nor move while the result is in
// use.
std::vector<char*> pointers(std::vector<std::string>& texts) {
  std::vector<char*> all;
  for (auto& text : texts) all.push_back(text.data());
  all.push_back(nullptr);
  return all;
}

}  // namespace

Inetd::Inetd(std::vector<std::string> command, std::vector<std::string> environment)
    : command_(std::move(command)), environment_(std::move(environment)) {
  // The caller's entries come first, so getenv() in glibc finds them before inherited ones of the
  // same name.
  for (char** entry = environ; *entry; ++entry) environment_.push_back(*entry);

  listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  auto* generic = reinterpret_cast<sockaddr*>(&address);
  if (bind(listener_, generic, size) || listen(listener_, 64) || getsockname(listener_, generic, &size) ||
      pipe2(stop_, O_CLOEXEC))
    throw std::runtime_error("no loopback port for the test");
  port_ = ntohs(address.sin_port);
  thread_ = std::thread([this] { serve(); });
}

Inetd::~Inetd() {
  close(stop_[1]);
  thread_.join();
  close(stop_[0]);
  close(listener_);
  for (pid_t pid : running_) {
    kill(-pid, SIGKILL);
    waitpid(pid, nullptr, 0);
  }
}

void Inetd::serve() {
  auto command = pointers(command_), environment = pointers(environment_);
  // No events are requested for the pipe, because poll() reports a hang-up regardless.
  pollfd events[] = {{listener_, POLLIN, 0}, {stop_[0], 0, 0}};
  while (poll(events, 2, -1) < 0 || !events[1].revents) {
    if (!events[0].revents) continue;
    int socket = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
    if (socket < 0) continue;

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    for (int fd : {0, 1}) posix_spawn_file_actions_adddup2(&files, socket, fd);
    posix_spawnattr_t how;
    posix_spawnattr_init(&how);
    posix_spawnattr_setflags(&how, POSIX_SPAWN_SETPGROUP);

    std::lock_guard lock(guard_);
    forget_ended();
    pid_t pid;
    // posix_spawn() doesn't search PATH, so the command has to start with a path.
    if (posix_spawn(&pid, command[0], &files, &how, command.data(), environment.data()) == 0)
      running_.push_back(pid);
    // If this copy stayed open, the client wouldn't see the connection end when the program exits.
    close(socket);
    posix_spawnattr_destroy(&how);
    posix_spawn_file_actions_destroy(&files);
  }
}

void Inetd::forget_ended() {
  // Reaps programs that have ended; stopped ones stay in the list. Callers must hold guard_.
  std::erase_if(running_, [](pid_t pid) { return waitpid(pid, nullptr, WNOHANG) == pid; });
}

void Inetd::signal_all(int signal) {
  std::lock_guard lock(guard_);
  forget_ended();
  for (pid_t pid : running_) kill(-pid, signal);
}

size_t Inetd::connections() {
  std::lock_guard lock(guard_);
  forget_ended();
  return running_.size();
}

}  // namespace vostel::test
