#pragma once

#include "base/result.h"
#include "rt/task.h"

namespace vostel::sessions {

/// A program of this computer that was started on a file.
class Program {
 public:
  /// Starts it with the file as its only argument; no shell has a part in it.
  static Result<Program> launch_external_program(const std::string& program, const std::string& file);

  /// Waits until it has ended.
  Task<> ended() const;

 private:
  explicit Program(int process) : process_(process) {}
  int process_;
};

}  // namespace vostel::sessions
