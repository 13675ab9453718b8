#pragma once

#include "base/result.h"
#include "rt/task.h"

namespace vostel::sessions {

/// A local program that was started to open a file.
class Program {
 public:
  /// Starts it without a shell, with the file as its only argument. The file's folder is locked (`flock`)
  /// until the program and those that it has started have ended, even if vostel ends first.
  static Result<Program> launch_external_program(const std::string& program, const std::string& file);

  /// Waits until it has ended.
  Task<> ended() const;

 private:
  explicit Program(int process) : process_(process) {}
  int process_;
};

}  // namespace vostel::sessions
