#include "sessions/files/local_commands.h"

#include "platform/folders.h"
#include "rt/threads.h"
#include "sessions/files/local_paths.h"

namespace vostel::sessions {
namespace {

// A path on a dead network drive may take minutes to answer.
Task<Result<std::string>> local_canonicalize(std::string path) {
  co_return co_await rt::run_blocking([path] { return canonicalize(path); });
}
std::string local_get_home_dir() { return platform::home_folder(); }
std::string local_get_downloads_dir() { return platform::downloads_folder(); }

}  // namespace

void add_commands(desk::Commands& commands) {
  commands.add("local_canonicalize", desk::all_windows, local_canonicalize, {"path"});
  commands.add("local_get_home_dir", desk::all_windows, local_get_home_dir);
  commands.add("local_get_downloads_dir", desk::main_window, local_get_downloads_dir);
}

}  // namespace vostel::sessions
