#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include "support/sshd.h"

namespace vostel::test {

/// A folder for a shell's PATH with these of the system's programs. "busybox/NAME" stands for busybox's
/// version.
class Tools {
 public:
  explicit Tools(const std::vector<std::string>& names) {
    for (auto& name : names) {
      bool simple = name.starts_with("busybox/");
      auto program = simple ? "/bin/busybox" : "/usr/bin/" + name;
      std::filesystem::create_symlink(program, folder_ / (simple ? name.substr(8) : name));
    }
  }
  std::string path() const { return folder_.path(); }

 private:
  TempFolder folder_;
};

struct Printed {
  std::string output;
  int status;
};

/// Runs a script as a host would: in this shell, with only the tools in `path`.
inline Printed run_shell(std::vector<std::string> shell, const std::string& path, const std::string& script) {
  TempFolder folder;
  std::ofstream(folder / "script") << script;
  std::vector<std::string> command{"/usr/bin/env", "-i", "PATH=" + path};
  command.insert(command.end(), shell.begin(), shell.end());
  std::string line;
  for (auto& word : command) line += "'" + word + "' ";
  line += "'" + (folder / "script").string() + "' 2>&1";
  FILE* program = popen(line.c_str(), "r");
  Printed printed;
  char piece[4096];
  while (size_t count = fread(piece, 1, sizeof piece, program)) printed.output.append(piece, count);
  int status = pclose(program);
  printed.status = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  return printed;
}

}  // namespace vostel::test
