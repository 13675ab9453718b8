#pragma once

#include "base/file.h"
#include "rt/task.h"
#include "update/program.h"

namespace vostel::update {

/// Refuses to start new work that a mandatory update would soon interrupt:
///
///     CO_TRY(co_await gate.check_mandatory_update_gate("SSH session"));
///
/// The pages schedule updates, and the gate reads the file in which they save them. It allows all work if it
/// can't read the file, or if this program can't install updates.
class MandatoryGate {
 public:
  explicit MandatoryGate(const Program& program) : program_(program) {}

  /// `work` names what is about to start. The error is a sentence for the user.
  Task<Result<void>> check_mandatory_update_gate(std::string work) const;

 private:
  const Program& program_;
};

}  // namespace vostel::update
