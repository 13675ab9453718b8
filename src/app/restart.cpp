#include "app/restart.h"

#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <thread>

namespace vostel::app {

void start_again(const fs::path& file, std::vector<std::string> arguments) {
  arguments.insert(arguments.begin(), file.native());
  std::vector<char*> words;
  for (auto& argument : arguments) words.push_back(argument.data());
  words.push_back(nullptr);
  std::fflush(nullptr);
  // The engine's processes end when their connections do, and nobody else would take note of it.
  ::close_range(3, ~0U, 0);
  for (int waits = 0; waits < 100 && ::waitpid(-1, nullptr, WNOHANG) >= 0; ++waits)
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  ::execv(file.c_str(), words.data());
  std::perror("vostel could not start again");
  std::_Exit(1);
}

}  // namespace vostel::app
