#include "sessions/files/program.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/file.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include <boost/asio/posix/stream_descriptor.hpp>
#include <cstring>
#include <filesystem>

#include "base/descriptor.h"
#include "desk/gtk/engine_environment.h"
#include "desk/process_limits.h"

namespace vostel::sessions {

Result<Program> Program::launch_external_program(const std::string& program, const std::string& file) {
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  sigset_t none;
  sigemptyset(&none);
  posix_spawnattr_setsigmask(&attributes, &none);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSID);
  Descriptor folder(::open(std::filesystem::path(file).parent_path().c_str(), O_RDONLY | O_CLOEXEC));
  ::flock(folder, LOCK_SH);
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  // The program gets only the locked folder. With vostel's sockets, it would keep servers waiting for a
  // vostel that was killed.
  int first_unused = STDERR_FILENO + 1;
  if (folder >= 0) posix_spawn_file_actions_adddup2(&actions, folder, first_unused++);
  posix_spawn_file_actions_addclosefrom_np(&actions, first_unused);
  char* arguments[] = {const_cast<char*>(program.c_str()), const_cast<char*>(file.c_str()), nullptr};
  pid_t process = 0;
  int error = posix_spawnp(&process, program.c_str(), &actions, &attributes, arguments,
                           desk::environment_of_others().data());
  posix_spawn_file_actions_destroy(&actions);
  posix_spawnattr_destroy(&attributes);
  if (error != 0)
    return fail(ErrorKind::notStarted, "Failed to launch '" + program + "': " + std::strerror(error));
  desk::restore_process_limits(process);
  return Program(process);
}

Task<> Program::ended() const {
  Descriptor end(int(syscall(SYS_pidfd_open, process_, 0)));
  if (end >= 0) {
    rt::asio::posix::stream_descriptor wait(co_await rt::asio::this_coro::executor, end.release());
    co_await wait.async_wait(wait.wait_read, rt::asio::use_awaitable);
  }
  while (::waitpid(process_, nullptr, WNOHANG) == 0) co_await rt::sleep_for(std::chrono::seconds(1));
}

}  // namespace vostel::sessions
